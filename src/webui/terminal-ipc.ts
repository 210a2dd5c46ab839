import { EventEmitter } from 'node:events';
import { isRecord } from '@corvask/base/is-record.ts';
import { DESKTOP_LAUNCHER } from '@corvask/base/launch-profile.ts';
import { closeReasons } from '../workspaces/terminal/attach-protocol.ts';
import type { TerminalClientSocket } from '../workspaces/terminal/client-socket.ts';
import type { StructuredLogger } from '../core/logger.ts';
import { postToParent, type ParentChannel } from './parent-channel.ts';
import { attachTerminal, replayStart, terminalSize, type AttachableTerminals, type AttachRequest } from './terminal-attach.ts';

interface TerminalBridge {
  workspaces: { pool: AttachableTerminals };
  channel: ParentChannel;
  log: StructuredLogger;
}

/** Connects the desktop window's terminals, each under the connection id that the window chose. */
export function attachWorkspacesIpc({ workspaces, channel, log }: TerminalBridge): { dispose: () => void } {
  const sockets = new Map<string, IpcPtySocket>();

  const connect = (connectionId: string, message: Record<string, unknown>) => {
    const request = attachRequest(message);
    const { sessionId, cols, rows } = request;
    const { pool } = workspaces;
    if (pool.get(sessionId) === undefined) {
      const [code, reason] = sessionId === '' ? closeReasons.sessionRequired : closeReasons.sessionNotFound;
      postToParent(channel, { type: 'brivora:pty:server-close', connectionId, code, reason });
      return;
    }

    sockets.get(connectionId)?.clientClosed(); // the window has given the id to a new connection
    const socket = new IpcPtySocket(connectionId, channel);
    sockets.set(connectionId, socket);
    socket.once('close', () => sockets.delete(connectionId));
    attachTerminal(pool, socket, request, log);
    log.event('ipc_pty.attached', { connectionId, sessionId, cols, rows });
    console.log(`ipc pty attached: session=${sessionId} connection=${connectionId} size=${cols}x${rows}`);
  };

  const onMessage = (message: unknown) => {
    if (!isRecord(message)) return;
    const { type, connectionId, data, binary } = message;
    if (typeof connectionId !== 'string' || connectionId === '') return;
    if (type === 'brivora:pty:connect') connect(connectionId, message);
    else if (type === 'brivora:pty:client-message') sockets.get(connectionId)?.receive(data, binary === true);
    else if (type === 'brivora:pty:client-close') sockets.get(connectionId)?.clientClosed();
  };
  // The desktop window is gone, so the terminals have no watcher left.
  const onDisconnect = () => {
    for (const socket of sockets.values()) socket.clientClosed();
  };
  channel.on('message', onMessage);
  channel.on('disconnect', onDisconnect);
  return {
    dispose() {
      channel.off('message', onMessage);
      channel.off('disconnect', onDisconnect);
      for (const socket of sockets.values()) socket.close(1000, 'ipc bridge disposed');
    },
  };
}

/** A terminal connection over the desktop channel, as terminals know it from a WebSocket. */
export class IpcPtySocket extends EventEmitter implements TerminalClientSocket {
  readonly OPEN = 1;
  /** Always 0, since the channel has no limit. */
  readonly bufferedAmount = 0;
  readonly reportsDrawnBytes = true;
  readonly connectionId: string;
  readonly #channel: ParentChannel;
  #open = true;

  constructor(connectionId: string, channel: ParentChannel) {
    super();
    this.connectionId = connectionId;
    this.#channel = channel;
  }

  get readyState(): number {
    return this.#open ? this.OPEN : 3;
  }

  send(data: Uint8Array | string, options: { binary?: boolean } = {}, done: (error?: Error) => void = () => undefined): void {
    if (!this.#open || !this.#channel.connected) {
      done(new Error('IPC PTY socket is closed'));
      return;
    }
    const binary = options.binary ?? typeof data !== 'string';
    postToParent(this.#channel, { type: 'brivora:pty:server-message', connectionId: this.connectionId, binary, data }, (error) =>
      done(error ?? undefined),
    );
  }

  close(code = 1000, reason = ''): void {
    if (!this.#open) return;
    postToParent(this.#channel, { type: 'brivora:pty:server-close', connectionId: this.connectionId, code, reason });
    this.#end(code, reason);
  }

  /** Takes a frame from the client. */
  receive(data: unknown, isBinary: boolean): void {
    if (this.#open) this.emit('message', bytesOf(data), isBinary);
  }

  /** The window has closed the connection. */
  clientClosed(): void {
    if (this.#open) this.#end(1000, 'client closed');
  }

  #end(code: number, reason: string): void {
    this.#open = false;
    this.emit('close', code, reason);
  }
}

function bytesOf(data: unknown): Buffer {
  if (typeof data === 'string' || data instanceof Uint8Array) return Buffer.from(data as string);
  return data instanceof ArrayBuffer ? Buffer.from(data) : Buffer.alloc(0);
}

const textOf = (value: unknown, length: number): string => (typeof value === 'string' ? value.slice(0, length) : '');
const numberOf = (value: unknown): number => (typeof value === 'number' ? value : Number.NaN);

function attachRequest(message: Record<string, unknown>): AttachRequest {
  const { sessionId, cols, rows, since, controllerId, controllerKind, takeover } = message;
  const controller = textOf(controllerId, 128);
  const kind = typeof controllerKind === 'string' ? textOf(controllerKind, 32) : DESKTOP_LAUNCHER;
  return {
    sessionId: textOf(sessionId, 64),
    cols: terminalSize(numberOf(cols), 80),
    rows: terminalSize(numberOf(rows), 24),
    since: replayStart(since),
    claim: controller === '' ? undefined : { controllerId: controller, controllerKind: kind, takeover: takeover === true },
  };
}
