// Calls between the processes of this machine. The environment may name a proxy for the outside world, and both `fetch`
// and Node's shared agent can be told to follow it; orders and broker keys must never go there, so this agent is our own.
import type { IncomingMessage } from 'node:http';
import { text } from 'node:stream/consumers';
import { jsonValue } from './json-value.ts';
import { Agent, request } from './node-http.ts';
import { bodyUpTo } from './response-body.ts';
import { requestTo, type ServerAddress } from './server-address.ts';

// Each call has a connection of its own: on a kept one, a call that meets the server's closing fails, and the caller can't know if it arrived.
const agent = new Agent({ keepAlive: false });

export interface LoopbackRequest {
  method?: string;
  headers?: Record<string, string>;
  /** Sent whole: a peer that answers before it has read everything would break a stream. */
  body?: string | undefined;
  signal?: AbortSignal;
  /** A local socket or named pipe to go through, instead of the port that the address names. */
  socketPath?: string | undefined;
}

/**
 * Sends a request and gives the answer once its head is there, whatever its status. Redirects are not followed. `wasNeverSent` tells of
 * an error whether the request may have arrived.
 */
export function requestLoopback(url: string | URL, options: LoopbackRequest = {}): Promise<IncomingMessage> {
  const { method = 'GET', headers = {}, body, signal, socketPath } = options;
  return new Promise((resolve, reject) => {
    const way = { agent, method, headers, ...(signal && { signal }), ...(socketPath && { socketPath }) };
    request(url, way)
      .on('error', reject) // the reader of the answer gets what happens after its head
      .on('response', resolve)
      .end(body);
  });
}

export interface LoopbackAnswer {
  status: number;
  /** The decoded JSON, or the text as it came when it is no JSON; undefined when the answer is empty. */
  body: unknown;
}

/** More than any status of a system has. */
const SHORT_BYTES = 1 << 16;

/**
 * Sends a value as JSON, when there is one, and reads the answer as JSON. `isShort` is for an address where another
 * program may answer: a long answer fails.
 */
export async function callLoopback(
  url: string | URL,
  options: Pick<LoopbackRequest, 'method' | 'headers' | 'signal' | 'socketPath'> & {
    json?: unknown;
    isShort?: boolean;
  } = {},
): Promise<LoopbackAnswer> {
  const { json, headers, isShort = false, ...rest } = options;
  const response = await requestLoopback(url, {
    ...rest,
    headers: { accept: 'application/json', ...(json !== undefined && { 'content-type': 'application/json' }), ...headers },
    ...(json !== undefined && { body: JSON.stringify(json) }),
  });
  const answer = isShort ? (await bodyUpTo(SHORT_BYTES, { body: response }))?.toString() : await text(response);
  if (answer === undefined) throw new Error(`What answers at ${new URL(url).host} is no system of ours`);
  const value = jsonValue(answer);
  return { status: response.statusCode ?? 0, body: value === undefined && answer !== '' ? answer : value };
}

/**
 * The same for a server of the owner's home, over a socket that no other user can open where there is one: a port says nothing about who answers there.
 */
export function callServer(
  address: ServerAddress,
  path: string,
  { headers, ...options }: Omit<Parameters<typeof callLoopback>[1] & object, 'socketPath' | 'isShort'> = {},
): Promise<LoopbackAnswer> {
  const { url, ...way } = requestTo(address, path);
  return callLoopback(url, { ...options, ...way, headers: { ...way.headers, ...headers } });
}
