import { StringDecoder } from 'node:string_decoder';
import type { Clock } from '@corvask/base/clock.ts';
import { SnapshotFile } from '@corvask/base/snapshot-file.ts';
import { longJson } from '#src/core/long-answer.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { CliAdapter, HeadlessOutputEvent } from '../cli-adapter.ts';
import type { headlessLogPaths } from './task-registry.ts';
import { KeptOutput } from './kept-output.ts';
import { HeadlessOutputAccumulator, type RunStep } from './structured-output.ts';

const MAX_LINE_CHARS = 262_144;
const MAX_REPLY_CHARS = 65_536;
const WRITE_EVERY_MS = 100;
/** Writing all of a long output takes longer, and is done less often. */
const MOST_OF_TIME = 0.05;
const TELL_GROWTH_EVERY_MS = 1000;

/** How an adapter reads the lines of its program. */
export type HeadlessDecoders = Pick<
  CliAdapter,
  'extractHeadlessSessionId' | 'extractHeadlessAssistantText' | 'extractHeadlessOutputEvents' | 'keepHeadlessDiagnosticLine'
>;

export interface RunOutputOptions {
  decoders: HeadlessDecoders;
  /** Where the output is kept; nothing is written without it. */
  files?: ReturnType<typeof headlessLogPaths> | undefined;
  /** Told once, as soon as the output names the agent's own id of the conversation. */
  onSessionId?: ((id: string) => void) | undefined;
  /** Told each step, and the outcome at the end. A text that grows word by word is told once a second. */
  onProgress?: ((step: RunStep) => void) | undefined;
  clock: Clock;
  log: StructuredLogger;
}

/** All that one agent prints, and what it means. However much it is, memory holds only so much of it. */
export class RunOutput {
  readonly #options: RunOutputOptions;
  readonly #stdout: KeptOutput;
  readonly #stderr: KeptOutput;
  readonly #structuredFile: SnapshotFile | undefined;
  readonly #structured = new HeadlessOutputAccumulator();
  readonly #decoder = new StringDecoder();
  #line = '';
  #sessionId: string | null = null;
  #over = false;
  #writePause = WRITE_EVERY_MS;
  #cancelWrite: (() => void) | undefined;
  #cancelTell: (() => void) | undefined;

  constructor(options: RunOutputOptions) {
    const { files, log, clock } = options;
    this.#options = options;
    this.#stdout = new KeptOutput(files?.stdout, log);
    this.#stderr = new KeptOutput(files?.stderr, log);
    const content = async () => {
      const began = clock.elapsed();
      const text: Uint8Array[] = [];
      for await (const piece of longJson(this.#structured.snapshot(!this.#over))) text.push(piece);
      this.#writePause = Math.max(WRITE_EVERY_MS, (clock.elapsed() - began) / MOST_OF_TIME);
      return text;
    };
    // After a power cut it is made again from the log.
    if (files !== undefined)
      this.#structuredFile = new SnapshotFile(files.structured, content, { mode: 0o600, sync: false, onOther: () => undefined });
  }

  stdout(bytes: Buffer): void {
    if (this.#options.decoders.keepHeadlessDiagnosticLine === undefined) this.#stdout.write(bytes);
    this.#read(this.#decoder.write(bytes));
  }

  stderr(bytes: Buffer): void {
    this.#stderr.write(bytes);
  }

  /** Puts something that the system has to say among the errors of the agent. */
  note(message: string): void {
    this.#stderr.write(Buffer.from(`${message}\n`));
  }

  /** To be called when nothing comes any more; settles once all files are written. */
  async finish() {
    this.#read(this.#decoder.end());
    if (this.#line !== '') this.#take(this.#line, '');
    this.#over = true;
    this.#options.onProgress?.(this.#structured.step());
    await Promise.all([this.close(), this.#write()]);
    return {
      stdoutTail: this.#stdout.tail(),
      stderrTail: this.#stderr.tail(),
      agentSessionId: this.#sessionId,
      structured: this.#structured.snapshot(),
    };
  }

  /** For a run without an outcome: nothing is told any more. Settles once the logs are written. */
  async close(): Promise<void> {
    this.#cancelWrite?.();
    this.#cancelTell?.();
    await Promise.all([this.#stdout.close(), this.#stderr.close()]);
  }

  /** Takes the lines out of the output. One that is too long is dropped as far as it has come. */
  #read(text: string): void {
    const [rest = '', ...next] = text.split('\n');
    this.#line += rest;
    for (const begun of next) {
      this.#take(this.#line, '\n');
      this.#line = begun;
    }
    if (this.#line.length > MAX_LINE_CHARS) this.#line = '';
  }

  #take(raw: string, end: string): void {
    const { decoders, onSessionId, log } = this.#options;
    const line = raw.trim();
    const keep = decoders.keepHeadlessDiagnosticLine;
    if (keep !== undefined && (line === '' || this.#ask(() => keep(line)) !== false)) this.#stdout.write(Buffer.from(raw + end));
    if (line === '') return;
    if (this.#sessionId === null) {
      this.#sessionId = this.#ask(() => decoders.extractHeadlessSessionId?.(line)) || null;
      if (this.#sessionId !== null) {
        log.info('headless.session_id_captured', { agentSessionId: this.#sessionId });
        onSessionId?.(this.#sessionId);
      }
    }
    if (decoders.extractHeadlessOutputEvents !== undefined) {
      const events = this.#ask(() => decoders.extractHeadlessOutputEvents?.(line)) ?? [];
      this.#structured.add(events);
      if (events.length > 0) this.#changed(events.every(isPiece));
      return;
    }
    const reply = this.#ask(() => decoders.extractHeadlessAssistantText?.(line))?.trim();
    if (!reply) return;
    this.#structured.setAssistantText(reply.slice(-MAX_REPLY_CHARS));
    this.#changed(false);
  }

  /** A line that an adapter stumbles over costs no more than that line. */
  #ask<T>(decode: () => T): T | undefined {
    try {
      return decode();
    } catch (err) {
      this.#options.log.warn('headless.line_not_read', { err });
      return undefined;
    }
  }

  #changed(onlyGrown: boolean): void {
    const { clock } = this.#options;
    if (this.#structuredFile !== undefined) this.#cancelWrite ??= clock.after(this.#writePause, () => void this.#write());
    if (onlyGrown) this.#cancelTell ??= clock.after(TELL_GROWTH_EVERY_MS, () => this.#tell());
    else this.#tell();
  }

  #tell(): void {
    this.#cancelTell?.();
    this.#cancelTell = undefined;
    this.#options.onProgress?.(this.#structured.step(true));
  }

  async #write(): Promise<void> {
    this.#cancelWrite = undefined;
    try {
      await this.#structuredFile?.save();
    } catch (err) {
      this.#options.log.warn('headless.structured_write_failed', { err });
    }
  }
}

const isPiece = (event: HeadlessOutputEvent): boolean => event.type === 'text' && event.delta === true;
