import type { Clock } from '@corvask/base/clock.ts';
import { redact } from '@corvask/base/redact.ts';
import { resultIfWithin } from '@corvask/base/time-limit.ts';
import stripAnsi from 'strip-ansi';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { ControllerClaim, TerminalClientSocket } from './client-socket.ts';
import { assertShellSafe, resolveLaunchCommand } from '../launch/launch-command.ts';
import type { ExecutionOutcome } from '../sessions/execution-driver.ts';
import { endProcesses } from '../sessions/process-stop.ts';
import { closeReasons, readClientControl } from './attach-protocol.ts';
import type { MirrorView } from './mirror-protocol.ts';
import { ptyBackend, type PtyChild, type PtyExit } from './pty-backend.ts';
import { ReplayBuffer } from './replay-buffer.ts';
import type { TerminalMirror, TerminalMirrors } from './terminal-mirrors.ts';
import { TerminalViewer, type TerminalOwner, type ViewerLimits } from './terminal-viewer.ts';
import type { TerminalViewAttributes } from './view-attributes.ts';

export interface TerminalLaunch extends ViewerLimits {
  command: readonly string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
  initialCols: number;
  initialRows: number;
  logger: StructuredLogger;
  replayBufferBytes: number;
  /** Output of an earlier process, to be shown first. */
  initialReplayBytes?: Uint8Array | undefined;
}

export interface PersistentSessionOptions extends TerminalLaunch {
  wsId: string;
  recordId: string;
  name: string;
  /** It ends with the status of its last command, which says nothing about the Session. */
  isShell: boolean;
  mirrors: TerminalMirrors;
  clock: Clock;
  initialTerminalViewAttributes: TerminalViewAttributes | undefined;
  onTerminalViewAttributes: (attributes: TerminalViewAttributes) => void;
  /** Called at each key press. */
  onTyped: () => void;
  onDisposed: () => void;
}

export type AttachResult = { ok: true } | { ok: false; reason: 'locked'; owner: TerminalOwner };

/** Why output waits: a client is full or still gets the screen, or the mirror lags behind. */
type PauseReason = 'client' | 'attach' | 'mirror';

/** Ends what an editor or another full-screen program had set when its shell was stopped: keys and mouse would type garbage. */
const MODES_OFF = Buffer.from('\x1b\\\x1b[<9u\x1b[?1049l\x1b[<9u\x1b[?9;1000;1002;1003;1004;1006;2004;2031l\x1b[!p\x1b[?1l\x1b>\x1b[0m');

