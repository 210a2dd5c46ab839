// Starts programs in pseudo-terminals, and reads and writes them without the detours of the library's own streams.
import { writeSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { Socket } from 'node:net';
import type { IPty } from '@lydell/node-pty';
import { errorCode } from '@corvask/base/error-code.ts';
import { startEndingFirst } from '@corvask/base/memory-order.ts';
import { pidExists } from '@corvask/base/process-identity.ts';
import { spawnTerminal } from '@corvask/base/spawn-child.ts';
import { sessionProcessStop } from '../sessions/process-stop.ts';

export interface PtyOptions {
  cols: number;
  rows: number;
  cwd: string;
  /** The program's whole environment. */
  env: NodeJS.ProcessEnv;
}

export interface PtyExit {
  code: number;
  /** The number of the signal that ended the program. */
  signal: number | undefined;
}

export interface PtyChild {
  readonly pid: number;
  onData(handler: (chunk: Buffer) => void): void;
  /** After all output. */
  onExit(handler: (exit: PtyExit) => void): void;
  /**
   * Keys and pasted text; none of it is lost, however long the program does not read. False when more waits than can have been typed or
   * pasted.
   */
  write(data: Uint8Array | string): boolean;
  /** What the terminal itself answers. A program that asks on and on without reading gets only the first of it. */
  answer(text: string): void;
  resize(cols: number, rows: number): void;
  /** Holds the output, and with it a program that writes on. What is held when the program ends still comes. */
  pause(): void;
  resume(): void;
  /** Tells the program that its terminal is gone, which ends a shell. */
  hangUp(): void;
  /** Ends the program with all that it started; throws when that cannot be confirmed, and may be called again. */
  terminateTree(): Promise<void>;
}

export interface PtyBackend {
  /** A program that cannot be started gives a child that ends at once, with the reason as its output. */
  spawn(program: string, args: readonly string[], options: PtyOptions): PtyChild;
}

type Library = typeof import('@lydell/node-pty');
let library: Library | undefined;

export const ptyBackend: PtyBackend = {
  spawn(program, args, options) {
    // Not before it is needed, so that a system without it does everything else.
    library ??= createRequire(import.meta.url)('@lydell/node-pty') as Library;
    const { spawn } = library;
    const all = { ...options, name: 'xterm-256color', encoding: null };
    const terminal = spawnTerminal(() => startEndingFirst(() => spawn(program, [...args], all)));
    return new LibraryChild(terminal);
  },
};

const RETRY_MS = 5;
/** After so many bytes other work gets a turn: a program may read as fast as we write. */
const TURN_BYTES = 64 << 10;
const MAX_ANSWERS_BYTES = 64 << 10;
const MAX_KEYS_BYTES = 64 << 20;
/** Short pieces are put together, since there may be very many. */
const PIECE_BYTES = 16 << 10;
/** The library drops held output 200 ms after the program's end. */
const PAUSE_CHECK_MS = 50;

class LibraryChild implements PtyChild {
  readonly terminateTree: () => Promise<void>;
  readonly #terminal: IPty;
  /** On Unix both lead to the terminal: its number, and the stream that owns it. */
  readonly #fd: number | undefined;
  readonly #stream: Socket | undefined;
  readonly #unwritten: Uint8Array[] = [];
  #unwrittenBytes = 0;
  #pauseCheck: NodeJS.Timeout | undefined;
  #hasEnded = false;

  constructor(terminal: IPty) {
    const inner = terminal as IPty & { fd?: number; _socket?: Socket };
    this.#terminal = terminal;
    this.#fd = process.platform === 'win32' ? undefined : inner.fd;
    this.#stream = inner['_socket'];
    this.terminateTree = sessionProcessStop(terminal.pid, 2000);
  }

  get pid(): number {
    return this.#terminal.pid;
  }

  onData(handler: (chunk: Buffer) => void): void {
    this.#terminal.onData((data) => handler(data as unknown as Buffer));
  }

  onExit(handler: (exit: PtyExit) => void): void {
    this.#terminal.onExit(({ exitCode, signal }) => {
      clearInterval(this.#pauseCheck);
      handler({ code: exitCode, signal: signal || undefined });
    });
  }

  write(data: Uint8Array | string): boolean {
    if (this.#unwrittenBytes > MAX_KEYS_BYTES) return false;
    const bytes = Buffer.from(data as string);
    if (this.#fd === undefined) this.#terminal.write(bytes);
    else {
      this.#unwrittenBytes += bytes.length;
      const last = this.#unwritten.length - 1;
      const joined = last > 0 && Buffer.concat([this.#unwritten[last] ?? Buffer.of(), bytes]);
      if (joined && joined.length <= PIECE_BYTES) this.#unwritten[last] = joined;
      else if (this.#unwritten.push(bytes) === 1) this.#writePieces(this.#fd);
    }
    return true;
  }

  answer(text: string): void {
    if (this.#unwrittenBytes < MAX_ANSWERS_BYTES) this.write(text);
  }

  resize(cols: number, rows: number): void {
    if (this.#stream?.destroyed !== false) return;
    try {
      this.#terminal.resize(cols, rows);
    } catch {
      // The program has just ended.
    }
  }

  hangUp(): void {
    if (this.#stream?.destroyed === false) this.#terminal.kill();
  }

  pause(): void {
    if (this.#hasEnded) return;
    this.#terminal.pause();
    this.#pauseCheck ??= setInterval(() => {
      this.#hasEnded = !pidExists(this.pid);
      if (this.#hasEnded) this.resume();
    }, PAUSE_CHECK_MS);
  }

  resume(): void {
    clearInterval(this.#pauseCheck);
    this.#pauseCheck = undefined;
    this.#terminal.resume();
  }

  #writePieces(fd: number): void {
    const turnEnds = this.#unwrittenBytes - TURN_BYTES;
    try {
      for (let bytes = this.#unwritten[0]; bytes !== undefined; bytes = this.#unwritten[0]) {
        // Once the stream has closed it, the number may belong to any file.
        if (this.#stream?.destroyed !== false) break;
        if (this.#unwrittenBytes < turnEnds) {
          setImmediate(() => this.#writePieces(fd));
          return;
        }
        const written = writeSync(fd, bytes);
        this.#unwrittenBytes -= written;
        if (written < bytes.length) this.#unwritten[0] = bytes.subarray(written);
        else this.#unwritten.shift();
      }
    } catch (error) {
      // The program has not read what it was given before.
      if (errorCode(error) === 'EAGAIN') {
        setTimeout(() => this.#writePieces(fd), RETRY_MS);
        return;
      }
    }
    this.#unwritten.length = 0;
    this.#unwrittenBytes = 0;
  }
}
