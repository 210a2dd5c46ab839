import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { callLoopback, type LoopbackAnswer } from '@corvask/base/loopback-client.ts';
import { projectHeaders } from '@corvask/base/project-header.ts';
import { UTAHttpError } from './uta-http-error.ts';
import { validUntilHeader, isVenueWrite } from './venue-writes.ts';

export type UTAQuery = Record<string, string | number | boolean | undefined>;

/** Both give the decoded answer of a success status; an error status throws `UTAHttpError`. Nothing is ever sent twice. */
export interface UTAClient {
  get(path: string, query?: UTAQuery): Promise<unknown>;
  post(path: string, body?: unknown): Promise<unknown>;
}

const readLimitMs = 60_000;
// A push answers after its last broker call, and giving up on it would leave the caller not knowing what was sent.
const writeLimitMs = 15 * 60_000;

export function createUTAClient({ baseUrl, project }: { baseUrl: string; project: string }): UTAClient {
  const root = baseUrl.replace(/\/+$/, '');
  const headers = projectHeaders(project);
  return {
    async get(path, query = {}) {
      const url = new URL(root + path);
      for (const [name, value] of Object.entries(query)) {
        if (value !== undefined) url.searchParams.set(name, String(value));
      }
      return successBody(await callService(url, { headers, signal: AbortSignal.timeout(readLimitMs) }));
    },
    async post(path, body = {}) {
      const writeHeaders = isVenueWrite('POST', path) ? { ...headers, ...validUntilHeader(Date.now()) } : headers;
      return successBody(
        await callService(root + path, { method: 'POST', json: body, headers: writeHeaders, signal: AbortSignal.timeout(writeLimitMs) }),
      );
    },
  };
}

const callService: typeof callLoopback = (url, options) =>
  callLoopback(url, options).catch((cause: unknown) => {
    const code = errorCode(cause);
    const failure = code === 'ECONNREFUSED' ? 'is not running' : `stopped answering: ${errorMessage(cause)}`;
    throw Object.assign(new Error(`The trading service ${failure}`, { cause }), { code });
  });

function successBody({ status, body }: LoopbackAnswer): unknown {
  if (status < 200 || status > 299) throw new UTAHttpError(status, body);
  if (typeof body === 'string') throw new Error('The trading service gave an answer that is not JSON');
  return body;
}
