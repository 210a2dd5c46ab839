import { connect, createServer } from 'node:net';
import { errorCode } from '@corvask/base/error-code.ts';

/**
 * A listener on one address may open beside another's wildcard listener, and the other way round: only all four tell. On a Mac and on Windows
 * a listener that other machines could reach makes the system ask the owner; a connection finds out as much.
 */
export async function isPortFree(port: number): Promise<boolean> {
  const isAsked = process.platform === 'darwin' || process.platform === 'win32';
  for (const host of isAsked ? loopbacks : ['0.0.0.0', '::', ...loopbacks]) {
    if (!(await bindable(port, host))) return false;
  }
  return !isAsked || !(await connectionStates(port, QUICK_MS)).includes('open');
}

const loopbacks = ['127.0.0.1', '::1'];

/** Listeners of this machine answer at once, while Windows takes seconds to refuse a connection. */
const QUICK_MS = 300;

/** Whether a listener opens there; an address family that the machine lacks is no obstacle. */
function bindable(port: number, host: string): Promise<boolean> {
  return new Promise((resolve) => {
    const server = createServer();
    server.once('error', (error) => resolve(['EAFNOSUPPORT', 'EADDRNOTAVAIL'].includes(errorCode(error) ?? '')));
    server.listen({ port, host }, () => server.close(() => resolve(true)));
  });
}

/** Whether a program listens on a port of this machine. One that is too busy to answer counts as well. */
export const hasListener = async (port: number): Promise<boolean> =>
  (await connectionStates(port, 3000)).some((state) => state !== 'refused');

/** What becomes of a connection to each loopback address. */
const connectionStates = (port: number, timeout: number): Promise<('open' | 'refused' | 'silent')[]> =>
  Promise.all(
    loopbacks.map(
      (host) =>
        new Promise<'open' | 'refused' | 'silent'>((resolve) => {
          const socket = connect({ port, host, timeout });
          const settle = (state: 'open' | 'refused' | 'silent') => {
            socket.destroy();
            resolve(state);
          };
          socket.once('connect', () => settle('open')).once('timeout', () => settle('silent'));
          socket.once('error', (error) =>
            settle(['ECONNREFUSED', 'EADDRNOTAVAIL', 'EAFNOSUPPORT'].includes(errorCode(error) ?? '') ? 'refused' : 'silent'),
          );
        }),
    ),
  );
