import { once } from 'node:events';
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import { pipeline } from 'node:stream/promises';
import { request } from './node-http.ts';
import { assertOwnService } from './own-service.ts';

export interface Forwarding {
  /** "http://HOST:PORT" of the server that answers. */
  origin: string;
  /** A local socket to go through, instead of the port that the address names. */
  socketPath?: string | undefined;
  /** A connection to go over. */
  connection?: Socket;
  headers: OutgoingHttpHeaders;
  answerHeaders: (answer: IncomingMessage) => OutgoingHttpHeaders;
  /** Answers in place of the server when nothing of an answer has come. */
  refuse: (error: unknown) => void;
  /** Ends what flows. */
  signal?: AbortSignal;
}

/** Answers a request with what another server answers to it. Bodies flow through in both directions, as they are. */
export async function forwardRequest(
  incoming: IncomingMessage,
  outgoing: ServerResponse,
  { origin, socketPath, connection, headers, answerHeaders, refuse, signal }: Forwarding,
): Promise<void> {
  const { method, url: path } = incoming;
  try {
    // A connection of its own for each request: a kept one may have been closed by the server just now.
    // The server must not close it on its own: one that refuses a large body early would break off its answer with that.
    const upstream = request(origin, {
      ...(connection ? { createConnection: () => connection } : { agent: false }),
      path,
      method,
      headers: { ...headers, connection: 'keep-alive' },
      ...(socketPath !== undefined && { socketPath }),
    });
    const end = () => upstream.destroy(new Error('The connection was ended'));
    signal?.addEventListener('abort', end); // the request's own option for it costs a twentieth of all
    upstream.on('error', () => undefined); // the awaited answer tells it
    upstream.once('upgrade', (_, socket) => {
      socket.destroy();
      upstream.emit('error', new Error('The server changed the protocol, and nobody had asked for that'));
    });
    outgoing.once('close', () => {
      signal?.removeEventListener('abort', end);
      incoming.unpipe(upstream).resume(); // the client's next request comes behind what is left of this one
      upstream.destroy();
    });
    await assertOwnService(upstream, { headers, socketPath });
    if (method === 'GET' || method === 'HEAD') {
      for (const name of ['content-length', 'transfer-encoding']) upstream.removeHeader(name); // the server would wait for a body
      upstream.end();
    } else incoming.pipe(upstream);
    const [answer] = (await once(upstream, 'response')) as [IncomingMessage];
    outgoing.writeHead(answer.statusCode ?? 502, answerHeaders(answer)); // its words for the status may hold anything
    await pipeline(answer, outgoing);
  } catch (error) {
    try {
      if (outgoing.headersSent) outgoing.destroy(); // the client must see that the answer broke off
      else refuse(error);
    } catch {
      outgoing.destroy(); // what came of the answer is in the way of another one
    }
  }
}

/** They concern one connection, so a proxy never passes them on. */
export const connectionHeaders = [
  'connection',
  'keep-alive',
  'proxy-authenticate',
  'proxy-authorization',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
];

/** Headers of a request or an answer, as they came, without those of the given names. */
export const headersWithout = ({ headersDistinct }: IncomingMessage, names: readonly string[]): OutgoingHttpHeaders =>
  Object.fromEntries(Object.entries(headersDistinct).filter(([name]) => !names.includes(name)));
