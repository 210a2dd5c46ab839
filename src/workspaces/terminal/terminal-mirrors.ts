// Each live terminal has a mirror: an emulator that knows its screen, and answers its program while no page is connected. They all
// live in one thread of their own.
import { extname } from 'node:path';
import { Worker } from 'node:worker_threads';
import type { Clock } from '@corvask/base/clock.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import {
  ASLEEP,
  sharedIndex,
  WAKE_BYTES,
  type MirrorMessage,
  type MirrorOpening,
  type MirrorReport,
  type MirrorView,
} from './mirror-protocol.ts';
import type { ReplayBuffer } from './replay-buffer.ts';
import type { TerminalViewAttributes } from './view-attributes.ts';

/** Without any progress for so long the thread counts as stuck, and its terminals go on without it. */
const STUCK_MS = 10_000;
const WAKE_MS = 2;
/** A page does not wait longer for its screen; it gets the latest output instead. */
const MAX_VIEW_WAIT_MS = 3000;

interface MirrorOptions extends Omit<MirrorOpening, 'buffer' | 'sharedState'> {
  buffer: ReplayBuffer;
  /** Takes what a terminal answers to its program. */
  onReply: (text: string) => void;
  /** Called once the mirror has caught up, after an `advance` that gave true. */
  onCaughtUp: () => void;
}

export class TerminalMirrors {
  readonly #log: StructuredLogger;
  readonly #clock: Clock;
  #thread: MirrorThread | undefined;

  constructor({ log, clock }: { log: StructuredLogger; clock: Clock }) {
    this.#log = log;
    this.#clock = clock;
  }

  /** Begins a mirror at the buffer's present end. */
  open(options: MirrorOptions): TerminalMirror {
    if (this.#thread === undefined || this.#thread.hasEnded) this.#thread = new MirrorThread(this.#log);
    return new TerminalMirror(this.#thread, this.#clock, options);
  }
}

class MirrorThread {
  hasEnded = false;
  readonly #log: StructuredLogger;
  readonly #sleepFlag = new Int32Array(new SharedArrayBuffer(4));
  readonly #mirrors = new Map<number, TerminalMirror>();
  readonly #worker: Worker;
  #lastMirrorId = 0;
  #wakesSoon = false;

  constructor(log: StructuredLogger) {
    this.#log = log;
    // The same name among the sources and among the programs made of them.
    const file = new URL(`./mirror-worker${extname(import.meta.filename)}`, import.meta.url);
    this.#worker = new Worker(file, { workerData: this.#sleepFlag.buffer, env: {}, name: 'terminal mirrors' });
    this.#worker.unref();
    this.#worker.on('message', ({ id, report }: MirrorReport) => {
      if (report.type === 'failed') log.warn('terminal_mirrors.failed', { message: report.message });
      this.#mirrors.get(id)?.receive(report);
    });
    this.#worker.on('error', (error) => this.end(error));
    this.#worker.on('exit', (code) => this.end(new Error(`The thread ended with code ${code}`)));
  }

  add(mirror: TerminalMirror): number {
    this.#lastMirrorId += 1;
    this.#mirrors.set(this.#lastMirrorId, mirror);
    return this.#lastMirrorId;
  }

  remove(id: number): void {
    this.#mirrors.delete(id);
  }

  post(message: MirrorMessage | null): void {
    if (!this.hasEnded) this.#worker.postMessage(message, []);
  }

