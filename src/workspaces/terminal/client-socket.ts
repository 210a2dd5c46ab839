import type { EventEmitter } from 'node:events';

/** A client that wants a terminal for itself alone. */
export interface ControllerClaim {
  controllerId: string;
  controllerKind: string;
  takeover: boolean;
}

/** One client's connection to a terminal, whatever carries it. Emits "message" (its data, whether that is binary), "close" and "error". */
export interface TerminalClientSocket extends EventEmitter {
  readonly OPEN: number;
  readonly readyState: number;
  /** Bytes that wait to be sent. */
  readonly bufferedAmount: number;
  /** The page tells what it has drawn from the first byte on; others may begin with it at any time. */
  readonly reportsDrawnBytes?: boolean;
  send(data: Uint8Array | string, options: { binary: boolean }, done?: (error?: Error) => void): void;
  close(code?: number, reason?: string): void;
}
