// The port of the owner's page. This process listens there from the moment that it has chosen it, and hands the listener to the runtime: no
// other program can have it in between.
import { once } from 'node:events';
import { createServer, type Server } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { hasListener, isPortFree } from './probe-port.ts';

/** After an outgoing connection that used a port, the system lets nothing listen there for a minute. */
const RELEASE_MS = 65_000;

export interface PagePortOptions {
  /** The address that the page is bound to. */
  host: string;
  log: (line: string) => void;
  /** Aborts when the start is given up. */
  signal?: AbortSignal | undefined;
}

/** Turns away whoever connects before the runtime is there. */
export async function openListener(port: number, host: string): Promise<Server> {
  const server = createServer((socket) => socket.destroy())
    .listen({ port, host })
    .unref();
  await once(server, 'listening');
  return server;
}

/** Undefined when another program has the port. */
export async function listenForPage(port: number, host: string): Promise<Server | undefined> {
  if (!(await isPortFree(port))) return undefined;
  return openListener(port, host).catch((error: unknown) => {
    if (errorCode(error) === 'EADDRINUSE') return undefined;
    throw new Error(`The page can't be at port ${port} of the address ${host}: ${errorMessage(error)}`, { cause: error });
  });
}

/** The same, but an outgoing connection that has the port, or had it a moment ago, is waited for: the owner knows his page by it. */
export async function awaitPagePort(port: number, { host, log, signal }: PagePortOptions): Promise<Server | undefined> {
  const deadline = performance.now() + RELEASE_MS;
  for (let isFirst = true; ; isFirst = false) {
    const server = await listenForPage(port, host);
    if (server !== undefined || performance.now() > deadline || (await hasListener(port))) return server;
    if (isFirst) log(`Port ${port} has just been used by an outgoing connection. Waiting up to a minute until it is free ...`);
    await delay(500, undefined, { signal });
  }
}

/** What a child process inherits to listen there. Windows can't hand it on: there the port is free until the child takes it. */
export const inheritedListener = (server: Server): number | undefined =>
  process.platform === 'win32' ? undefined : (Reflect.get(server, '_handle') as { fd: number }).fd;
