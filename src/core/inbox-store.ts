// The reports that agents leave for the owner: a log of entries, and beside it what he has read of them.
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { errorCode } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { InvalidFileError, loadJsonFile, readJsonOrSetAside, writeJson } from '@corvask/base/json-file.ts';
import { JsonLinesWriter, readJsonLinesBackwards } from '@corvask/base/json-lines.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';
import type { InboxOrigin } from './inbox-origin.ts';

export interface InboxInput {
  workspaceId: string;
  workspaceLabel?: string | undefined;
  /** Markdown that may refer to files of the workspace. */
  body: string;
  /** By path, what those files were when the entry was written. */
  fileRevisions?: Record<string, string> | undefined;
  origin?: InboxOrigin | undefined;
}

export interface InboxEntry extends InboxInput {
  id: string;
  /** Epoch milliseconds, like `readAt`, which unread entries lack. */
  ts: number;
  readAt?: number;
}

export interface InboxQuery {
  workspaceId?: string | undefined;
  unread?: boolean | undefined;
  /** Only entries older than this one, which has to fit the query itself. */
  before?: string | undefined;
  limit?: number | undefined;
}

export interface InboxReader {
  /** The newest first. */
  read(query?: InboxQuery): Promise<{ entries: InboxEntry[]; hasMore: boolean }>;
  get(id: string): Promise<InboxEntry | null>;
}

export type InboxStore = Awaited<ReturnType<typeof openInboxStore>>;

type Marks = ReadonlyMap<string, number>;

const entriesPath = (home: string) => join(home, 'data', 'inbox', 'entries.jsonl');
const marksPath = (home: string) => join(home, 'data', 'inbox', 'read-state.json');

/** For processes that only look. Marks that cannot be read count as none: the entries are what matters. */
export const createInboxReader = ({ home }: { home: string }): InboxReader =>
  readerOf(home, async () => {
    try {
      return marksIn(await loadJsonFile(marksPath(home)));
    } catch (error) {
      if (error instanceof InvalidFileError) return new Map();
      throw error;
    }
  });

/** The one store that writes. Marks that cannot be used are set aside with a warning, and everything is unread then. */
export async function openInboxStore({
  home,
  log,
}: {
  home: string;
  log: { warn: (event: string, fields: Record<string, unknown>) => void };
}) {
  const setAside = (message: string) => log.warn('inbox.marks_set_aside', { message });
  let marks = marksIn(await readJsonOrSetAside(marksPath(home), z.unknown(), undefined, setAside));
  const entries = new JsonLinesWriter(entriesPath(home), { sync: true });
  const reader = readerOf(home, async () => marks);
  const writes = new WriteQueue();
  const appended = new Set<(entry: InboxEntry) => void>();
  const removed = new Set<(id: string) => void>();

  const mark = async (change: (next: Map<string, number>) => void) => {
    const next = new Map(marks);
    change(next);
    await writeJson(marksPath(home), { version: 1, read: Object.fromEntries(next) });
    marks = next;
  };
  /** What is in the file stays there, whatever a listener makes of it. */
  const tell = <T>(listeners: Iterable<(news: T) => void>, news: T) => {
    for (const listener of listeners) {
      try {
        listener(news);
      } catch (err) {
        log.warn('inbox.listener_failed', { err });
      }
    }
  };

  return {
    ...reader,

    async append(input: InboxInput): Promise<InboxEntry> {
      if (!input.workspaceId) throw new Error('InboxStore.append: workspaceId is required');
      if (typeof input.body !== 'string' || input.body.trim() === '') throw new Error('InboxStore.append: non-empty body is required');
      const entry: InboxEntry = { ...input, id: randomUUID(), ts: Date.now() };
      await writes.run(() => entries.append(entry));
      tell(appended, entry);
      return entry;
    },

    /** Both give false when there is no such entry. */
    markRead: (id: string, readAt: number = Date.now()): Promise<boolean> =>
      writes.run(async () => {
        if ((await reader.get(id)) === null) return false;
        await mark((next) => next.set(id, readAt));
        return true;
      }),
    markUnread: (id: string): Promise<boolean> =>
      writes.run(async () => {
        if ((await reader.get(id)) === null) return false;
        if (marks.has(id)) await mark((next) => next.delete(id));
        return true;
      }),

    /** Gives false when there was no such entry. */
    async delete(id: string): Promise<boolean> {
      const found = await writes.run(async () => {
        if (!(await removeLines(entriesPath(home), id))) return false;
        // The entry is gone, whether its mark can follow or not.
        if (marks.has(id)) await mark((next) => next.delete(id)).catch((err: unknown) => log.warn('inbox.mark_left_over', { err }));
        return true;
      });
      if (found) tell(removed, id);
      return found;
    },

    /** Both call the listener once the file has changed, and give the way to stop listening. */
    onAppended(listener: (entry: InboxEntry) => void): () => void {
      appended.add(listener);
      return () => void appended.delete(listener);
    },
    onRemoved(listener: (id: string) => void): () => void {
      removed.add(listener);
      return () => void removed.delete(listener);
    },
  };
}

function readerOf(home: string, readMarks: () => Promise<Marks>): InboxReader {
  async function* newestFirst() {
    for await (const value of readJsonLinesBackwards(entriesPath(home))) if (isEntry(value)) yield value;
  }
  return {
    async read({ workspaceId, unread = false, before, limit = 100 } = {}) {
      const marks = await readMarks();
      const entries: InboxEntry[] = [];
      let reached = before === undefined;
      for await (const entry of newestFirst()) {
        if (workspaceId !== undefined && entry.workspaceId !== workspaceId) continue;
        if (unread && marks.has(entry.id)) continue;
        if (!reached) {
          reached = entry.id === before;
          continue;
        }
        if (entries.length >= limit) return { entries, hasMore: true };
        entries.push(marked(entry, marks));
      }
      return { entries, hasMore: false };
    },
    async get(id) {
      for await (const entry of newestFirst()) if (entry.id === id) return marked(entry, await readMarks());
      return null;
    },
  };
}

function marked(entry: InboxEntry, marks: Marks): InboxEntry {
  const readAt = marks.get(entry.id);
  return readAt === undefined ? entry : { ...entry, readAt };
}

const isEntry = (value: unknown): value is InboxEntry =>
  isRecord(value) && typeof value['id'] === 'string' && typeof value['workspaceId'] === 'string' && typeof value['body'] === 'string';

function marksIn(content: unknown): Map<string, number> {
  const read = isRecord(content) && isRecord(content['read']) ? Object.entries(content['read']) : [];
  return new Map(read.filter((mark): mark is [string, number] => typeof mark[1] === 'number' && mark[1] > 0));
}

/** Takes an entry out of the log; everything else, damaged lines too, stays as it is. */
async function removeLines(path: string, id: string): Promise<boolean> {
  let text: string;
  try {
    text = await readFile(path, 'latin1'); // one character a byte, so that no byte is changed
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
  const mention = Buffer.from(JSON.stringify(id)).toString('latin1');
  const lines = text.split('\n').filter((line) => line.trim() !== '');
  const kept = lines.filter((line) => !line.includes(mention) || idOf(line) !== id);
  if (kept.length === lines.length) return false;
  await writeFileAtomic(path, Buffer.from(kept.map((line) => `${line}\n`).join(''), 'latin1'));
  return true;
}

function idOf(line: string): unknown {
  try {
    const value: unknown = JSON.parse(Buffer.from(line, 'latin1').toString());
    return isRecord(value) ? value['id'] : undefined;
  } catch {
    return undefined;
  }
}
