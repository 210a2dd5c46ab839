import { connect, createServer } from 'node:net';
import { errorCode } from '@corvask/base/error-code.ts';

/** The first free port of a bounded range, so that a machine whose range is taken fails at once. */
export async function probeFreePort(
  start: number,
  end: number = start + 100,
  isFree: (port: number) => Promise<boolean> = isPortFree,
): Promise<number> {
  for (let port = start; port <= end; port += 1) {
    if (await isFree(port)) return port;
  }
  throw new Error(`probeFreePort: no free port in range ${start}..${end}`);
}

/** A listener on one address may open beside another's wildcard listener, and the other way round: only all four tell. */
export async function isPortFree(port: number): Promise<boolean> {
  for (const host of ['0.0.0.0', '127.0.0.1', '::', '::1']) {
    if (!(await bindable(port, host))) return false;
  }
  return true;
}

/** Whether a listener opens there; an address family that the machine lacks is no obstacle. */
export function bindable(port: number, host: string): Promise<boolean> {
  return new Promise((resolve) => {
    const server = createServer();
    server.once('error', (error) => resolve(['EAFNOSUPPORT', 'EADDRNOTAVAIL'].includes(errorCode(error) ?? '')));
    server.listen({ port, host }, () => server.close(() => resolve(true)));
  });
}

/** Whether a program listens on a port of this machine. One that is too busy to answer counts as well. */
export async function hasListener(port: number): Promise<boolean> {
  const refusals = ['127.0.0.1', '::1'].map(
    (host) =>
      new Promise<boolean>((resolve) => {
        const socket = connect({ port, host, timeout: 1000 });
        const settle = (isRefused: boolean) => {
          socket.destroy();
          resolve(isRefused);
        };
        socket.once('connect', () => settle(false)).once('timeout', () => settle(false));
        socket.once('error', (error) => settle(['ECONNREFUSED', 'EADDRNOTAVAIL', 'EAFNOSUPPORT'].includes(errorCode(error) ?? '')));
      }),
  );
  return !(await Promise.all(refusals)).every(Boolean);
}
