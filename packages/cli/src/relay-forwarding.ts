// Passes the page's requests on to the system that the owner has chosen. Every system keeps its own cookies in the one browser.
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { isMutation } from '@corvask/base/agents-program.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { connectionHeaders, forwardRequest, headersWithout } from '@corvask/base/forward-request.ts';
import { request } from '@corvask/base/node-http.ts';
import { assertOwnService } from '@corvask/base/own-service.ts';
import type { Endpoint } from './runtime-client.ts';

/** Where requests go, and how they look there. */
export interface Destination {
  endpoint: Endpoint;
  headers: (incoming: IncomingMessage) => OutgoingHttpHeaders;
  /** Undefined takes the cookie away. */
  setCookie: (cookie: string) => string | undefined;
  /** What its documents may do, besides what it says itself. */
  policy?: string;
}

/**
 * What the client gets when no answer has come. A change may have been carried out all the same, and the body says so: an order that is
 * repeated because of a lost answer is placed twice.
 */
const unanswered = (incoming: IncomingMessage, error: string) => ({
  error,
  isUnanswered: true,
  ...(isMutation(incoming) && { outcome: 'unknown' }),
});

export function sendJson(outgoing: ServerResponse, status: number, body: unknown): void {
  if (outgoing.headersSent || outgoing.destroyed) return;
  outgoing.writeHead(status, { 'content-type': 'application/json; charset=utf-8', 'cache-control': 'no-store' });
  outgoing.end(JSON.stringify(body));
}

function answerHeaders(answer: IncomingMessage, { setCookie, policy }: Destination): OutgoingHttpHeaders {
  const cookies = answer.headers['set-cookie']?.flatMap((cookie) => setCookie(cookie) ?? []) ?? [];
  // A system that could turn a request elsewhere could have the page ask the relay itself, with the page's rights.
  const turns = policy === undefined ? [] : ['location'];
  return {
    ...headersWithout(answer, [...connectionHeaders, 'set-cookie', ...turns]),
    ...(policy !== undefined && {
      'content-security-policy': [...(answer.headersDistinct['content-security-policy'] ?? []), policy].join(', '),
    }),
    ...(cookies.length > 0 && { 'set-cookie': cookies }),
  };
}

/** `changed` aborts when the owner has chosen another system meanwhile: its answers must not mix with those of the old one. */
export const forward = (incoming: IncomingMessage, outgoing: ServerResponse, to: Destination, changed: AbortSignal): Promise<void> =>
  forwardRequest(incoming, outgoing, {
    origin: to.endpoint.url,
    socketPath: to.endpoint.socketPath,
    headers: to.headers(incoming),
    signal: changed,
    answerHeaders: (answer) => answerHeaders(answer, to),
    refuse: (error) => {
      if (changed.aborted) sendJson(outgoing, 409, unanswered(incoming, 'Relay target changed during request.'));
      else sendJson(outgoing, 502, unanswered(incoming, errorMessage(error)));
    },
  });

/** Joins an upgraded connection. When it fails, the client's side is closed too, so that the page does not wait for ever. */
export function forwardUpgrade(incoming: IncomingMessage, client: Duplex, head: Buffer, to: Destination): void {
  const headers = { ...to.headers(incoming), connection: 'Upgrade' };
  const upstream = request(to.endpoint.url, { ...to.endpoint, agent: false, path: incoming.url, headers });
  client.once('close', () => upstream.destroy());
  upstream.on('error', () => client.destroy());
  upstream.on('response', (answer) => {
    client.write(headOf(answer, { ...answerHeaders(answer, to), connection: 'close' }));
    pipeline(answer, client).catch(() => client.destroy());
  });
  upstream.on('upgrade', (answer, server, first) => {
    server.on('error', () => client.destroy());
    server.on('close', () => client.destroy());
    client.on('close', () => server.destroy());
    client.write(headOf(answer, answer.headers));
    client.write(first);
    server.write(head);
    client.pipe(server).pipe(client);
  });
  assertOwnService(upstream, { ...to.endpoint, headers }).then(
    () => upstream.end(),
    (error: Error) => upstream.destroy(error),
  );
}

function headOf({ statusCode = 101, statusMessage = 'Switching Protocols' }: IncomingMessage, headers: OutgoingHttpHeaders): string {
  const lines = Object.entries(headers).flatMap(([name, value]) => [value].flat().map((one) => `${name}: ${one}`));
  return [`HTTP/1.1 ${statusCode} ${statusMessage}`, ...lines, '', ''].join('\r\n');
}
