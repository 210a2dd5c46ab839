import type { Clock } from '@corvask/base/clock.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { TerminalClientSocket } from './client-socket.ts';
import type { ServerControlMessage } from './attach-protocol.ts';

/** The client that has claimed a terminal for itself. */
export interface TerminalOwner {
  id: string;
  kind: string;
}

export interface ViewerLimits {
  /** Unsent bytes at which a client is full, and at which it is ready again. */
  highWatermarkBytes: number;
  lowWatermarkBytes: number;
}

interface ViewerOptions extends ViewerLimits {
  socket: TerminalClientSocket;
  /** Absent when the client claims nothing. */
  owner: TerminalOwner | undefined;
  clock: Clock;
  log: StructuredLogger;
}

interface ViewerEvents {
  onMessage: (data: Buffer, binary: boolean) => void;
  onFull: () => void;
  onReady: () => void;
  /** It was full, and took nothing for long. */
  onStalled: () => void;
  /** Its connection has ended. */
  onDisconnected: () => void;
}

/** A frozen page never reads on; after so long it no longer holds up the program. */
const STALLED_MS = 10_000;
/** The first frame may hold a whole screen with its scrollback, which takes a slow line a while. */
const FIRST_FRAME_MS = 60_000;
/**
 * What a page has got and not drawn yet when the program has to wait, and when it goes on. All of it is drawn before the answer to
 * a key: a page draws some 8 MB a second.
 */
const [PAUSE_ABOVE_BYTES, RESUME_BELOW_BYTES] = [128 << 10, 64 << 10];
const CURSOR_MS = 2000;
const CURSOR_BYTES = 64 << 10;

/** The client that shows a terminal. */
export class TerminalViewer {
  readonly owner: TerminalOwner | undefined;
  readonly #options: ViewerOptions;
  readonly #events: ViewerEvents;
  #seq = 0;
  /** The position that the client was last told. */
  #lastCursorSeq = 0;
  #hasProgressed = false;
  #sentBytes = 0;
  /** Undefined while the client does not tell. */
  #drawnBytes: number | undefined;
  #endWait: (() => void) | undefined;
  #endCursor: (() => void) | undefined;

  constructor(options: ViewerOptions, events: ViewerEvents) {
    this.owner = options.owner;
    this.#options = options;
    this.#events = events;
    this.#drawnBytes = options.socket.reportsDrawnBytes ? 0 : undefined;
    options.socket.on('message', events.onMessage).on('close', events.onDisconnected).on('error', events.onDisconnected);
  }

  get isOpen(): boolean {
    return this.#options.socket.readyState === this.#options.socket.OPEN;
  }

  /** Sends what the terminal shows up to now, and what the client has to know of it. */
  begin(replay: Uint8Array, message: ServerControlMessage & { type: 'attached' }): void {
    if (replay.length > 0) this.#sendBytes(replay);
    this.#control(message);
    this.#seq = this.#lastCursorSeq = message.seq;
    this.#scheduleCursor();
  }

  send(bytes: Uint8Array): void {
    this.#seq += bytes.length;
    this.#sendBytes(bytes);
    if (this.#seq - this.#lastCursorSeq >= CURSOR_BYTES) this.#cursor();
  }

  /** The client has drawn so much more. */
  confirmDrawn(bytes: number): void {
    this.#drawnBytes = Math.min(this.#sentBytes, (this.#drawnBytes ?? 0) + bytes);
    this.#onProgress();
  }

  tellExit(code: number, signal: number | undefined): void {
    this.#control({ type: 'lifecycle', kind: 'child-exit', code, signal: signal ?? null });
  }

  /** Lets go of the client, and closes it when there is something to say. */
  end(closing?: readonly [code: number, reason: string]): void {
    const { socket } = this.#options;
    socket.off('message', this.#events.onMessage).off('close', this.#events.onDisconnected).off('error', this.#events.onDisconnected);
    this.#endWait?.();
    this.#endCursor?.();
    if (closing !== undefined) socket.close(closing[0], fittingCloseReason(closing[1]));
  }

  #sendBytes(bytes: Uint8Array): void {
    const { socket, highWatermarkBytes } = this.#options;
    this.#sentBytes += bytes.length;
    socket.send(bytes, { binary: true }, this.#onSent);
    if (this.#endWait !== undefined || (socket.bufferedAmount < highWatermarkBytes && this.#undrawnBytes < PAUSE_ABOVE_BYTES)) return;
    this.#wait();
    this.#events.onFull();
  }

  /**
   * An error is only logged, since the viewer ends with the socket's own events. What was sent counts as progress where the page doesn't
   * report what it has drawn.
   */
  readonly #onSent = (err?: Error): void => {
    if (err) this.#options.log.warn('session.send_error', { err });
    else if (this.#drawnBytes === undefined) this.#onProgress();
  };

  #onProgress(): void {
    const { socket, lowWatermarkBytes } = this.#options;
    this.#hasProgressed = true;
    if (this.#endWait === undefined) return;
    this.#endWait();
    this.#endWait = undefined;
    if (socket.bufferedAmount > lowWatermarkBytes || this.#undrawnBytes > RESUME_BELOW_BYTES) this.#wait();
    else this.#events.onReady();
  }

  get #undrawnBytes(): number {
    return this.#drawnBytes === undefined ? 0 : this.#sentBytes - this.#drawnBytes;
  }

  #wait(): void {
    this.#endWait = this.#options.clock.after(this.#hasProgressed ? STALLED_MS : FIRST_FRAME_MS, this.#events.onStalled);
  }

  #scheduleCursor(): void {
    this.#endCursor = this.#options.clock.after(CURSOR_MS, () => {
      if (this.#seq !== this.#lastCursorSeq) this.#cursor();
      this.#scheduleCursor();
    });
  }

  #cursor(): void {
    this.#lastCursorSeq = this.#seq;
    this.#control({ type: 'cursor', seq: this.#seq });
  }

  #control(message: ServerControlMessage): void {
    this.#options.socket.send(JSON.stringify(message), { binary: false }, this.#onSent);
  }
}

/** A WebSocket refuses to close with a longer reason. */
const fittingCloseReason = (reason: string): string => new TextDecoder().decode(Buffer.from(reason).subarray(0, 123), { stream: true });
