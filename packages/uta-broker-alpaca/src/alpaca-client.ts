// The connection to Alpaca: its library, which sends what we say, once, and to no other address.
import { AsyncLocalStorage } from 'node:async_hooks';
import type { Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { innermostCause } from '@corvask/base/innermost-cause.ts';
import { wasNeverSent } from '@corvask/base/never-sent.ts';
import { redact, withoutSecrets } from '@corvask/base/redact.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import { noteChange, OrderRefused, UnsentError } from '@corvask/uta-protocol/order-sending.ts';
import { keyHealth } from '@corvask/uta-protocol/key-health.ts';
import { requestPace } from '@corvask/uta-protocol/request-pace.ts';
import { RunningReads } from '@corvask/uta-protocol/running-reads.ts';
import { wholeAnswer } from '@corvask/uta-protocol/whole-answer.ts';
import { Alpaca, ApiError, FetchError } from '@alpacahq/alpaca-trade-api/rest';
import type { AlpacaSettings } from './alpaca-settings.ts';

type Fetch = typeof globalThis.fetch;

const tradingHosts = { paper: 'paper-api.alpaca.markets', live: 'api.alpaca.markets' };
const dataHost = 'data.alpaca.markets';

const answerLimitMs = 15_000;
/** Each host takes 200 requests in a minute, and half of them at once. */
const pace = { msPerRequest: 300, credit: 30_000, shareForOrders: 0.4 };

export class AlpacaClient {
  readonly keyHealth: ReturnType<typeof keyHealth>;
  readonly #api: Alpaca;
  readonly #secrets: string[];
  /** Set within `urgently`. */
  readonly #urgentContext = new AsyncLocalStorage<true>();

  constructor({ paper, apiKey, apiSecret }: AlpacaSettings, { fetch, clock }: { fetch: Fetch; clock: Clock }) {
    this.#secrets = [apiKey, apiSecret];
    this.keyHealth = keyHealth(clock);
    const hosts = [paper ? tradingHosts.paper : tradingHosts.live, dataHost];
    this.#api = new Alpaca({
      keyId: apiKey,
      secret: apiSecret,
      paper,
      fetchApi: pacedFetch(fetch, { hosts, clock, isUrgent: () => this.isUrgent }),
      // The account asks again by itself, and the library's own queue stands still when the clock is set back.
      retry: false,
      rateLimit: false,
      timeoutMs: 0,
    });
  }

  async read<T>(ask: (api: Alpaca) => Promise<T>): Promise<T> {
    try {
      const answer = await ask(this.#api);
      this.keyHealth.noteAnswer();
      return answer;
    } catch (error) {
      throw this.#brokerError(error);
    }
  }

  /** Nothing where Alpaca knows no such thing. */
  find<T>(ask: (api: Alpaca) => Promise<T>): Promise<T | undefined> {
    return this.read((api) =>
      ask(api).catch((error: unknown) => {
        if (error instanceof ApiError && error.status === 404 && hasOwnCode(error)) return undefined;
        throw error;
      }),
    );
  }

  /** Sends a change. Unless no connection came about, an error is for `isRefused` and `isTurnedAway` to judge. */
  sendChange<T>(send: (api: Alpaca) => Promise<T>): Promise<T> {
    noteChange();
    return send(this.#api).catch((error: unknown) => {
      throw error instanceof ApiError || !wasNeverSent(error) ? error : new UnsentError('Alpaca cannot be reached at the moment');
    });
  }

  /** Whether this is asked within `urgently`. */
  get isUrgent(): boolean {
    return this.#urgentContext.getStore() !== undefined;
  }

  /** Lets everything that `act` asks and sends go before the questions that wait for their turn. */
  urgently<T>(act: () => Promise<T>): Promise<T> {
    return this.#urgentContext.run(true, act);
  }

  /** Why something failed, in Alpaca's words and without a key. */
  readonly reasonOf = (error: unknown): string => {
    if (error instanceof ApiError && error.status === 429) return 'Alpaca has had too many requests: try again in a minute';
    if (error instanceof ApiError && /^\s*(<|$)/.test(error.message)) return `Alpaca answered ${error.status}`;
    const cause = error instanceof FetchError ? innermostCause(error.cause) : error;
    return redact(withoutSecrets(errorMessage(cause), this.#secrets)).slice(0, 300);
  };

  #brokerError(error: unknown): BrokerError {
    if (error instanceof BrokerError) return error;
    const reason = this.reasonOf(error);
    if (!(error instanceof ApiError)) return new BrokerError('NETWORK', `Alpaca did not answer: ${reason}`);
    if (error.status === 401 || error.status === 403) {
      return new BrokerError(this.keyHealth.codeOfRefusal(hasOwnCode(error)), `Alpaca refuses the key: ${reason}`);
    }
    return new BrokerError(error.status === 429 || !hasOwnCode(error) ? 'NETWORK' : 'UNKNOWN', reason, {
      retryAfterMs: retryAfterMs(error),
    });
  }
}

/** Alpaca counts the requests of each minute. */
export const retryAfterMs = (error: unknown): number | undefined =>
  error instanceof ApiError && error.status === 429 ? (error.retryAfterMs ?? 60_000) : undefined;

/** Alpaca's codes have eight digits, such as 40310000. A proxy that answers in its place has none, or repeats the status. */
const hasOwnCode = ({ code }: ApiError): boolean => /^\d{8}$/.test(String(code));

/** An order whose client id is taken is there already: a proxy may have sent it twice. */
const isClientIdTaken = ({ message }: ApiError): boolean => message.includes('client_order_id');

/** Whether Alpaca itself has said no, so that a change was certainly not made. */
export const isRefused = (error: unknown): boolean =>
  error instanceof OrderRefused || (error instanceof ApiError && error.status !== 429 && hasOwnCode(error) && !isClientIdTaken(error));

export const isTurnedAway = (error: unknown): boolean => error instanceof ApiError && !isRefused(error) && !isClientIdTaken(error);

interface FetchLimits {
  hosts: string[];
  clock: Clock;
  isUrgent: () => boolean;
}

/** Node's own fetch, which knows the proxy of the environment. */
function pacedFetch(fetch: Fetch, { hosts, clock, isUrgent }: FetchLimits): Fetch {
  const paces = new Map(hosts.map((host) => [host, requestPace({ ...pace, clock })]));
  const runningReads = new RunningReads();

  const send = async (url: string, init: RequestInit | undefined, noteAsked = () => {}): Promise<Response> => {
    const { protocol, host } = new URL(url);
    const wait = paces.get(host);
    if (wait === undefined || protocol !== 'https:') throw new BrokerError('CONFIG', `This account must not ask ${host}`);
    await wait(1, false, init?.method !== 'GET' ? 'change' : isUrgent() ? 'question for an order' : 'question');
    noteAsked();
    const limit = new AbortController();
    const stop = clock.after(answerLimitMs, () => limit.abort(new Error(`no answer within ${answerLimitMs / 1000} s`)));
    try {
      const response = await fetch(url, { ...init, redirect: 'error', signal: limit.signal });
      if (response.status === 429) wait.noteTooMany();
      return response.status === 204 ? response : await wholeAnswer(response);
    } finally {
      stop();
    }
  };

  return async (input, init) => {
    const url = input instanceof Request ? input.url : String(input);
    if (init?.method !== 'GET') {
      runningReads.forget();
      return send(url, init).finally(() => runningReads.forget());
    }
    const answer = await runningReads.share(`${isUrgent()} ${url}`, (noteAsked) => send(url, init, noteAsked)); // an urgent question waits for no other one
    return answer.clone();
  };
}
