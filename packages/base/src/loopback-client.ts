// Calls between the processes of this machine. The environment may name a proxy for the outside world, and both `fetch`
// and Node's shared agent can be told to follow it; orders and broker keys must never go there, so this agent is our own.
import type { IncomingMessage } from 'node:http';
import { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { jsonValue } from './json-value.ts';
import { errorCode } from './error-code.ts';
import { Agent, request } from './node-http.ts';
import { projectHeaders } from './project-header.ts';
import { assertOwnService } from './own-service.ts';
import { bodyUpTo } from './response-body.ts';

// On a kept connection, a call that meets the server's closing fails, and the caller can't know if it arrived. So only what may be
// sent twice has one; it spares the server finding out whose connection it is.
const [single, kept] = [new Agent({ keepAlive: false }), new Agent({ keepAlive: true })];

/** Marks answers of the supervisor, which keeps the port of a service that is down: the request has not reached the service. */
export const SERVICE_DOWN_HEADER = 'x-brivora-nobody-here';
/** A service asks here for its port, and the supervisor, which keeps it meanwhile, gives it up. */
export const RELEASE_PORT_PATH = '/__release-port';

/** Whose program asks takes seconds to find out on a busy machine. Another program at the port may never answer. */
const RELEASE_MS = 15_000;

/**
 * Asks the supervisor to give the port up, so that the caller can listen on it at once. Does nothing when the supervisor does not hold it.
 */
export async function releaseHeldPort(port: number, project: string): Promise<void> {
  const url = `http://127.0.0.1:${port}${RELEASE_PORT_PATH}`;
  const signal = AbortSignal.timeout(RELEASE_MS);
  for (let isRefused = true; isRefused && !signal.aborted;) {
    isRefused = await callLoopback(url, { method: 'POST', headers: projectHeaders(project), signal }).then(
      () => false,
      (error: unknown) => heldPortState(error) !== undefined, // it could not find out just now who asks
    );
    if (isRefused) await delay(100);
  }
}

/** What the header says: the service is off, about to come, or has ended without having been asked to. */
export type HeldPortState = 'off' | 'starting' | 'died';

/** Whether a call has failed since its service is down and is not being started. */
export const isServiceDown = (error: unknown): boolean => ['off', 'died'].includes(heldPortState(error) ?? '');

export const hasServiceDied = (error: unknown): boolean => heldPortState(error) === 'died';

function heldPortState(error: unknown): HeldPortState | undefined {
  if (!(error instanceof Error)) return undefined;
  return 'heldPort' in error ? (error.heldPort as HeldPortState) : heldPortState(error.cause);
}

export interface LoopbackRequest {
  method?: string;
  headers?: Record<string, string>;
  body?: string | Readable;
  signal?: AbortSignal;
  /** Whether the call may arrive twice. One that only reads may. */
  repeatable?: boolean;
  /** A local socket or named pipe to go through, instead of the port that the address names. */
  socketPath?: string | undefined;
}

/**
 * Sends a request and gives the answer once its head is there, whatever its status. Redirects are not followed. Only the error
 * code "ECONNREFUSED" says that nothing has arrived.
 */
export function requestLoopback(url: string | URL, options: LoopbackRequest = {}): Promise<IncomingMessage> {
  const { method = 'GET', headers = {}, body, signal, socketPath, repeatable = method === 'GET' } = options;
  return new Promise((resolve, reject) => {
    const agent = repeatable ? kept : single;
    const outgoing = request(url, { agent, method, headers, ...(signal && { signal }), ...(socketPath && { socketPath }) });
    const onError = (error: unknown) => {
      const hasMetClosing = repeatable && outgoing.reusedSocket && ['ECONNRESET', 'EPIPE'].includes(errorCode(error) ?? '');
      if (hasMetClosing && !signal?.aborted) resolve(requestLoopback(url, options));
      else reject(error);
    };
    outgoing.on('error', onError);
    outgoing.on('response', (answer) => {
      outgoing.off('error', onError).on('error', () => undefined); // the reader of the answer gets the error
      if (answer.headers[SERVICE_DOWN_HEADER] === undefined) {
        resolve(answer);
        return;
      }
      answer.destroy();
      const heldPort = answer.headers[SERVICE_DOWN_HEADER];
      reject(Object.assign(new Error(`connect ECONNREFUSED ${new URL(url).host}`), { code: 'ECONNREFUSED', heldPort }));
    });
    const send = () => {
      if (body instanceof Readable) pipeline(body, outgoing).catch(reject);
      else outgoing.end(body);
    };
    assertOwnService(outgoing, { headers, socketPath }).then(send, (error: Error) => outgoing.destroy(error));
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
  options: Pick<LoopbackRequest, 'method' | 'headers' | 'signal' | 'repeatable' | 'socketPath'> & {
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
