import { StringDecoder } from 'node:string_decoder';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import type { Clock } from '@corvask/base/clock.ts';
import { longJson } from '#src/core/long-answer.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { CliAdapter, HeadlessOutputEvent } from '../cli-adapter.ts';
import type { headlessLogPaths } from './task-registry.ts';
import { StreamRecorder } from './stream-recorder.ts';
import { HeadlessOutputAccumulator, type HeadlessStructuredOutput, type RunStep } from './structured-output.ts';

const MAX_LINE_CHARS = 262_144;
const ASSISTANT_TEXT_MAX_CHARS = 65_536;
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
  onSessionId?: ((id: string) => void) | undefined;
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
  readonly #structured = new HeadlessOutputAccumulator();
  readonly #decoder = new StringDecoder();
  #line = '';
  #agentSessionId: string | null = null;
  #hasPrinted = false;
  #isAnswerEmpty = false;
  #hasUnreadLine = false;
  #cancelPublish: (() => void) | undefined;

  constructor(options: RunOutputOptions) {
    const { files, log } = options;
    this.#options = options;
    this.#stdout = new StreamRecorder(files?.stdout, log);
    this.#stderr = new StreamRecorder(files?.stderr, log);
  }

  stdout(bytes: Buffer): void {
    const isLoggedWhole = this.#options.decoders.keepHeadlessDiagnosticLine === undefined;
    const { room } = this.#stdout;
    // In two parts where the log becomes full, so that each line is known to be in it or not.
    for (const part of [bytes.subarray(0, room), bytes.subarray(room)]) {
      if (part.length === 0) continue;
      if (isLoggedWhole) this.#stdout.write(part);
      this.#splitLines(this.#decoder.write(part));
    }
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
    this.#options.onProgress?.(this.#structured.nextStep());
    const structured = this.#structured.snapshot();
    await Promise.all([this.close(), this.#writeStructured(structured)]);
    return {
      stdoutTail: this.#stdout.tail(),
      stderrTail: this.#stderr.tail(),
      agentSessionId: this.#agentSessionId,
      structured,
      isUnread:
        this.#hasPrinted &&
        (this.#hasUnreadLine || !this.#isAnswerEmpty) &&
        structured.blocks.length === 0 &&
        structured.assistantText === null,
    };
  }

  /** For a run without an outcome: stops all reports. Settles once the logs are written. */
  async close(): Promise<void> {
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
    const { decoders, onSessionId, log } = this.#options;
    const line = raw.trim();
    const keep = decoders.keepHeadlessDiagnosticLine;
    const isLogged = keep === undefined || line === '' || this.#tryDecoding(() => keep(line)) !== false;
    if (keep !== undefined && isLogged) this.#stdout.write(Buffer.from(raw + end));
    if (line === '') return;
    this.#hasPrinted = true;
    if (this.#agentSessionId === null) {
      this.#agentSessionId = this.#tryDecoding(() => decoders.extractHeadlessSessionId?.(line)) || null;
      if (this.#agentSessionId !== null) {
        log.info('headless.session_id_captured', { agentSessionId: this.#agentSessionId });
        onSessionId?.(this.#agentSessionId);
      }
    }
    if (decoders.extractHeadlessOutputEvents !== undefined) {
      const events = this.#tryDecoding(() => decoders.extractHeadlessOutputEvents?.(line));
      if (events === undefined) {
        this.#hasUnreadLine = true;
        return;
      }
      this.#structured.add(events);
      if (events.every(isBlank)) this.#isAnswerEmpty ||= this.#tryDecoding(() => decoders.extractHeadlessAssistantText?.(line)) === '';
      if (isLogged && events.some(isSpeech)) this.#keepSpeech(raw);
      if (events.length > 0) this.#scheduleUpdates(events.every(isDelta));
      return;
    }
    const reply = this.#tryDecoding(() => decoders.extractHeadlessAssistantText?.(line))?.trim();
    if (!reply) return;
    this.#structured.setAssistantText(reply.slice(-ASSISTANT_TEXT_MAX_CHARS));
    if (isLogged) this.#keepSpeech(raw);
    this.#scheduleUpdates(false);
  }

  /** Once the log is full, it still takes the lines in which the agent says something. A crash loses none of its words then. */
  #keepSpeech(line: string): void {
    if (this.#stdout.isFull) this.#stdout.writeToFullLog(Buffer.from(`${line}\n`));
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
    if (onlyGrown) this.#cancelPublish ??= clock.after(PUBLISH_GROWTH_EVERY_MS, () => this.#publishStep());
    else this.#publishStep();
  }

  #publishStep(): void {
    this.#cancelPublish?.();
    this.#cancelPublish = undefined;
    this.#options.onProgress?.(this.#structured.nextStep(true));
  }

  /** Once for each run, to spare the disk. After a crash the file is made from the log, see `restoreOutput`. */
  async #writeStructured(output: HeadlessStructuredOutput): Promise<void> {
    const { files, log } = this.#options;
    try {
      if (files !== undefined) await writeFileAtomic(files.structured, longJson(output), { mode: 0o600, sync: false });
    } catch (err) {
      log.warn('headless.structured_write_failed', { err });
    }
  }
}

const isSpeech = ({ type }: HeadlessOutputEvent): boolean => type === 'text' || type === 'error';
const isBlank = (event: HeadlessOutputEvent): boolean => event.type === 'text' && event.text === '';
const isDelta = (event: HeadlessOutputEvent): boolean => event.type === 'text' && event.delta === true;
