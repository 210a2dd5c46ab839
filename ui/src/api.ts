// The one way to the web API. The types of its answers come from the code that gives them.
import { validUntilHeader } from '@corvask/uta-protocol/venue-writes.ts';
import { PAGE_HEADER } from '@corvask/base/page-header.ts';
import { onlineManager, QueryClient } from '@tanstack/preact-query';
import { pageKey } from './page-key.ts';
import { plain } from '@corvask/base/plain-words.ts';
import { readableName } from './readable-name.ts';

/** The trading service was not reached. */
export const TRADING_UNREACHABLE = 'UTA unavailable';

/** Some refusals have only a code: makes a sentence of it. */
function refusalInWords(message: string): string {
  if (message === 'not_found') return 'It is no longer there.';
  if (message === TRADING_UNREACHABLE) return 'Trading did not answer, and nothing was sent.';
  return /^[a-z]+(_[a-z]+)+$/.test(message) ? `${readableName(message)}.` : message;
}

/** A refusal as the server told it. */
export class ApiError extends Error {
  readonly status: number;
  /** The whole answer. */
  readonly answer: Record<string, unknown>;
  constructor(status: number, answer: Record<string, unknown>) {
    const { message, error, details } = answer;
    const [issue] = Array.isArray(details) ? (details as { path?: unknown[]; message?: string }[]) : [];
    const field = issue?.path?.findLast((part) => typeof part === 'string');
    const refusal = [issue?.message && (field ? `${readableName(field)}: ${issue.message}` : issue.message), message, error].find(
      (text) => typeof text === 'string' && text !== '',
    );
    super(
      typeof refusal === 'string' ? plain(refusalInWords(refusal)) : 'That did not work. Look whether it was done before you try it again.',
    );
    this.status = status;
    this.answer = answer;
  }
}

/** Trading does not answer yet. The message also says what to do if that lasts. */
export class StartingError extends Error {
  readonly title = 'Trading is starting.';
  override message = `${this.title} If it stays so, save the trading settings: that starts it anew.`;
}

/** Whether a query has its answer or has failed. A service that is starting will answer soon. */
export const isSettled = ({ data, error }: { data: unknown; error: Error | null }): boolean =>
  data !== undefined || (error !== null && !(error instanceof StartingError));

export const tradingHasStopped = () =>
  new Error('Trading has stopped. It is started again by itself, after 5 minutes at most. Save the trading settings to start it at once.');

const tradingIsSilent = () => new Error('Trading does not answer. If it stays so, save the trading settings: that starts it anew.');

/** How far the server's clock is ahead of this device's. */
let clockAhead = 0;
/** What the server has dated is compared with this: a device may be an hour off. */
export const serverTime = (): number => Date.now() + clockAhead;

export const noAnswerText = 'No answer came, so it may have been done or not. Look before you try it again.';

/** For a request that got no answer. */
export const throwUnanswered = (method = 'GET'): never => {
  throw new Error(method === 'GET' ? 'Brivora does not answer.' : noAnswerText);
};

/**
 * All that is read comes sooner, also the server's word that trading has not answered it for 30 s. A process that is held up keeps its
 * connections, and would never fail.
 */
const READ_LIMIT_MS = 35_000;

async function request<T>(method: string, path: string, body?: unknown, saidAt = Date.now(), isRead = method === 'GET'): Promise<T> {
  const fail = () => {
    onlineManager.setOnline(false);
    return throwUnanswered(isRead ? 'GET' : method);
  };
  const response = await fetch(`/api${path}`, {
    method,
    headers: {
      [PAGE_HEADER]: pageKey,
      ...(body != null && { 'content-type': 'application/json' }),
      ...(method !== 'GET' && validUntilHeader(saidAt + clockAhead)),
    },
    ...(body != null && { body: JSON.stringify(body) }),
    ...(isRead && { signal: AbortSignal.timeout(READ_LIMIT_MS) }),
  }).catch(fail);
  clockAhead = (Date.parse(response.headers.get('date') ?? '') || Date.now()) - Date.now();
  if (response.status === 204) return undefined as T;
  if (!response.headers.get('content-type')?.includes('json')) {
    // The answer comes from the desktop window or a proxy, which could not reach the system.
    if (response.status >= 500) fail();
    // A path that the server does not know leads to a page.
    throw new ApiError(404, { error: 'This page and Brivora do not fit together. Stop Brivora, start it again, and load this page anew.' });
  }
  const answer = (await response.json().catch(fail)) as T;
  if ((answer as { isUnanswered?: true } | null)?.isUnanswered) {
    // A relay has answered. The page begins anew where another system has taken the place of the one that was asked.
    if (response.status === 409) location.reload();
    fail();
  }
  // Once it does its work again, all that the page shows is asked anew: some of it is not repeated otherwise, and would stay as it has failed.
  onlineManager.setOnline(response.status !== 503 || !Object.hasOwn(answer ?? {}, 'starting'));
  if (response.status === 401) void queryClient.invalidateQueries({ queryKey: ['login'] }, { cancelRefetch: false });
  const { error, reason } = (answer ?? {}) as { error?: string; reason?: string };
  if (isRead && error === TRADING_UNREACHABLE) {
    throw reason === 'stopped' ? tradingHasStopped() : reason === 'timeout' ? tradingIsSilent() : new StartingError();
  }
  if (!response.ok) throw new ApiError(response.status, answer as Record<string, unknown>);
  return answer;
}

export const get = <T>(path: string): Promise<T> => request<T>('GET', path);
/** Reads what can't be asked for by a path alone. */
export const ask = <T>(path: string, question: unknown): Promise<T> => request<T>('POST', path, question, undefined, true);
/** With `null` it sends no body. What moves money is refused a minute after `saidAt`. */
export const post = <T>(path: string, body: unknown = {}, saidAt?: number): Promise<T> => request<T>('POST', path, body, saidAt);
export const put = <T>(path: string, body: unknown = {}): Promise<T> => request<T>('PUT', path, body);
export const patch = <T>(path: string, body: unknown = {}): Promise<T> => request<T>('PATCH', path, body);
export const del = (path: string): Promise<void> => request('DELETE', path);

/** How often queries are repeated: SOON where something may wait for the owner, LATER elsewhere. */
export const [SOON, LATER] = [3000, 10_000];

/**
 * For a query's `refetchInterval`. A service that is starting is asked each second, a server that does not answer half as often as
 * usual, but four times a minute at least.
 */
export const every =
  (ms: number) =>
  ({ state: { error, fetchFailureCount } }: { state: { error: Error | null; fetchFailureCount: number } }): number =>
    error instanceof StartingError ? 1000 : fetchFailureCount > 0 ? Math.min(15_000, ms * 2) : ms;

export const queryClient = new QueryClient({
  defaultOptions: {
    queries: {
      retry: false,
      refetchInterval: every(LATER),
      staleTime: 1000, // the next part of the page that needs the same does not ask again
      networkMode: 'always',
      refetchOnReconnect: true,
    },
    // Else a click without a network would wait for one: an order could be sent minutes later, and on a plane nothing would work
    // with the system on this very computer.
    mutations: { networkMode: 'always' },
  },
});