/** A page also sends what a terminal answers and where the mouse is. All of that begins with an escape; so do keys in the kitty protocol. */
const isTyped = (data: Buffer): boolean => data[0] !== 0x1b || /^\[\d[\d:;]*u/.test(data.toString('latin1', 1, 64));

/** Of a program's last words, as many fit into the record of its execution. */
const REASON_CHARS = 200;
const LAST_BYTES = 16_384;

const clampSize = (value: number): number => Math.min(1000, Math.max(1, Math.floor(value)));

/** One program in a terminal, for as long as it runs. Clients come and go; one at a time sees it and types. */
export class PersistentSession {
  readonly startedAt: number;
  readonly completed: Promise<ExecutionOutcome>;
  readonly #complete: (outcome: ExecutionOutcome | Promise<ExecutionOutcome>) => void;
  readonly #options: PersistentSessionOptions;
  readonly #log: StructuredLogger;
  readonly #buffer: ReplayBuffer;
  readonly #child: PtyChild;
  readonly #mirror: TerminalMirror;
  readonly #pauseReasons = new Set<PauseReason>();
  readonly #firstExit = Promise.withResolvers<PtyExit>();
  #viewer: TerminalViewer | undefined;
  /** Shows the terminal to a new client, which waits for its screen. */
  #beginView: ((view?: MirrorView) => void) | undefined;
  #lastInputAt: number | undefined;
  #hasEnded = false;

  /** Starts the program. */
  constructor(options: PersistentSessionOptions) {
    const { command, cwd, env, initialCols: cols, initialRows: rows, initialReplayBytes, wsId, recordId, name } = options;
    this.#options = options;
    this.#log = options.logger.child({ wsId, recordId, name });
    this.startedAt = options.clock.now();
    ({ promise: this.completed, resolve: this.#complete } = Promise.withResolvers<ExecutionOutcome>());
    this.completed.catch(() => undefined); // after a failed start it is rejected without a caller that waits for it

    const launch = resolveLaunchCommand(command, { env, cwd });
    assertShellSafe(launch);
    const [program, ...args] = launch.argv;
    if (!program) throw new Error('command must contain at least one argv element');
    this.#child = ptyBackend.spawn(program, args, { cols, rows, cwd, env });
    this.#log.info('session.spawned', { pid: this.pid, command: redact(command.join(' ')), cwd });

    const restored = initialReplayBytes?.length ? Buffer.concat([initialReplayBytes, MODES_OFF]) : undefined;
    this.#buffer = new ReplayBuffer(options.replayBufferBytes);
    if (restored !== undefined) this.#buffer.append(restored);
    this.#mirror = options.mirrors.open({
      cols,
      rows,
      restored,
      attributes: options.initialTerminalViewAttributes,
      buffer: this.#buffer,
      onReply: (text) => this.#child.answer(text),
      onCaughtUp: () => this.#resumeOutput('mirror'),
    });
    this.#child.onData((chunk) => this.#onOutput(chunk));
    this.#child.onExit((exit) => this.#onExit(exit));
  }

  get pid(): number {
    return this.#child.pid;
  }
  get command(): readonly string[] {
    return this.#options.command;
  }
  get wsId(): string {
    return this.#options.wsId;
  }
  get cwd(): string {
    return this.#options.cwd;
  }
  get recordId(): string {
    return this.#options.recordId;
  }
  get name(): string {
    return this.#options.name;
  }

  /** The time of the last key press, in epoch milliseconds. */
  get lastInputAt(): number | undefined {
    return this.#lastInputAt;
  }

  /** How the program ended by itself; undefined when it has not within this time. */
  waitForFirstExit(timeoutMs: number): Promise<PtyExit | undefined> {
    return resultIfWithin(this.#firstExit.promise, timeoutMs, this.#options.clock);
  }

  /** The newest output, as much as is held. */
  dumpReplayBuffer(): Buffer {
    return this.#buffer.since(0).bytes;
  }

  /** The newest output as plain text in one line, without keys. */
  plainOutput(): string {
    const text = this.dumpReplayBuffer().subarray(-LAST_BYTES).toString();
    return redact(stripAnsi(text))
      .replaceAll(/[\s\p{Cc}]+/gu, ' ')
      .trim();
  }

  /**
   * Shows the terminal to a client, in place of the one that has it: from the position `since` on, or else its screen. Only a
   * client that claims it can be refused, when another one has claimed it before.
   */
  attach(socket: TerminalClientSocket, cols: number, rows: number, since?: number, claim?: ControllerClaim): AttachResult {
    const owner = claim?.controllerId ? { id: claim.controllerId, kind: claim.controllerKind || 'unknown' } : undefined;
    const holder = this.#viewer?.owner;
    if (owner !== undefined && holder !== undefined && owner.id !== holder.id && !claim?.takeover) {
      socket.close(...closeReasons.locked);
      return { ok: false, reason: 'locked', owner: holder };
    }
    this.#detach(closeReasons.displaced);

    const viewer = new TerminalViewer(
      { ...this.#options, socket, owner, log: this.#log },
      {
        onMessage: (data, binary) => this.#onMessage(data, binary),
        onFull: () => this.#pauseOutput('client'),
        onReady: () => this.#resumeOutput('client'),
        onStalled: () => {
          this.#log.warn('session.slow_consumer_detached');
          this.#detach(closeReasons.tooSlow);
        },
        onDisconnected: () => this.#detach(),
      },
    );
    this.#viewer = viewer;
    this.#resize(cols, rows);
    // The client sees everything after this position, and answers what is asked there.
    const seq = this.#buffer.tailSeq;
    this.#mirror.setAnswering(false);
    this.#pauseOutput('attach');
    this.#beginView = (view) => {
      this.#beginView = undefined;
      this.#sendScreen(viewer, { seq, since, view });
      this.#resumeOutput('attach');
    };
    const begin = this.#beginView;
    void this.#mirror.view(since === undefined).then((view) => (this.#beginView === begin ? begin(view) : undefined));
    return { ok: true };
  }

  /** Detaches the client. Its connection is closed only when a `closing` is given. */
  #detach(closing?: readonly [code: number, reason: string]): void {
    if (this.#viewer === undefined) return;
    this.#viewer.end(closing);
    this.#viewer = undefined;
    this.#beginView = undefined;
    this.#mirror.setAnswering(true);
    this.#resumeOutput('attach');
    this.#resumeOutput('client');
    this.#log.event('session.detached');
  }

  setTerminalViewAttributes(attributes: TerminalViewAttributes): void {
    this.#mirror.setViewAttributes(attributes);
  }

  /** Ends the program with all that it started. Throws when that cannot be confirmed; the terminal then stays as it is. */
  async disposeAndWait(reason: string): Promise<void> {
    // A shell does not end when it is only asked to.
    if (this.#options.isShell) this.#child.hangUp();
    await this.#child.terminateTree();
    if (!this.#hasEnded) this.#end(reason, { reason, failed: false });
  }

  #sendScreen(
    viewer: TerminalViewer,
    { seq, since, view }: { seq: number; since: number | undefined; view: MirrorView | undefined },
  ): void {
    const { wsId, recordId, name, command } = this.#options;
    const raw = this.#buffer.since(since ?? 0);
    const replay = view?.screen ?? raw.bytes;
    const scrollbackTruncated = since !== undefined && raw.effectiveSeq > since;
    const isSnapshot = view?.screen !== undefined;
    viewer.begin(replay, {
      type: 'attached',
      wsId,
      sessionId: recordId,
      name,
      pid: this.pid,
      command,
      replayFromSeq: raw.effectiveSeq,
      seq: isSnapshot ? seq : raw.tailSeq,
      scrollbackTruncated,
      kittyKeyboardFlags: view?.kittyKeyboardFlags ?? 0,
      colorSchemeUpdatesSubscribed: view?.colorSchemeUpdatesSubscribed ?? false,
    });
    if (isSnapshot && raw.tailSeq > seq) viewer.send(this.#buffer.since(seq).bytes);
    this.#log.event('session.attached', {
      since: since ?? null,
      replayFromSeq: raw.effectiveSeq,
      replayBytes: replay.length,
      rawReplayBytes: raw.bytes.length,
      replayKind: isSnapshot ? 'snapshot' : 'raw',
      scrollbackTruncated,
      controller: viewer.owner ?? null,
    });
  }

  #onOutput(chunk: Buffer): void {
    if (this.#hasEnded) return;
    this.#buffer.append(chunk);
    // The client goes first; a connection that is closing shows nothing any more.
    if (this.#viewer?.isOpen === false) this.#detach();
    if (this.#beginView === undefined) this.#viewer?.send(chunk);
    if (this.#mirror.advance()) this.#pauseOutput('mirror');
  }

  #onMessage(data: Buffer, binary: boolean): void {
    if (binary) {
      if (isTyped(data)) {
        this.#lastInputAt = this.#options.clock.now();
        this.#options.onTyped();
      }
      if (!this.#child.write(data)) this.#detach(closeReasons.unread);
      return;
    }
    const message = readClientControl(data);
    if (message?.type === 'resize') this.#resize(message.cols, message.rows);
    if (message?.type === 'drawn') this.#viewer?.confirmDrawn(message.bytes);
    if (message?.type === 'terminal-view-attributes') this.#options.onTerminalViewAttributes(message.attributes);
  }

  #resize(cols: number, rows: number): void {
    const size = [clampSize(cols), clampSize(rows)] as const;
    this.#mirror.resize(...size);
    this.#child.resize(...size);
  }

  #pauseOutput(reason: PauseReason): void {
    if (this.#pauseReasons.size === 0) this.#child.pause();
    this.#pauseReasons.add(reason);
  }

  #resumeOutput(reason: PauseReason): void {
    if (this.#pauseReasons.delete(reason) && this.#pauseReasons.size === 0) this.#child.resume();
  }

  #onExit(exit: PtyExit): void {
    if (this.#hasEnded) return;
    const { code, signal } = exit;
    this.#log.info('session.child_exit', { pid: this.pid, code, signal });
    this.#firstExit.resolve(exit);
    this.#beginView?.();
    this.#viewer?.tellExit(code, signal);
    const failed = !this.#options.isShell && (code !== 0 || signal !== undefined);
    const words = failed && signal === undefined ? this.plainOutput().slice(-REASON_CHARS) : '';
    const outcome = { reason: `child-exit:${code}:${signal ?? 'none'}${words && `: ${words}`}`, failed };
    // What was killed may only have launched the agent, which would work on beside the next one.
    const isKilledAgent = signal !== undefined && !this.#options.isShell;
    this.#end('child exited', isKilledAgent ? endProcesses(() => this.#child.terminateTree()).then(() => outcome) : outcome);
  }

  #end(reason: string, outcome: ExecutionOutcome | Promise<ExecutionOutcome>): void {
    this.#hasEnded = true;
    this.#detach([1000, `disposed: ${reason}`]);
    this.#mirror.close();
    this.#log.info('session.disposed', { reason });
    this.#complete(outcome);
    this.#options.onDisposed();
  }
}
