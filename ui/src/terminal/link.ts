import type { ServerControlMessage } from '../../../src/workspaces/terminal/attach-protocol.ts';
import { connectTerminal, type TerminalConnection } from './connection.ts';

export type Attached = ServerControlMessage & { type: 'attached' };

/** `lost` mends itself; the owner decides about the last two. */
export type LinkState = 'connecting' | 'open' | 'lost' | 'elsewhere' | 'ended';

export interface LinkedScreen {
  readonly cols: number;
  readonly rows: number;
  /** Shows a screen that is drawn anew, with its scrollback. */
  draw(screen: Uint8Array, message: Attached): void;
  /** Goes on with what was missed while nobody was connected. */
  catchUp(missed: Uint8Array): void;
  /** Comes back once it is shown. */
  write(output: Uint8Array): Promise<void>;
}

interface LinkOptions {
  sessionId: string;
  screen: LinkedScreen;
  onState: (state: LinkState) => void;
}

/** A timer that comes much too late has slept, with the whole device. */
const [LOOK_EVERY_MS, ASLEEP_MS] = [10_000, 20_000];
const [FIRST_PAUSE_MS, LONGEST_PAUSE_MS] = [250, 10_000];
/** A hidden page gets hardly any time to show output, and its terminal drops what is too much. */
const MOST_BEHIND = 8 << 20;

/** Keeps a screen at one with the terminal of a Session: no byte missing, none twice, also when the network comes and goes. */
export class TerminalLink {
  readonly #options: LinkOptions;
  readonly #end = new AbortController();
  #state: LinkState = 'connecting';
  #connection: TerminalConnection | undefined;
  /** Bytes that the screen was given and does not show yet. */
  #behind = 0;
  /** What the screen has got so far, and of which process. Undefined to have it drawn anew. */
  #seen: { pid: number; position: number } | undefined;
  /** Typed before the terminal was there. */
  #early: Uint8Array[] = [];
  #pause = FIRST_PAUSE_MS;
  #retry: ReturnType<typeof setTimeout> | undefined;

  constructor(options: LinkOptions) {
    this.#options = options;
    const { signal } = this.#end;
    const retryNow = () => {
      if (this.#state === 'lost' && !document.hidden) this.#connect();
    };
    // Another network, or a sleep, ends a connection without a word: it looks open, and what is typed is lost.
    const distrust = () => {
      if (this.#state === 'open') this.#connect();
      else retryNow();
    };
    addEventListener('online', distrust, { signal });
    let looked = Date.now();
    const watch = setInterval(() => {
      if (Date.now() - looked > LOOK_EVERY_MS + ASLEEP_MS) distrust();
      looked = Date.now();
    }, LOOK_EVERY_MS);
    signal.addEventListener('abort', () => clearInterval(watch));
    document.addEventListener('visibilitychange', retryNow, { signal });
    // The desktop window does not close the connections of a page that is left, and the program would wait for that page.
    addEventListener('pagehide', () => this.#drop('lost'), { signal });
    addEventListener('pageshow', retryNow, { signal });
  }

  /** Shows the terminal from anew. */
  open({ takeover = false } = {}): void {
    this.#seen = undefined;
    this.#connect(takeover);
  }

  /** What is typed while the connection is lost would meet something else than the owner sees: it is dropped. */
  send(keys: Uint8Array): void {
    if (this.#state === 'open') this.#connection?.send(keys);
    else if (this.#state === 'connecting') this.#early.push(keys);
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
    if (this.#state !== 'lost') this.#become('connecting');
    const { sessionId, screen } = this.#options;
    const seen = this.#seen;
    const size = { cols: screen.cols, rows: screen.rows };
    /** Comes first, in one piece. What it belongs to is told after it. */
    let replay: Uint8Array = new Uint8Array();
    let isAttached = false;
    this.#connection = connectTerminal(
      { sessionId, ...size, since: seen?.position, takeover },
      {
        onOutput: (bytes) => {
          if (!isAttached) {
            replay = bytes;
            return undefined;
          }
          if (this.#seen) this.#seen.position += bytes.length;
          this.#behind += bytes.length;
          const shown = screen.write(bytes).then(() => void (this.#behind -= bytes.length));
          if (!document.hidden) return shown;
          if (this.#behind > MOST_BEHIND) {
            this.#seen = undefined;
            this.#drop('lost'); // until somebody looks at it again
          }
          return undefined;
        },
        onControl: (message) => {
          if (message.type !== 'attached') return;
          const { pid, seq, scrollbackTruncated } = message;
          if (seen !== undefined && (seen.pid !== pid || scrollbackTruncated)) {
            this.open({ takeover }); // positions of another process, or more was missed than is kept
            return;
          }
          isAttached = true;
          if (seen === undefined) screen.draw(replay, message);
          else screen.catchUp(replay);
          this.#seen = { pid, position: seq };
          this.#pause = FIRST_PAUSE_MS;
          this.#become('open');
          for (const keys of this.#early.splice(0)) this.send(keys);
          if (size.cols !== screen.cols || size.rows !== screen.rows) this.resize(screen.cols, screen.rows);
        },
        onClose: (code) => {
          if (code === 4001 || code === 4409) this.#drop('elsewhere');
          else if (code === 1000 || code === 4404) this.#drop('ended');
          else {
            this.#drop('lost');
            this.#retry = setTimeout(() => this.#connect(), this.#pause);
            this.#pause = Math.min(LONGEST_PAUSE_MS, this.#pause * 2);
          }
        },
      },
    );
  }

  #drop(state: LinkState): void {
    if (this.#connection === undefined) return;
    this.#connection.close();
    this.#connection = undefined;
    this.#early = [];
    this.#become(state);
  }

  #become(state: LinkState): void {
    this.#state = state;
    this.#options.onState(state);
  }
}
