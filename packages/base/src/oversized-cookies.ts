import type { Server } from 'node:http';
import type { Socket } from 'node:net';
import { errorCode } from './error-code.ts';

const explanation = 'Another page of this computer had filled your browser with cookies. They are removed: load this page again.';
const readLimitMs = 5000;

/**
 * Any server of a machine can set more cookies for all its ports than a request may hold, and would keep the owner out for ever. So
 * his browser is told to forget them. Larger requests are no way out: many connections with such headers would fill the memory.
 */
export function clearOversizedCookies(server: Server): void {
  server.on('clientError', (error, socket: Socket) => {
    if (!socket.writable || errorCode(error) === 'ECONNRESET') socket.destroy();
    else if (errorCode(error) !== 'HPE_HEADER_OVERFLOW') socket.end('HTTP/1.1 400 Bad Request\r\nConnection: close\r\n\r\n');
    else {
      const head = [
        'HTTP/1.1 431 Request Header Fields Too Large',
        'Clear-Site-Data: "cookies"',
        'Content-Type: text/plain',
        'Connection: close',
        `Content-Length: ${explanation.length}`,
      ];
      socket.end([...head, '', explanation].join('\r\n'));
      // What is left unread would take the answer away from the browser.
      socket.resume().setTimeout(readLimitMs, () => socket.destroy());
    }
  });
}
