// The thread that mirrors all terminals, so that their output never waits for an emulator.
import { parentPort, receiveMessageOnPort, workerData } from 'node:worker_threads';
import { errorMessage } from '@corvask/base/error-code.ts';
import {
  ASLEEP,
  sharedIndex,
  WAKE_BYTES,
  type MirrorCommand,
  type MirrorMessage,
  type MirrorOpening,
  type MirrorReport,
} from './mirror-protocol.ts';
import { HeadlessTerminalSnapshot } from './screen.ts';

/** At most so many characters of answers are collected for a program that asks without reading them. */
const MAX_ANSWERS_CHARS = 64 << 10;
/** After so many bytes the mirror publishes its position. */
const READ_BYTES = 32 << 10;

class Mirror {
  readonly #buffer: Uint8Array;
  readonly #sharedState: Int32Array;
  readonly #screen: HeadlessTerminalSnapshot;
  readonly #report: (report: MirrorReport['report']) => void;
  readonly #commands: { at: number; command: MirrorCommand }[] = [];
  #position: number;
  #tail: number;
  #answering = false;
  #answers = '';

  constructor(at: number, opening: MirrorOpening, report: (report: MirrorReport['report']) => void) {
    const { cols, rows, attributes, buffer, sharedState, restored } = opening;
    this.#buffer = new Uint8Array(buffer);
    this.#sharedState = new Int32Array(sharedState);
    this.#position = this.#tail = at;
    this.#report = report;
    this.#screen = new HeadlessTerminalSnapshot({ cols, rows, attributes, onQueryReply: (text) => this.#addAnswer(text) });
    if (restored !== undefined) this.#screen.write(restored);
    this.#answering = true;
  }

  /**
   * Reads from the shared memory up to where there is output. Receive all messages between this and `advance`: a command for a position up to
   * there was sent before, and must not come too late.
   */
  loadTailPosition(): void {
    this.#tail += (Atomics.load(this.#sharedState, sharedIndex.tail) - this.#tail) | 0;
  }

  /** False also while there is only a little unread output: the thread is woken for that after a moment. */
  needsTurnNow(): boolean {
    this.loadTailPosition();
    const isPaused = Atomics.load(this.#sharedState, sharedIndex.paused) === 1;
    return isPaused || this.#commands.length > 0 || this.#tail - this.#position >= WAKE_BYTES;
  }

  receive(at: number, command: MirrorCommand): void {
    this.#commands.push({ at, command });
  }

  /** Reads up to the end that `loadTailPosition` has set. */
  advance(): void {
    for (;;) {
      while (this.#commands[0] !== undefined && this.#commands[0].at <= this.#position) this.#execute(this.#commands.shift()?.command);
      if (this.#answers !== '') this.#report({ type: 'reply', text: this.#answers });
      this.#answers = '';
      const caughtUp = this.#tail - this.#position <= this.#buffer.length / 4;
      if (caughtUp && Atomics.exchange(this.#sharedState, sharedIndex.paused, 0) === 1) this.#report({ type: 'caught-up' });
      if (this.#position === this.#tail) break;
      const start = this.#position % this.#buffer.length;
      const end = Math.min(this.#tail, this.#commands[0]?.at ?? this.#tail, this.#position + READ_BYTES);
      const bytes = this.#buffer.subarray(start, start + end - this.#position);
      this.#screen.write(bytes);
      this.#position += bytes.length;
      Atomics.store(this.#sharedState, sharedIndex.read, this.#position | 0);
    }
  }

  #addAnswer(text: string): void {
    if (this.#answering && this.#answers.length < MAX_ANSWERS_CHARS) this.#answers += text;
  }

  #execute(command: MirrorCommand | undefined): void {
    if (command?.type === 'resize') this.#screen.resize(command.cols, command.rows);
    if (command?.type === 'attributes') this.#screen.setViewAttributes(command.attributes);
    if (command?.type === 'answering') this.#answering = command.answering;
    if (command?.type === 'view') {
      const { kittyKeyboardFlags, colorSchemeUpdatesSubscribed } = this.#screen;
      const screen = command.withScreen ? new TextEncoder().encode(this.#screen.draw()) : undefined;
      this.#report({ type: 'view', view: { screen, kittyKeyboardFlags, colorSchemeUpdatesSubscribed } });
    }
  }
}

const port = parentPort as NonNullable<typeof parentPort>;
const sleepFlag = new Int32Array(workerData as SharedArrayBuffer);
const mirrors = new Map<number, Mirror>();
let scheduled = false;

port.on('message', (message: MirrorMessage | null) => {
  receive(message);
  if (!scheduled) run();
});

/** Gives each terminal its turn, until all output has been read. */
function run(): void {
  Atomics.store(sleepFlag, ASLEEP, 0);
  for (const mirror of mirrors.values()) mirror.loadTailPosition();
  // Each message asks to look again after it.
  let receivedMessage = false;
  for (let next = receiveMessageOnPort(port); next !== undefined; next = receiveMessageOnPort(port)) {
    receive(next.message as MirrorMessage | null);
    receivedMessage = true;
  }
  for (const [id, mirror] of mirrors) attempt(id, () => mirror.advance());
  Atomics.store(sleepFlag, ASLEEP, 1);
  // Looked at after that, so that output which came before it is not slept through.
  scheduled = [...mirrors.values()].some((mirror) => mirror.needsTurnNow()) || receivedMessage;
  if (scheduled) {
    Atomics.store(sleepFlag, ASLEEP, 0);
    setImmediate(run);
  }
}

function receive(message: MirrorMessage | null): void {
  if (message === null) return;
  const { id, at, command } = message;
  const report = (what: MirrorReport['report']) => port.postMessage({ id, report: what } satisfies MirrorReport);
  if (command.type === 'open') attempt(id, () => mirrors.set(id, new Mirror(at, command, report)));
  else if (command.type === 'close') mirrors.delete(id);
  else mirrors.get(id)?.receive(at, command);
}

/** One terminal's output must not end the mirrors of the others. */
function attempt(id: number, task: () => void): void {
  try {
    task();
  } catch (error) {
    mirrors.delete(id);
    port.postMessage({ id, report: { type: 'failed', message: errorMessage(error) } } satisfies MirrorReport);
  }
}
