// How the services beside the runtime are reached, on this computer alone: by our other servers, and by programs of the owner.
import { once } from 'node:events';
import type { Server } from 'node:http';
import type { Socket } from 'node:net';
import { ownerNotices } from '@corvask/base/owner-notices.ts';
import type { ServerSocket } from '@corvask/base/server-address.ts';
import { Hono } from 'hono';
import { laterApp, listen, listenIfFree } from './listen.ts';
import { keyHoldersOnly, ownerOnly, refuseAgentChanges } from './owner-access.ts';
import type { StopList } from './stop-list.ts';

/** For a connection that has not said anything: its request may be on the way. */
const maxFirstByteMs = 1000;

interface LoopbackServiceOptions {
  name: string;
  home: string;
  /** Where programs of the owner can ask. Our own servers need it only where there is no socket. */
  port: number;
  socket?: ServerSocket | undefined;
  stops: StopList;
}

/**
 * Listens at once, and gives the way to serve the application when it is made. To be called before the parts that its requests use: at the
 * end, no request is taken any more, then those parts stop, and what was under way gets its answer.
 */
export async function loopbackService({ name, home, port, socket, stops }: LoopbackServiceOptions): Promise<(app: Hono) => void> {
  const { app: later, serve } = laterApp();
  const closings: (() => Promise<void>)[] = [];
  let answered: Promise<unknown> | undefined;
  const close = () => (answered ??= Promise.all(closings.map((each) => each())));
  stops.add('requests', async () => {
    serve(new Hono().all('*', (c) => c.json({ error: `The ${name} was stopped while it started` }, 503))); // where none was made
    await close();
  });
  if (socket) closings.push(closingOf(await listen(keyHoldersOnly(name, later, socket.key), { path: socket.path })));
  const ownersApp = ownerOnly(
    name,
    new Hono().use(refuseAgentChanges).all('*', (c) => later.fetch(c.req.raw, c.env)),
  );
  const atPort = await (socket ? listenIfFree : listen)(ownersApp, { host: '127.0.0.1', port });
  if (atPort) closings.push(closingOf(atPort));
  await tellOfPort(name, port, atPort !== undefined, home);
  return (app) => {
    serve(app);
    stops.add('listeners', () => void close());
  };
}

async function tellOfPort(name: string, port: number, isOurs: boolean, home: string): Promise<void> {
  const notices = ownerNotices(home);
  const beginning = `The port of the ${name}`;
  if (isOurs) {
    await notices.withdraw((text) => text.startsWith(beginning));
    return;
  }
  const text = `${beginning}, ${port}, can’t be had: another program or the system keeps it. Brivora does without it: only programs of your own that ask there get no answer.`;
  console.warn(text);
  await notices.tell(text);
}

/** Gives the way to take no further connection, which settles once each request has its answer. */
function closingOf(server: Server): () => Promise<void> {
  const connections = new Set<Socket>();
  server.on('connection', (socket) => connections.add(socket.once('close', () => connections.delete(socket))));
  return async () => {
    const closed = once(server, 'close');
    server.close();
    // On connections that clients keep, or have opened for later, Node waits a minute for a request.
    const idle = setInterval(() => server.closeIdleConnections(), 100);
    const unused = setTimeout(() => {
      for (const socket of connections) if (socket.bytesRead === 0) socket.destroy();
    }, maxFirstByteMs);
    await closed;
    clearInterval(idle);
    clearTimeout(unused);
  };
}
