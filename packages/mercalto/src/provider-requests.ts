// How providers are asked: a few requests at a time, each within its call's time, and failures told in one way.
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { innermostCause } from '@corvask/base/innermost-cause.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import { redact } from '@corvask/base/redact.ts';
import { bodyUpTo } from '@corvask/base/response-body.ts';
import { MarketDataError } from './market-data-error.ts';

/** For providers that turn away programs without a name of their own. */
export const ownNameHeader = { 'User-Agent': 'Mozilla/5.0 (compatible; Brivora/1.0)' };

const maxParallelRequests = 4;
/** The longest lists that providers have are a tenth of this. */
const maxMegabytes = 20;

/** Lets a few tasks run at once; the others wait for their turn, and stop waiting when their signal says so. */
export class ParallelRequestLimiter {
  #running = 0;
  readonly #waiting = new Set<() => void>();

  /** `onWait` is told when the task has to wait, and gives what to do when its turn comes. */
  async run<T>(signal: AbortSignal, task: () => Promise<T>, onWait: () => () => void): Promise<T> {
    signal.throwIfAborted();
    if (this.#running < maxParallelRequests) this.#running += 1;
    else {
      const onTurn = onWait();
      await this.#turn(signal);
      onTurn();
    }
    try {
      return await task();
    } finally {
      const [next] = this.#waiting;
      if (next === undefined) this.#running -= 1;
      else next(); // takes over the place
    }
  }

  #turn(signal: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const stop = () => {
        this.#waiting.delete(begin);
        reject(signal.reason as Error);
      };
      const begin = () => {
        this.#waiting.delete(begin);
        signal.removeEventListener('abort', stop);
        resolve();
      };
      this.#waiting.add(begin);
      signal.addEventListener('abort', stop, { once: true });
    });
  }
}

interface RequestOptions {
  provider: string;
  fetch: typeof fetch;
  limiter: ParallelRequestLimiter;
  signal: AbortSignal;
  /** Told when the call can do nothing but wait for its turn. Gives what to do when that comes. */
  onWait: () => () => void;
}

/** A `fetch` for one call of a provider. The whole answer has arrived when it settles. */
export function providerFetch({ provider, fetch, limiter: turns, signal, onWait }: RequestOptions): typeof globalThis.fetch {
  let running = 0;

  async function send(...[input, init]: Parameters<typeof fetch>): Promise<Response> {
    let response: Response;
    let body: Buffer<ArrayBuffer> | undefined;
    running += 1;
    try {
      response = await fetch(input, { ...init, signal });
      body = await bodyUpTo(maxMegabytes * 1_000_000, response);
    } catch (error) {
      signal.throwIfAborted();
      const cause = innermostCause(error);
      const reason = errorCode(cause) ?? redact(errorMessage(cause)); // it may name the address, with the login of a hub
      throw new MarketDataError('unreachable', `cannot reach ${provider} (${reason})`, { cause: error });
    } finally {
      running -= 1;
    }
    if (body === undefined) throw new MarketDataError('refused', `${provider} answered more than ${maxMegabytes} MB`);
    const { status, statusText, headers } = response;
    if (status === 429) throw new MarketDataError('rate_limited', `${provider} takes no more requests for now`, { status });
    return new Response(body.byteLength === 0 ? null : body, { status, statusText, headers });
  }

  return (input, init) =>
    turns.run(
      signal,
      () => send(input, init),
      () => (running === 0 ? onWait() : () => {}),
    );
}

/** The answer if it is a success; fails with the provider's own reason if not. */
export async function requireSuccess(provider: string, response: Response): Promise<Response> {
  const { ok, status, statusText } = response;
  if (ok) return response;
  const reason = reasonOf(await response.text()) ?? statusText;
  throw new MarketDataError('refused', `${provider} answered ${status}${reason && `: ${reason}`}`, { status });
}

/** What an answer of no known form means: some providers refuse with success, and say why. */
export function unknownFormError(provider: string, answer: unknown, problem: string): MarketDataError {
  const reason = sentenceIn(answer, 2);
  if (reason !== undefined) return new MarketDataError('refused', `${provider} answered: ${reason}`);
  if (typeof answer === 'string' && /^\s*</.test(answer)) {
    return new MarketDataError('refused', `${provider} answered with a web page in place of data: it may be closed for a while`);
  }
  const [first = ''] = problem.split('; ');
  return new MarketDataError('refused', `${provider} answered in an unknown form (${first.slice(0, 300)})`);
}

/** The sentence that a refusal gives, wherever the provider puts it; none in a page for people. */
const reasonOf = (text: string): string | undefined => sentenceIn(jsonValue(text), 3);

const reasonFields = ['error_message', 'description', 'message', 'Error Message', 'detail', 'error'];

function sentenceIn(value: unknown, depth: number): string | undefined {
  if (!isRecord(value) || depth === 0) return undefined;
  const named = reasonFields.map((field) => value[field]).find((text) => typeof text === 'string' && text !== '');
  if (named !== undefined) return (named as string).slice(0, 300);
  for (const inner of Object.values(value)) {
    const found = sentenceIn(inner, depth - 1);
    if (found !== undefined) return found;
  }
  return undefined;
}
