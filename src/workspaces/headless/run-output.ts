import { StringDecoder } from 'node:string_decoder';
import type { Clock } from '@corvask/base/clock.ts';
import { SnapshotFile } from '@corvask/base/snapshot-file.ts';
import { longJson } from '#src/core/long-answer.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { CliAdapter, HeadlessOutputEvent } from '../cli-adapter.ts';
import type { headlessLogPaths } from './task-registry.ts';
import { StreamRecorder } from './stream-recorder.ts';
import { HeadlessOutputAccumulator, type RunStep } from './structured-output.ts';

const MAX_LINE_CHARS = 262_144;
const MAX_REPLY_CHARS = 65_536;
const FIRST_WRITE_MS = 100;
/** The structured file is written whole each time, so this keeps the disk from wearing out: 1 MB is written every 100 s. */
const MAX_BYTES_PER_MS = 10;
const PUBLISH_GROWTH_EVERY_MS = 1000;

/** How an adapter reads the lines of its program. */
export type HeadlessDecoders = Pick<
  CliAdapter,
  'extractHeadlessSessionId' | 'extractHeadlessAssistantText' | 'extractHeadlessOutputEvents' | 'keepHeadlessDiagnosticLine'
>;

export interface RunOutputOptions {
  decoders: HeadlessDecoders;
  /** Where the output is kept; nothing is written without it. */
  files?: ReturnType<typeof headlessLogPaths> | undefined;
  /** Called once, as soon as the output names the agent's own id of the conversation. */
  onAgentSessionId?: ((id: string) => void) | undefined;
  /** Called for each step, and with the outcome at the end; once a second for a text that grows word by word. */
  onProgress?: ((step: RunStep) => void) | undefined;
  clock: Clock;
  log: StructuredLogger;
}

/** The output of one agent, raw and decoded. However long it is, only a limited part stays in memory. */
export class RunOutput {
  readonly #options: RunOutputOptions;
  readonly #stdout: StreamRecorder;
  readonly #stderr: StreamRecorder;
  readonly #structuredFile: SnapshotFile | undefined;
  readonly #structured = new HeadlessOutputAccumulator();
  readonly #decoder = new StringDecoder();
  #line = '';
  #agentSessionId: string | null = null;
  #isFinished = false;
  #hasPrinted = false;
  #writePause = FIRST_WRITE_MS;
  #cancelWrite: (() => void) | undefined;
  #cancelPublish: (() => void) | undefined;

  constructor(options: RunOutputOptions) {
    const { files, log } = options;
    this.#options = options;
    this.#stdout = new StreamRecorder(files?.stdout, log);
    this.#stderr = new StreamRecorder(files?.stderr, log);
    const content = async () => {
      const text: Uint8Array[] = [];
      for await (const piece of longJson(this.#structured.snapshot(!this.#isFinished))) text.push(piece);
      this.#writePause = text.reduce((sum, { length }) => sum + length, 0) / MAX_BYTES_PER_MS;
      return text;
    };
    // After a crash it is made again from the log, see `restoreOutput`.
    if (files !== undefined)
      this.#structuredFile = new SnapshotFile(files.structured, content, { mode: 0o600, sync: false, onForeignFile: () => undefined });
  }

  stdout(bytes: Buffer): void {
    if (this.#options.decoders.keepHeadlessDiagnosticLine === undefined) this.#stdout.write(bytes);
    this.#splitLines(this.#decoder.write(bytes));
  }

  stderr(bytes: Buffer): void {
    this.#stderr.write(bytes);
  }

  /** Adds a message of the system to the errors of the agent. */
  note(message: string): void {
    this.#stderr.write(Buffer.from(`${message}\n`));
  }

  /** To be called when nothing comes any more; settles once all files are written. */
  async finish() {
    this.#splitLines(this.#decoder.end());
    if (this.#line !== '') this.#readLine(this.#line, '');
    this.#isFinished = true;
    this.#options.onProgress?.(this.#structured.nextStep());
    await Promise.all([this.close(), this.#write()]);
    const structured = this.#structured.snapshot();
    return {
      stdoutTail: this.#stdout.tail(),
      stderrTail: this.#stderr.tail(),
      agentSessionId: this.#agentSessionId,
      structured,
      isUnread: this.#hasPrinted && structured.blocks.length === 0 && structured.assistantText === null,
    };
  }

  /** For a run without an outcome: stops all reports. Settles once the logs are written. */
  async close(): Promise<void> {
    this.#cancelWrite?.();
    this.#cancelPublish?.();
    await Promise.all([this.#stdout.close(), this.#stderr.close()]);
  }

  /** Splits the output into lines. The beginning of a line that is too long is dropped. */
  #splitLines(text: string): void {
    const [rest = '', ...next] = text.split('\n');
    this.#line += rest;
    for (const nextLine of next) {
      this.#readLine(this.#line, '\n');
      this.#line = nextLine;
    }
    if (this.#line.length > MAX_LINE_CHARS) this.#line = '';
  }

  #readLine(raw: string, end: string): void {
    const { decoders, onAgentSessionId, log } = this.#options;
    const line = raw.trim();
    const keep = decoders.keepHeadlessDiagnosticLine;
    if (keep !== undefined && (line === '' || this.#tryDecoding(() => keep(line)) !== false)) this.#stdout.write(Buffer.from(raw + end));
    if (line === '') return;
    this.#hasPrinted = true;
    if (this.#agentSessionId === null) {
      this.#agentSessionId = this.#tryDecoding(() => decoders.extractHeadlessSessionId?.(line)) || null;
      if (this.#agentSessionId !== null) {
        log.info('headless.session_id_captured', { agentSessionId: this.#agentSessionId });
        onAgentSessionId?.(this.#agentSessionId);
      }
    }
    if (decoders.extractHeadlessOutputEvents !== undefined) {
      const events = this.#tryDecoding(() => decoders.extractHeadlessOutputEvents?.(line)) ?? [];
      this.#structured.add(events);
      if (events.length > 0) this.#scheduleUpdates(events.every(isDelta));
      return;
    }
    const reply = this.#tryDecoding(() => decoders.extractHeadlessAssistantText?.(line))?.trim();
    if (!reply) return;
    this.#structured.setAssistantText(reply.slice(-MAX_REPLY_CHARS));
    this.#scheduleUpdates(false);
  }

  /** When an adapter throws on a line, only that line is lost. */
  #tryDecoding<T>(decode: () => T): T | undefined {
    try {
      return decode();
    } catch (err) {
      this.#options.log.warn('headless.line_not_read', { err });
      return undefined;
    }
  }

  #scheduleUpdates(onlyGrown: boolean): void {
    const { clock } = this.#options;
    // Until the log is full, it holds all that a crash would take from the structured file.
    if (this.#stdout.isFull) this.#cancelWrite ??= clock.after(this.#writePause, () => void this.#write());
    if (onlyGrown) this.#cancelPublish ??= clock.after(PUBLISH_GROWTH_EVERY_MS, () => this.#publishStep());
    else this.#publishStep();
  }

  #publishStep(): void {
    this.#cancelPublish?.();
    this.#cancelPublish = undefined;
    this.#options.onProgress?.(this.#structured.nextStep(true));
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

const isDelta = (event: HeadlessOutputEvent): boolean => event.type === 'text' && event.delta === true;
