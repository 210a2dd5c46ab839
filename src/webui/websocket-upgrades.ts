import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer, type WebSocket } from 'ws';
import { isSurfaceHost } from './surface-host.ts';

/** Handles an upgrade request and its socket from then on, or returns false to leave it to the next handler. */
export type UpgradeHandler = (request: IncomingMessage, socket: Duplex, head: Buffer) => boolean;

/**
 * Passes every upgrade request to its handler: those to the hosts of workspace surfaces to `surfaces` alone, all others to `runtime`, in this
 * order. One without a handler is refused: its socket would stay open for ever.
 */
export function answerUpgrades(server: Server, { surfaces, runtime }: Record<'surfaces' | 'runtime', readonly UpgradeHandler[]>): void {
  server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    socket.on('error', () => socket.destroy());
    const candidates = isSurfaceHost(request.headers.host) ? surfaces : runtime;
    if (candidates.some((handle) => handle(request, socket, head))) return;
    refuseUpgrade(socket, '404 Not Found');
  });
}

/** The longest message, such as a pasted text: each one is held in memory whole. */
export const MAX_MESSAGE_BYTES = 16 << 20;

const sockets = new WebSocketServer({
  noServer: true,
  clientTracking: false,
  allowSynchronousEvents: false, // others have their turn between a thousand small messages
  maxPayload: MAX_MESSAGE_BYTES,
});

export function acceptUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer, use: (client: WebSocket) => void): void {
  sockets.handleUpgrade(request, socket, head, (client) => {
    client.on('error', () => undefined); // a broken frame closes the client and must not end the process
    use(client);
  });
}

/** Answers an upgrade request with a status only, and lets its connection go. */
export function refuseUpgrade(socket: Duplex, status: string): void {
  socket.end(`HTTP/1.1 ${status}\r\n\r\n`, () => socket.destroy());
}
