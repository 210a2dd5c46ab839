import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { errorMessage } from '@corvask/base/error-code.ts';
import { connectionHeaders, forwardRequest, headersWithout } from '@corvask/base/forward-request.ts';
import { httpOrigin } from '@corvask/base/http-origin.ts';
import type { HttpBindings } from '@hono/node-server';
import type { Hono } from 'hono';
import { RESPONSE_ALREADY_SENT } from '../core/listen.ts';
import type { SurfaceLookup, SurfaceTarget } from '../workspaces/harness/harness-surfaces.ts';
import { isSurfaceHost } from './surface-host.ts';

type Fetch = Hono['fetch'];

/**
 * Answers every request to the host of a surface, and leaves the others to `others`. The host's name, which can't be guessed, is what
 * lets the caller in. It stands before any router, since a router makes answers of its own to some methods.
 */
export const withSurfaces =
  (others: Fetch, workspaces: SurfaceLookup): Fetch =>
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

/** Headers that log a page in to the runtime, and must not reach a surface. */
const privateHeaders = ['authorization', 'cookie', 'host', 'x-csrf-token', 'x-brivora-token'];

export function proxyHarnessSurface(incoming: IncomingMessage, outgoing: ServerResponse, target: SurfaceTarget): Promise<void> {
  const origin = httpOrigin(target.host, target.port);
  return forwardRequest(incoming, outgoing, {
    origin,
    headers: requestHeaders(incoming, origin),
    answerHeaders: (answer) => answerHeaders(answer, incoming, origin),
    refuse: (error) => outgoing.writeHead(502, { 'content-type': 'text/plain; charset=utf-8' }).end(errorMessage(error)),
  });
}

function requestHeaders(incoming: IncomingMessage, origin: string): OutgoingHttpHeaders {
  const headers = headersWithout(incoming, [...connectionHeaders, ...privateHeaders]);
  headers['host'] = URL.parse(origin)?.host;
  headers['x-brivora-page-host'] = incoming.headers.host?.split(':', 1)[0];
  if (headers['origin'] !== undefined) headers['origin'] = forwardedOrigin(incoming, origin);
  if (URL.parse(incoming.headers.referer ?? '')?.host === incoming.headers.host) headers['referer'] = `${origin}/`;
  if (incoming.headers['transfer-encoding'] !== undefined) headers['transfer-encoding'] = 'chunked';
  return headers;
}

/** A surface's own pages get the origin that it expects. Foreign origins stay as they are, so that it can refuse them. */
export const forwardedOrigin = ({ headers: { origin, host } }: IncomingMessage, own: string): string | undefined =>
  origin === `http://${host}` ? own : origin;

function answerHeaders(answer: IncomingMessage, { headers: { host }, url }: IncomingMessage, origin: string): OutgoingHttpHeaders {
  const headers = headersWithout(answer, connectionHeaders);
  headers['referrer-policy'] = 'same-origin'; // other sites must not learn the host's name, which is the only key to it
  const location = URL.parse(answer.headers.location ?? '', origin + url);
  if (answer.headers.location !== undefined && location?.origin === origin) {
    headers['location'] = `http://${host}${location.pathname}${location.search}${location.hash}`;
  }
  return headers;
}
