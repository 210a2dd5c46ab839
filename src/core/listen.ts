import { once } from 'node:events';
import { chmod, lstat, rm } from 'node:fs/promises';
import type { Server, ServerOptions } from 'node:http';
import type { ListenOptions, Socket } from 'node:net';
import { isKnownOwner } from '@corvask/base/connection-user.ts';
import { errorCode } from '@corvask/base/error-code.ts';
import { clearOversizedCookies } from '@corvask/base/oversized-cookies.ts';
import { turn } from '@corvask/base/turns.ts';
import { createAdaptorServer, type Http2Bindings, type HttpBindings } from '@hono/node-server';
import type { Hono } from 'hono';
import { trackWork } from './tracked-work.ts';

/**
 * What a handler returns when it has already written its answer. Only works when it is loaded before the first listener, which replaces
 * `Response`.
 */
export { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';

export type Served = Pick<Hono, 'fetch'>;

const serverOptions: ServerOptions = {
  /** Only WebSocket requests are upgraded. Some clients offer HTTP/2 with each request, and want a plain answer all the same. */
  shouldUpgradeCallback: ({ headers }) => headers.upgrade?.toLowerCase() === 'websocket',
  /** Whose a new connection is takes a while to find out, and pages ask every few seconds. */
  keepAliveTimeout: 65_000,
  /** Most requests have no body, and need none of what it takes to read one. */
  optimizeEmptyRequests: true,
};

/** Serves an application there. Settles once the listener is open; a port or path that cannot be had throws. */
export async function listen(app: Served, where: ListenOptions & { fd?: number }): Promise<Server> {
  if (where.path !== undefined && process.platform !== 'win32') await removeStaleSocket(where.path);
  const server = createAdaptorServer({ fetch: handleInTurn(app), serverOptions }) as Server;
  clearOversizedCookies(server);
  if (where.path === undefined) limitStrangers(server);
  // The kernel's queue of new connections: a client that finds it full tries again after a second.
  server.listen(where, 4096);
  try {
    await once(server, 'listening');
    // Writing to the socket file is enough to connect, so only the owner's processes may.
    if (where.path !== undefined && process.platform !== 'win32') await chmod(where.path, 0o600);
  } catch (cause) {
    if (errorCode(cause) !== 'EADDRINUSE') throw cause;
    const error = new Error(`${where.path ?? `Port ${where.port} on ${where.host}`} is already in use by another program`, { cause });
    throw Object.assign(error, { code: 'EADDRINUSE' });
  }
  return server;
}

/** At all ports of a process together. Of the 1024 files that some systems let it open, they leave enough for its work. */
const MAX_STRANGERS = 500;
const strangers = new Set<Socket>();

/** Each new connection looks at so many, since those that are passed over come back. */
const MAX_LOOKS = 10;

/**
 * Any user of the machine can connect to a port again and again, and must not get all files that this process may open. The oldest
 * connection gives way, unless it waits for an answer or has shown to be the owner's: so his next one gets in.
 */
function limitStrangers(server: Server): void {
  server.on('connection', (socket) => {
    strangers.add(socket.once('close', () => strangers.delete(socket)));
    for (const oldest of strangers.keys().take(strangers.size > MAX_STRANGERS ? MAX_LOOKS : 0)) {
      strangers.delete(oldest);
      if (latestAnswers.has(oldest)) strangers.add(oldest);
      else if (!isKnownOwner(oldest)) {
        oldest.destroy();
        return;
      }
    }
  });
}

/** What a port that can't be had fails with: another program has it, the system keeps it, or the machine has no such address. */
const portRefusals = ['EADDRINUSE', 'EACCES', 'EADDRNOTAVAIL'];

/** The same, but undefined where the port can't be had: for what the system can do without. */
export const listenIfFree = (...door: Parameters<typeof listen>): Promise<Server | undefined> =>
  listen(...door).catch((error: unknown) => {
    if (portRefusals.includes(errorCode(error) ?? '')) return undefined;
    throw error;
  });

/** An application that is made after its listener is open. Requests wait for it. */
export function laterApp(): { app: Served; serve: (app: Served) => void } {
  const made = Promise.withResolvers<Served>();
  return { app: { fetch: async (...request) => (await made.promise).fetch(...request) }, serve: made.resolve };
}

/** What each connection waits for. */
const latestAnswers = new WeakMap<object, Promise<unknown>>();

/**
 * The log can say then which request has held the process. What follows the path may be a secret. One connection can bring a thousand
 * requests at once: each waits for the answer to the one before it, as its own answer has to.
 */
function handleInTurn(app: Served) {
  return (request: Request, env: HttpBindings | Http2Bindings): Response | Promise<Response> => {
    const { method, url = '', socket } = env.incoming;
    const answer = () => trackWork(`${method} ${url.split('?', 1)[0]}`, () => app.fetch(request, env));
    const result = latestAnswers.get(socket)?.then(turn).then(answer) ?? answer();
    if (!(result instanceof Promise)) return result;
    const ended = () => {
      if (latestAnswers.get(socket) === answered) latestAnswers.delete(socket);
    };
    const answered = result.then(ended, ended);
    latestAnswers.set(socket, answered);
    return result;
  };
}

/** A process that was killed leaves its socket behind. Anything else at the path is not ours to remove. */
async function removeStaleSocket(path: string): Promise<void> {
  if ((await lstat(path).catch(() => undefined))?.isSocket()) await rm(path);
}
