import { randomUUID } from 'node:crypto';
import { access, constants } from 'node:fs/promises';
import { resolve } from 'node:path';
import { succeeds } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { JsonLinesWriter, readJsonLines } from '@corvask/base/json-lines.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';

/** Entries of older transcripts carry more fields. */
export interface TranscriptEntry {
  type: 'user' | 'assistant' | 'system';
  /** "compact_boundary" on a system entry: what stands before it is no longer part of the conversation. */
  subtype?: string;
  uuid: string;
  [field: string]: unknown;
}

const entryTypes: readonly unknown[] = ['user', 'assistant', 'system'];
const isEntry = (value: unknown): value is TranscriptEntry => isRecord(value) && entryTypes.includes(value['type']);

/**
 * The transcript of one of the page's channels, which has nothing to do with the Sessions of workspaces. Each entry names the one before
 * it.
 */
export class SessionStore {
  readonly id: string;
  readonly filePath: string;
  readonly #log: JsonLinesWriter;
  readonly #appends = new WriteQueue();
  #lastUuid: string | null = null;

  /** An id with a "/" names a subdirectory. */
  constructor(id: string, directory: string) {
    this.id = id;
    this.filePath = resolve(directory, `${id}.jsonl`);
    this.#log = new JsonLinesWriter(this.filePath);
  }

  appendUser(content: unknown, provider = 'human'): Promise<TranscriptEntry> {
    return this.#append({ type: 'user', message: { role: 'user', content }, provider });
  }

  appendAssistant(content: unknown, provider = 'nerith', metadata?: Record<string, unknown>): Promise<TranscriptEntry> {
    return this.#append({ type: 'assistant', message: { role: 'assistant', content }, provider, ...(metadata && { metadata }) });
  }

  /** Stores an entry exactly as it is. */
  appendRaw(entry: TranscriptEntry): Promise<void> {
    return this.#appends.run(() => this.#write(entry));
  }

  #append(fields: Pick<TranscriptEntry, 'type'> & Record<string, unknown>): Promise<TranscriptEntry> {
    return this.#appends.run(async () => {
      const entry: TranscriptEntry = {
        ...fields,
        uuid: randomUUID(),
        parentUuid: this.#lastUuid,
        sessionId: this.id,
        timestamp: new Date().toISOString(),
        cwd: process.cwd(),
      };
      await this.#write(entry);
      return entry;
    });
  }

  async #write(entry: TranscriptEntry): Promise<void> {
    await this.#log.append(entry);
    this.#lastUuid = entry.uuid;
  }

  /** All entries in order. A line that a crash cut short is skipped with a warning and stays in the file. */
  async readAll(): Promise<TranscriptEntry[]> {
    const warn = () => console.warn(`web chat: skipped a damaged line of ${this.filePath}`);
    const entries: TranscriptEntry[] = [];
    for await (const value of readJsonLines(this.filePath, warn)) if (isEntry(value)) entries.push(value);
    return entries;
  }

  /** What the conversation still consists of. */
  async readActive(): Promise<TranscriptEntry[]> {
    const entries = await this.readAll();
    const boundary = entries.findLastIndex(({ type, subtype }) => type === 'system' && subtype === 'compact_boundary');
    return entries.slice(Math.max(boundary, 0));
  }

  /** Lets new entries follow those of the file. */
  async restore(): Promise<void> {
    this.#lastUuid = (await this.readAll()).at(-1)?.uuid ?? null;
  }

  exists(): Promise<boolean> {
    return succeeds(access(this.filePath, constants.R_OK));
  }
}
