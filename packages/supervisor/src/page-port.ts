// The port of the owner's page. This process listens there from the moment that it has chosen it, and hands the listener to the runtime: no
// other program can have it in between.
import { once } from 'node:events';
import type { Server } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { createServer } from '@corvask/base/node-http.ts';
import { startingAnswer } from '@corvask/base/starting-answer.ts';
import { hasListener, isPortFree } from './probe-port.ts';

/** After an outgoing connection that used a port, the system lets nothing listen there for a minute. */
const RELEASE_MS = 65_000;
/**
 * Browsers open connections before they need them. One that stayed would tell of the start long after it, instead of asking the runtime. While
 * new programs are made, a slow computer may read a request two seconds late.
 */
const UNUSED_MS = 5000;

export interface PagePortOptions {
  /** The address that the page is bound to. */
  host: string;
  /** What the start is doing, for who opens the page before the runtime is there. */
  step: () => string;
  log: (line: string) => void;
  /** Aborts when the start is given up. */
  signal?: AbortSignal | undefined;
}

type PageOptions = Pick<PagePortOptions, 'host' | 'step'>;

/** Making new programs can take a slow computer a minute. A web server before this one would call it broken when nothing answered. */
export async function openListener(port: number, { host, step }: PageOptions): Promise<Server> {
  const server = createServer((request, response) => {
    const { headers, body } = startingAnswer(request.url ?? '', { starting: step() });
    response.writeHead(503, { ...headers, connection: 'close' }).end(body); // the next request may be for the runtime
  })
    .setTimeout(UNUSED_MS)
    .listen({ port, host })
    .unref();
  await once(server, 'listening');
  return server;
}

/** Undefined when another program has the port. */
export async function listenForPage(port: number, options: PageOptions): Promise<Server | undefined> {
  if (!(await isPortFree(port))) return undefined;
  return openListener(port, options).catch((error: unknown) => {
    if (errorCode(error) === 'EADDRINUSE') return undefined;
    throw new Error(`The page can't be at port ${port} of the address ${options.host}: ${errorMessage(error)}`, { cause: error });
  });
}

/** The same, but an outgoing connection that has the port, or had it a moment ago, is waited for: the owner knows his page by it. */
export async function awaitPagePort(port: number, { log, signal, ...options }: PagePortOptions): Promise<Server | undefined> {
  const deadline = performance.now() + RELEASE_MS;
  for (let isFirst = true; ; isFirst = false) {
    const server = await listenForPage(port, options);
    if (server !== undefined || performance.now() > deadline || (await hasListener(port))) return server;
    if (isFirst) log(`Port ${port} has just been used by an outgoing connection. Waiting up to a minute until it is free ...`);
    await delay(500, undefined, { signal });
  }
}

/** What a child process inherits to listen there. Windows can't hand it on: there the port is free until the child takes it. */
export const inheritedListener = (server: Server): number | undefined =>
  process.platform === 'win32' ? undefined : (Reflect.get(server, '_handle') as { fd: number }).fd;
