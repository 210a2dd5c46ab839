import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';
import { isSurfaceHost } from './surface-host.ts';

/** Handles an upgrade request and its socket from then on, or returns false to leave it to the next handler. */
export type UpgradeHandler = (request: IncomingMessage, socket: Duplex, head: Buffer) => boolean;

export interface UpgradeHandlers {
  /** Handlers of the requests to the hosts of workspace surfaces; no other handler gets these. */
  surfaces: readonly UpgradeHandler[];
  /** Handlers of all other requests, asked in this order. */
  runtime: readonly UpgradeHandler[];
}

/** Passes every upgrade request to its handler. One without a handler is refused: its socket would stay open for ever. */
export function answerUpgrades(server: Server, handlers: UpgradeHandlers): void {
  server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    socket.on('error', () => socket.destroy());
    const candidates = isSurfaceHost(request.headers.host) ? handlers.surfaces : handlers.runtime;
    if (candidates.some((handle) => handle(request, socket, head))) return;
    refuseUpgrade(socket, '404 Not Found');
  });
}

/** Answers an upgrade request with a status only, and lets its connection go. */
export function refuseUpgrade(socket: Duplex, status: string): void {
  socket.end(`HTTP/1.1 ${status}\r\n\r\n`, () => socket.destroy());
}
