import type { ServerControlMessage } from '../../../src/workspaces/terminal/attach-protocol.ts';
import { connectTerminal, type TerminalConnection } from './connection.ts';

export type Attached = ServerControlMessage & { type: 'attached' };

/** A `lost` connection is tried again by itself; after `elsewhere` and `ended` the owner decides. */
export type LinkState = 'connecting' | 'open' | 'lost' | 'elsewhere' | 'ended';

export interface LinkedScreen {
  readonly cols: number;
  readonly rows: number;
  /** Shows a screen that is drawn anew, with its scrollback. */
  draw(screen: Uint8Array, message: Attached): void;
  /** Adds the output that came while this page was not connected. */
  catchUp(missed: Uint8Array): void;
  /** Resolves once the output is drawn. */
  write(output: Uint8Array): Promise<void>;
}

interface LinkOptions {
  sessionId: string;
  screen: LinkedScreen;
  onState: (state: LinkState) => void;
}

/** When a timer comes this much too late, the device was asleep. */
const [LOOK_EVERY_MS, ASLEEP_MS] = [10_000, 20_000];
const [FIRST_PAUSE_MS, MAX_PAUSE_MS] = [250, 10_000];
/** A hidden page gets hardly any time to show output, and its terminal drops what is too much. */
const MAX_BYTES_BEHIND = 8 << 20;

/** Keeps a screen at one with the terminal of a Session: no byte missing, none twice, also when the network comes and goes. */
export class TerminalLink {
  readonly #options: LinkOptions;
  readonly #end = new AbortController();
  #state: LinkState = 'connecting';
  #connection: TerminalConnection | undefined;
  /** Bytes that were handed to the screen and are not drawn yet. */
  #undrawnBytes = 0;
  /** The output that the screen has, as a position in the stream of a process. Undefined to have the screen drawn anew. */
  #drawnUpTo: { pid: number; position: number } | undefined;
  /** Keys typed before the connection was open. */
  #earlyKeys: Uint8Array[] = [];
  #pauseMs = FIRST_PAUSE_MS;
  #retry: ReturnType<typeof setTimeout> | undefined;

  constructor(options: LinkOptions) {
    this.#options = options;
    const { signal } = this.#end;
    const retryNow = () => {
      if (this.#state === 'lost' && !document.hidden) this.#connect();
    };
    // Another network, or a sleep, ends a connection without a word: it looks open, and what is typed is lost.
    const connectAnew = () => {
      if (this.#state === 'open') this.#connect();
      else retryNow();
    };
    addEventListener('online', connectAnew, { signal });
    let lastCheck = Date.now();
    const watch = setInterval(() => {
      if (Date.now() - lastCheck > LOOK_EVERY_MS + ASLEEP_MS) connectAnew();
      lastCheck = Date.now();
    }, LOOK_EVERY_MS);
    signal.addEventListener('abort', () => clearInterval(watch));
    document.addEventListener('visibilitychange', retryNow, { signal });
    // The desktop window does not close the connections of a page that is left, and the program would wait for that page.
    addEventListener('pagehide', () => this.#disconnect('lost'), { signal });
    addEventListener('pageshow', retryNow, { signal });
  }

  /** Shows the terminal from anew. */
  open({ takeover = false } = {}): void {
    this.#drawnUpTo = undefined;
    this.#connect(takeover);
  }

  /** Drops what is typed while the connection is lost: the program may show something else by now than the owner sees. */
  send(keys: Uint8Array): void {
    if (this.#state === 'open') this.#connection?.send(keys);
    else if (this.#state === 'connecting') this.#earlyKeys.push(keys);
  }

  resize(cols: number, rows: number): void {
    if (this.#state === 'open') this.#connection?.resize(cols, rows);
  }

  close(): void {
    this.#end.abort();
    clearTimeout(this.#retry);
    this.#connection?.close();
  }

  #connect(takeover = false): void {
    clearTimeout(this.#retry);
    this.#connection?.close();
    if (this.#state !== 'lost') this.#setState('connecting');
    const { sessionId, screen } = this.#options;
    const drawnUpTo = this.#drawnUpTo;
    const size = { cols: screen.cols, rows: screen.rows };
    /** The first output, in one piece. The `attached` message after it says which process and position it belongs to. */
    let replay: Uint8Array = new Uint8Array();
    let isAttached = false;
    this.#connection = connectTerminal(
      { sessionId, ...size, since: drawnUpTo?.position, takeover },
      {
        onOutput: (bytes) => {
          if (!isAttached) {
            replay = bytes;
            return undefined;
          }
          if (this.#drawnUpTo) this.#drawnUpTo.position += bytes.length;
          this.#undrawnBytes += bytes.length;
          const drawing = screen.write(bytes).then(() => void (this.#undrawnBytes -= bytes.length));
          if (!document.hidden) return drawing;
          if (this.#undrawnBytes > MAX_BYTES_BEHIND) {
            this.#drawnUpTo = undefined;
            this.#disconnect('lost'); // until the page is visible again
          }
          return undefined;
        },
        onControl: (message) => {
          if (message.type !== 'attached') return;
          const { pid, seq, scrollbackTruncated } = message;
          if (drawnUpTo !== undefined && (drawnUpTo.pid !== pid || scrollbackTruncated)) {
            this.open({ takeover }); // positions of another process, or more was missed than is kept
            return;
          }
          isAttached = true;
          if (drawnUpTo === undefined) screen.draw(replay, message);
          else screen.catchUp(replay);
          this.#drawnUpTo = { pid, position: seq };
          this.#pauseMs = FIRST_PAUSE_MS;
          this.#setState('open');
          for (const keys of this.#earlyKeys.splice(0)) this.send(keys);
          if (size.cols !== screen.cols || size.rows !== screen.rows) this.resize(screen.cols, screen.rows);
        },
        onClose: (code) => {
          if (code === 4001 || code === 4409) this.#disconnect('elsewhere');
          else if (code === 1000 || code === 4404) this.#disconnect('ended');
          else {
            this.#disconnect('lost');
            this.#retry = setTimeout(() => this.#connect(), this.#pauseMs);
            this.#pauseMs = Math.min(MAX_PAUSE_MS, this.#pauseMs * 2);
          }
        },
      },
    );
  }

  #disconnect(state: LinkState): void {
    if (this.#connection === undefined) return;
    this.#connection.close();
    this.#connection = undefined;
    this.#earlyKeys = [];
    this.#setState(state);
  }

  #setState(state: LinkState): void {
    this.#state = state;
    this.#options.onState(state);
  }
}