  wakeSoon(): void {
    if (this.#wakesSoon) return;
    this.#wakesSoon = true;
    setTimeout(() => {
      this.#wakesSoon = false;
      this.post(null);
    }, WAKE_MS).unref();
  }

  wake(): void {
    if (Atomics.load(this.#sleepFlag, ASLEEP) === 1 && Atomics.exchange(this.#sleepFlag, ASLEEP, 0) === 1) this.post(null);
  }

  /** Its terminals go on without a mirror; the next new one starts another thread. */
  end(err: Error): void {
    if (this.hasEnded) return;
    this.hasEnded = true;
    this.#log.error('terminal_mirrors.ended', { err, terminals: this.#mirrors.size });
    for (const mirror of this.#mirrors.values()) mirror.receive({ type: 'failed', message: err.message });
    void this.#worker.terminate();
  }
}

export class TerminalMirror {
  readonly #thread: MirrorThread;
  readonly #clock: Clock;
  readonly #id: number;
  readonly #buffer: ReplayBuffer;
  readonly #onReply: (text: string) => void;
  readonly #onCaughtUp: () => void;
  readonly #sharedState = new Int32Array(new SharedArrayBuffer(12));
  readonly #views: ((view: MirrorView | undefined) => void)[] = [];
  #endWatch: (() => void) | undefined;
  #hasFailed = false;

  constructor(thread: MirrorThread, clock: Clock, { buffer, onReply, onCaughtUp, ...opening }: MirrorOptions) {
    this.#thread = thread;
    this.#clock = clock;
    this.#buffer = buffer;
    this.#onReply = onReply;
    this.#onCaughtUp = onCaughtUp;
    this.#sharedState.fill(buffer.tailSeq | 0, sharedIndex.tail, sharedIndex.read + 1);
    this.#id = thread.add(this);
    this.#post({ type: 'open', ...opening, buffer: buffer.memory, sharedState: this.#sharedState.buffer });
  }

  /** To be called after new output. True when the terminal has to pause, or output would be overwritten before the mirror has read it. */
  advance(): boolean {
    if (this.#hasFailed) return false;
    const { tailSeq, memory } = this.#buffer;
    Atomics.store(this.#sharedState, sharedIndex.tail, tailSeq | 0);
    const behind = (tailSeq - Atomics.load(this.#sharedState, sharedIndex.read)) | 0;
    const isBehind = behind >= memory.byteLength / 2;
    if (isBehind && this.#endWatch === undefined) {
      Atomics.store(this.#sharedState, sharedIndex.paused, 1);
      this.#watchProgress();
    }
    if (behind >= WAKE_BYTES) this.#thread.wake();
    else this.#thread.wakeSoon();
    return isBehind;
  }

  resize(cols: number, rows: number): void {
    this.#post({ type: 'resize', cols, rows });
  }

  setViewAttributes(attributes: TerminalViewAttributes): void {
    this.#post({ type: 'attributes', attributes });
  }

  /** Whether it answers what the program asks in the output that comes from now on. */
  setAnswering(answering: boolean): void {
    this.#post({ type: 'answering', answering });
  }

  /** The terminal as it is after all output up to now; undefined when it cannot be had. */
  view(withScreen: boolean): Promise<MirrorView | undefined> {
    const { promise, resolve } = Promise.withResolvers<MirrorView | undefined>();
    if (this.#hasFailed) resolve(undefined);
    else this.#views.push(resolve);
    const endWait = this.#clock.after(MAX_VIEW_WAIT_MS, () => resolve(undefined));
    this.#post({ type: 'view', withScreen });
    return promise.finally(endWait);
  }

  close(): void {
    this.#endWatch?.();
    this.#post({ type: 'close' });
    this.#thread.remove(this.#id);
  }

  /** Takes what the thread tells. */
  receive(report: MirrorReport['report']): void {
    if (report.type === 'reply') this.#onReply(report.text);
    if (report.type === 'view') this.#views.shift()?.(report.view);
    if (report.type === 'failed') {
      this.#hasFailed = true;
      for (const answer of this.#views.splice(0)) answer(undefined);
    }
    if (report.type === 'caught-up' || (report.type === 'failed' && this.#endWatch !== undefined)) {
      this.#endWatch?.();
      this.#endWatch = undefined;
      this.#onCaughtUp();
    }
  }

  #post(command: MirrorMessage['command']): void {
    if (!this.#hasFailed) this.#thread.post({ id: this.#id, at: this.#buffer.tailSeq, command });
  }

  /** Ends the thread when it makes no progress while a terminal is paused for it. */
  #watchProgress(): void {
    const read = Atomics.load(this.#sharedState, sharedIndex.read);
    this.#endWatch = this.#clock.after(STUCK_MS, () => {
      if (Atomics.load(this.#sharedState, sharedIndex.read) === read) this.#thread.end(new Error('The thread is stuck'));
      else this.#watchProgress();
    });
  }
}
