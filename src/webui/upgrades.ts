import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';
import { isSurfaceHost } from './surface-host.ts';

/** Takes an upgrade request, and from then on its socket, or gives false to leave it to the next one. */
export type UpgradeTaker = (request: IncomingMessage, socket: Duplex, head: Buffer) => boolean;

export interface UpgradeTakers {
  /** Asked about requests to the hosts of workspace surfaces, and nobody else is. */
  surfaces: readonly UpgradeTaker[];
  /** Asked in order about all others. */
  runtime: readonly UpgradeTaker[];
}

/** Gives every upgrade request of a listener to whom it belongs. One that nobody takes is refused: its socket would stay open for ever. */
export function answerUpgrades(server: Server, takers: UpgradeTakers): void {
  server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    socket.on('error', () => socket.destroy());
    const asked = isSurfaceHost(request.headers.host) ? takers.surfaces : takers.runtime;
    if (asked.some((take) => take(request, socket, head))) return;
    refuseUpgrade(socket, '404 Not Found');
  });
}

/** Answers an upgrade request with a status only, and lets its connection go. */
export function refuseUpgrade(socket: Duplex, status: string): void {
  socket.end(`HTTP/1.1 ${status}\r\n\r\n`, () => socket.destroy());
}
