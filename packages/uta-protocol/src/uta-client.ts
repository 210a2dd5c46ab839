import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { callServer, type LoopbackAnswer } from '@corvask/base/loopback-client.ts';
import { wasNeverSent } from '@corvask/base/never-sent.ts';
import type { ServerAddress } from '@corvask/base/server-address.ts';
import { UTAHttpError } from './uta-http-error.ts';
import { validUntilHeader, isVenueMutation } from './venue-writes.ts';

export type UTAQuery = Record<string, string | number | boolean | undefined>;

/** Both give the decoded answer of a success status; an error status throws `UTAHttpError`. Nothing is ever sent twice. */
export interface UTAClient {
  get(path: string, query?: UTAQuery): Promise<unknown>;
  post(path: string, body?: unknown): Promise<unknown>;
}

const readLimitMs = 60_000;
// A push answers after its last broker call, and giving up on it would leave the caller not knowing what was sent.
const writeLimitMs = 15 * 60_000;

export function createUTAClient(address: ServerAddress): UTAClient {
  return {
    async get(path, query = {}) {
      const search = new URLSearchParams();
      for (const [name, value] of Object.entries(query)) if (value !== undefined) search.set(name, String(value));
      const target = search.size > 0 ? `${path}?${search.toString()}` : path;
      return successBody(await callService(address, target, { signal: AbortSignal.timeout(readLimitMs) }));
    },
    async post(path, body = {}) {
      const headers = isVenueMutation('POST', path) ? validUntilHeader(Date.now()) : {};
      const signal = AbortSignal.timeout(writeLimitMs);
      return successBody(await callService(address, path, { method: 'POST', json: body, headers, signal }));
    },
  };
}

const callService: typeof callServer = (...call) =>
  callServer(...call).catch((cause: unknown) => {
    const failure = wasNeverSent(cause) ? 'is not running' : `stopped answering: ${errorMessage(cause)}`;
    throw Object.assign(new Error(`The trading service ${failure}`, { cause }), { code: errorCode(cause) });
  });

function successBody({ status, body }: LoopbackAnswer): unknown {
  if (status < 200 || status > 299) throw new UTAHttpError(status, body);
  if (typeof body === 'string') throw new Error('The trading service gave an answer that is not JSON');
  return body;
}
