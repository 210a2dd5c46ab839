import { once } from 'node:events';
import { request, type IncomingMessage, type OutgoingHttpHeaders, type ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { errorMessage } from '@corvask/base/error-code.ts';
import type { HttpBindings } from '@hono/node-server';
import type { Hono } from 'hono';
import { RESPONSE_ALREADY_SENT } from '../core/listen.ts';
import type { SurfaceTarget, WorkspaceService } from '../core/workspace-service.ts';
import { isSurfaceHost } from './surface-host.ts';

type Fetch = Hono['fetch'];

/**
 * Answers every request to the host of a surface, and leaves the others to `others`. The name, which nobody can guess, is what
 * lets the caller in. It stands before any router, since a router makes answers of its own to some methods.
 */
export const surfacesBefore =
  (others: Fetch, workspaces: Pick<WorkspaceService, 'harnessSurfaces'>): Fetch =>
  (asked, peer) => {
    const host = asked.headers.get('host') ?? undefined;
    if (!isSurfaceHost(host)) return others(asked, peer);
    const target = workspaces.harnessSurfaces.resolveHost(host);
    const { incoming, outgoing } = peer as Partial<HttpBindings>;
    if (!target || incoming === undefined || outgoing === undefined) return surfaceNotFound();
    void proxyHarnessSurface(incoming, outgoing, target);
    return RESPONSE_ALREADY_SENT;
  };

export const surfaceNotFound = (): Response => new Response('Harness surface not found', { status: 404 });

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
/** What logs a page in to the runtime is nothing for a surface. */
const privateHeaders = ['authorization', 'cookie', 'host', 'x-csrf-token', 'x-brivora-token'];

/** Answers a request with what the surface answers to it. Bodies flow through in both directions, as they are. */
export async function proxyHarnessSurface(incoming: IncomingMessage, outgoing: ServerResponse, target: SurfaceTarget): Promise<void> {
  const origin = `http://${target.host}:${target.port}`;
  try {
    // A connection of its own for each request: a kept one may have been closed by the surface just now.
    const upstream = request(origin, {
      agent: false,
      path: incoming.url,
      method: incoming.method,
      headers: requestHeaders(incoming, origin),
    });
    upstream.on('error', () => undefined); // the awaited answer tells it
    outgoing.once('close', () => upstream.destroy());
    if (hasBody(incoming)) incoming.pipe(upstream);
    else upstream.end();
    const [answer] = (await once(upstream, 'response')) as [IncomingMessage];
    outgoing.writeHead(answer.statusCode ?? 502, answer.statusMessage, answerHeaders(answer, incoming, origin));
    await pipeline(answer, outgoing);
  } catch (error) {
    if (outgoing.headersSent) outgoing.destroy(); // the client must see that the answer broke off
    else outgoing.writeHead(502, { 'content-type': 'text/plain; charset=utf-8' }).end(errorMessage(error));
  }
}

const hasBody = ({ method }: IncomingMessage): boolean => method !== 'GET' && method !== 'HEAD';

function requestHeaders(incoming: IncomingMessage, origin: string): OutgoingHttpHeaders {
  const headers = without(incoming.headersDistinct, [...connectionHeaders, ...privateHeaders]);
  headers['host'] = URL.parse(origin)?.host;
  if (headers['origin'] !== undefined) headers['origin'] = origin;
  if (headers['referer'] !== undefined) headers['referer'] = `${origin}/`;
  if (!hasBody(incoming)) delete headers['content-length'];
  else if (incoming.headers['transfer-encoding'] !== undefined) headers['transfer-encoding'] = 'chunked';
  return headers;
}

function answerHeaders(answer: IncomingMessage, { headers: { host }, url }: IncomingMessage, origin: string): OutgoingHttpHeaders {
  const headers = without(answer.headersDistinct, connectionHeaders);
  const location = URL.parse(answer.headers.location ?? '', origin + url);
  if (answer.headers.location !== undefined && location?.origin === origin) {
    headers['location'] = `http://${host}${location.pathname}${location.search}${location.hash}`;
  }
  return headers;
}

const without = (headers: NodeJS.Dict<string[]>, names: readonly string[]): OutgoingHttpHeaders =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !names.includes(name)));
