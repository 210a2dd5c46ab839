// How the services beside the runtime are reached: on this computer alone, by the owner's programs.
import { once } from 'node:events';
import type { Server } from 'node:http';
import type { Socket } from 'node:net';
import { releaseHeldPort } from '@corvask/base/loopback-client.ts';
import { Hono } from 'hono';
import { listen } from './listen.ts';
import { ownerOnly, refuseAgentChanges } from './owner-access.ts';
import type { StopList } from './stop-list.ts';

/** A caller looks first whose service answers. To cut that off would leave him not knowing whether his order has arrived. */
const maxFirstByteMs = 1000;

/**
 * Gives the way to serve the application once it is made. To be called before the parts that its requests use: at the end, no request is
 * taken any more, then those parts stop, and what was under way gets its answer.
 */
export function loopbackService({
  name,
  home,
  project,
  port,
  stops,
}: {
  name: string;
  home: string;
  project: string;
  port: number;
  stops: StopList;
}) {
  let answered = Promise.resolve();
  stops.add('requests', () => answered);
  return async (app: Hono): Promise<void> => {
    await releaseHeldPort(port, project);
    const ownersApp = ownerOnly(name, new Hono().use(refuseAgentChanges(home)).route('/', app));
    const server = await listen(ownersApp, { host: '127.0.0.1', port });
    const connections = new Set<Socket>();
    server.on('connection', (socket) => connections.add(socket.once('close', () => connections.delete(socket))));
    stops.add('listener', () => {
      answered = closeOnceAnswered(server, connections);
    });
  };
}

/** Takes no further connection, and settles once each request has its answer. */
async function closeOnceAnswered(server: Server, connections: ReadonlySet<Socket>): Promise<void> {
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
}
