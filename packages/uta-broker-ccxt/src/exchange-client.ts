// The connection to one exchange: the library, set up so that it sends what we say and nothing else.
import { AsyncLocalStorage } from 'node:async_hooks';
import type { Clock } from '@corvask/base/clock.ts';
import { innermostCause } from '@corvask/base/innermost-cause.ts';
import { wasNeverSent } from '@corvask/base/never-sent.ts';
import { redact, withoutSecrets } from '@corvask/base/redact.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import type { OrderAbility, Position } from '@corvask/uta-protocol/broker.ts';
import { keyHealth } from '@corvask/uta-protocol/key-health.ts';
import { noteChange, OrderRefused, UnsentError } from '@corvask/uta-protocol/order-sending.ts';
import { RunningReads } from '@corvask/uta-protocol/running-reads.ts';
import { wholeAnswer } from '@corvask/uta-protocol/whole-answer.ts';
import type { Balances, MarketInterface } from 'ccxt';
import { errors, Exchange, exchangeClass } from '@corvask/uta-broker-ccxt/exchange-library.ts';
import { abilitiesOf } from './exchange-abilities.ts';
import {
  hasCode,
  isClockError,
  isIncompleteSecretError,
  isTooManyRequests,
  reasonOf,
  isKeyRefused,
  retryAfterMs,
} from './exchange-errors.ts';
import { familyNameOf, familyOf } from './exchange-families.ts';
import type { ExchangeFamily, Wallet } from './exchange-family.ts';
import type { ExchangeSettings } from './exchange-settings.ts';
import { refuseHalfAnswers } from './half-answers.ts';
import { orderTermsOfUntried } from './order-requests.ts';
import { requestPaces } from './request-paces.ts';
import { requestTurns } from './request-turns.ts';

type Fetch = typeof globalThis.fetch;

const dayMs = 24 * 60 * 60_000;
/** Some exchanges refuse what is a second ahead of them. */
const maxClockJumpMs = 1000;

export class ExchangeClient {
  readonly exchange: Exchange;
  /** At an exchange that was never tried, this and the next one are complete once the account has connected. */
  readonly family: ExchangeFamily;
  /** What is carried out here. */
  abilities: readonly OrderAbility[];
  /** Why something failed, in the exchange's words and without a key. */
  readonly reasonOf: (error: unknown) => string;
  readonly keyHealth: ReturnType<typeof keyHealth>;
  readonly #runningReads = new RunningReads();
  readonly #paces: ReturnType<typeof requestPaces>;
  #isPermitted: (market: MarketInterface) => boolean = () => true;
  /** By their symbols, until when they count as closed: the exchange may let the account in one day. */
  readonly #refusedUntil = new Map<string, number>();
  readonly #clock: Clock;
  /** As `#clockStart` was when the exchange's time was last compared with ours. */
  #measuredClockStart = NaN;
  /** Where the library itself has failed, without the owner's keys. What an exchange has answered says it all. */
  readonly #causeOf: (error: unknown) => { cause?: Error };
  /** Set while something is asked for an order. */
  readonly #orderContext = new AsyncLocalStorage<true>();
  /** Set while an order is sent, also for what the library does on the way. */
  readonly #changeContext = new AsyncLocalStorage<{ requestCount: number }>();

  /** What was held when it was asked for last, which pages do all the time: an order that is only looked at costs no question for that. */
  perpetuals: readonly Position[] = [];

  constructor(
    { exchange: id, sandbox, demoTrading, keyless, ...keys }: ExchangeSettings,
    { fetch, clock }: { fetch: Fetch; clock: Clock },
  ) {
    this.family = { ...familyOf(id) };
    this.#clock = clock;
    this.keyHealth = keyHealth(clock);
    const secrets = Object.values(keys)
      .flatMap((key) => key?.replace(/^0x/, '') ?? [])
      .filter((key) => key.length >= 8);
    const libraryPrefix = new RegExp(`^${id} (?=\\S)`);
    this.reasonOf = (error) =>
      this.#isAddressRefused(error)
        ? `${this.exchange.name} does not take this key from the address that this computer has now.`
        : withoutSecrets(reasonOf(error), secrets).replace(libraryPrefix, '');
    this.#causeOf = (error) => {
      if (!(error instanceof Error) || error instanceof errors.BaseError) return {};
      const cause = new Error(this.reasonOf(error));
      cause.stack = withoutSecrets(redact(error.stack ?? ''), secrets);
      return { cause };
    };
    const Library = exchangeClass(id);
    if (Library === undefined) throw new BrokerError('CONFIG', `${id} is no exchange that this engine knows`);
    const exchange = new Library({
      ...(keyless ? {} : keys),
      number: String, // every digit, in what comes and in what goes
      enableLastHttpResponse: false,
      options: { warnOnFetchOpenOrdersWithoutSymbol: false, ...this.family.options },
    });
    this.exchange = exchange;
    // Coinbase calls its secret a private key.
    const { secret, privateKey } = exchange.requiredCredentials;
    if (secret && !privateKey && !keyless) exchange.secret ||= keys.privateKey ?? '';
    this.family.correctLibrary?.(exchange);
    this.abilities = abilitiesOf(exchange);
    if (this.family.errorsByCode) Object.assign((exchange.exceptions as { exact: object }).exact, this.family.errorsByCode);
    ignoreAmbiguousMarkets(exchange);
    refuseHalfAnswers(exchange);
    if (this.family.readsNoCurrencies) exchange.has['fetchCurrencies'] = false;
    this.#paces = requestPaces(this.family, exchange.rateLimit ?? 1000, clock);
    this.#paceRequests(clock);
    const liveHosts = hostsOf(exchange);
    if (sandbox || demoTrading) enterDemo(exchange, demoTrading);
    const demoHosts = hostsOf(exchange);
    const forbiddenHosts = liveHosts.filter((host) => !demoHosts.includes(host));
    exchange.fetchImplementation = venueFetch(this.#countingFetch(fetch), { forbiddenHosts, isRefusal: this.family.isRefusal });
  }

  /** Measures the clock first: the first signed call needs it. A market list that once failed to load is asked for again. */
  async connect(): Promise<void> {
    await this.#ask(async () => {
      await this.measureClock();
      if (this.exchange.markets === undefined) await this.exchange.loadMarkets(true);
      if (familyNameOf(this.exchange.id) !== undefined) return;
      const { abilities, ...lists } = await orderTermsOfUntried(this.exchange);
      this.abilities = abilities;
      Object.assign(this.family, lists);
    });
  }

  wallets(): Promise<Wallet[]> {
    return this.read('wallets', (exchange) => this.family.wallets(exchange));
  }

  /** The wallet that coins or perpetuals are traded from; none when there is only one. */
  async walletIdFor(isSpot: boolean): Promise<string | undefined> {
    return (await this.wallets()).find(({ id }) => id === (isSpot ? 'spot' : 'derivatives'))?.id;
  }

  /** Whether the account may trade in a market, as far as the exchange has told. */
  mayTrade(market: MarketInterface): boolean {
    return this.#isPermitted(market) && this.#clock.elapsed() >= (this.#refusedUntil.get(market.symbol) ?? -Infinity);
  }

  isOpen(market: MarketInterface): boolean {
    return market.active !== false && this.mayTrade(market);
  }

  noteBalances(balances: Balances[]): void {
    const markets = Object.values(this.exchange.markets ?? {}) as MarketInterface[];
    for (const balance of balances) {
      const isPermitted = this.family.tradeableMarkets?.(balance);
      // Where no market fits, the answer means something else.
      if (isPermitted && markets.some(isPermitted)) this.#isPermitted = isPermitted;
    }
  }

  /** The exchange has refused an order since the account may not trade in this market. */
  noteRefusedMarket(symbol: string): void {
    this.#refusedUntil.set(symbol, this.#clock.elapsed() + dayMs);
  }

  async reloadMarkets(): Promise<void> {
    await this.#ask(() => this.exchange.loadMarkets(true));
  }

  /** With all that an order needs to know of it. */
  async readMarket(symbol: string): Promise<MarketInterface | undefined> {
    const market = this.exchange.markets?.[symbol] as MarketInterface | undefined;
    const { marketTerms } = this.family;
    if (marketTerms === undefined || market === undefined || market.precision.amount !== undefined) return market;
    return Object.assign(market, await this.read(`market ${symbol}`, (exchange) => marketTerms(exchange, market)));
  }

  async measureClock(): Promise<void> {
    const clockStart = this.#clockStart;
    if (this.exchange.has['fetchTime'] === true) await this.exchange.loadTimeDifference();
    this.#measuredClockStart = clockStart;
  }

  /** The time of day from which the running time counts. It is another one once the computer has slept, or its clock was set. */
  get #clockStart(): number {
    return this.#clock.now() - this.#clock.elapsed();
  }

  /** Asks something. Equal questions, by their name, share one answer. */
  read<T>(name: string, ask: (exchange: Exchange) => Promise<T>): Promise<T> {
    // What an order needs to know waits for no other question.
    return this.#runningReads.share(`${this.#orderContext.getStore()} ${name}`, () => this.#ask(() => ask(this.exchange)));
  }

  /** The same for what only the owner's key may read: the answer shows that the key is good. */
  async readWithKey<T>(name: string, ask: (exchange: Exchange) => Promise<T>): Promise<T> {
    const answer = await this.read(name, ask);
    this.keyHealth.noteAnswer();
    return answer;
  }

  /** For an order that is about to go out: what `act` asks waits for no question from before. */
  startOrder<T>(act: () => Promise<T>): Promise<T> {
    this.#runningReads.forget();
    return this.hurry(act);
  }

  /** What `act` asks goes before all that pages and agents want to know: the stop of a position may just have been cancelled for its sale. */
  hurry<T>(act: () => Promise<T>): Promise<T> {
    this.#paces.hurry();
    return this.#orderContext.run(true, act);
  }

  /** Goes before all else as well while an order is under way. */
  whileInHurry<T>(act: () => Promise<T>): Promise<T> {
    return this.#paces.isInHurry() ? this.#orderContext.run(true, act) : act();
  }

  /** The order has gone out: what others ask has to leave nothing for it any more. */
  endHurry(): void {
    this.#paces.endHurry();
  }

  /** Settles once a sale can follow a cancellation at once, as far as the exchange takes questions. */
  async saveForSale(): Promise<void> {
    await this.#paces.saveForSale();
  }

  /** Sends a change. Answers from before it say nothing about the time after it. */
  async sendChange<T>(send: (exchange: Exchange) => Promise<T>): Promise<T> {
    const sending = { requestCount: 0 };
    if (Math.abs(this.#clockStart - this.#measuredClockStart) > maxClockJumpMs) await this.measureClock().catch(() => undefined);
    try {
      return await this.#changeContext.run(sending, () => send(this.exchange));
    } catch (error) {
      // The library could not form the request, or there was no way to the exchange.
      if (sending.requestCount === 0) {
        if (error instanceof errors.NetworkError) throw new UnsentError(`${this.exchange.name} cannot be reached at the moment`);
        throw new OrderRefused(this.reasonOf(error), this.#causeOf(error));
      }
      if (isClockError(error)) await this.measureClock().catch(() => undefined); // for the next one: this one is not repeated
      throw error;
    } finally {
      this.#runningReads.forget();
    }
  }

  /** In place of the library's own queue, which lets an order wait behind every question. */
  #paceRequests(clock: Clock): void {
    const { exchange, family } = this;
    const inTurn = requestTurns(clock);
    const send = exchange.fetch2.bind(exchange);
    exchange.enableRateLimit = false;
    exchange.fetch2 = async (path, api = ['public'], method, params, config) => {
      const sending = this.#changeContext.getStore();
      const cost = Number(exchange.calculateRateLimiterCost(api, method, path, params, config));
      const question = this.#orderContext.getStore() ? 'question for an order' : 'question';
      const isSigned = api.some((name) => /private/i.test(name));
      const takeTurn = this.#paces.of(`${method} ${path}`, isSigned);
      await takeTurn(cost, false, sending ? 'change' : question);
      const sendRequest = async () => {
        if (sending) {
          noteChange();
          sending.requestCount += 1;
        }
        try {
          return await send(path, api, method, params, config);
        } catch (error) {
          if (!sending && isTooManyRequests(error)) takeTurn.noteTooMany();
          throw error;
        }
      };
      return family.numbersRequests && isSigned ? inTurn(sendRequest, sending !== undefined) : sendRequest();
    };
  }

  /** A request that found no way to the exchange was none. */
  readonly #countingFetch =
    (fetch: Fetch): Fetch =>
    async (url, init) => {
      try {
        return await fetch(url, init);
      } catch (error) {
        const sending = this.#changeContext.getStore();
        if (sending !== undefined && wasNeverSent(error)) sending.requestCount -= 1;
        throw error;
      }
    };

  /**
   * Asks, and once more after a clock error: a computer that has slept has another time than the exchange. Also where the exchange has had too
   * many requests, such as from another program of the owner: the second one waits until it takes some again.
   */
  async #ask<T>(ask: () => Promise<T>): Promise<T> {
    try {
      return await ask().catch(async (error: unknown) => {
        if (isClockError(error)) await this.measureClock();
        else if (!isTooManyRequests(error)) throw error;
        return ask();
      });
    } catch (error) {
      throw this.#brokerError(error);
    }
  }

  /** How long the exchange takes no requests, where this one was too many. */
  readonly retryAfterMs = (error: unknown): number | undefined => retryAfterMs(error, this.exchange.last_response_headers);

  #isAddressRefused(error: unknown): boolean {
    const { refusedAddressCode } = this.family;
    return refusedAddressCode !== undefined && error instanceof errors.ExchangeError && hasCode(error, refusedAddressCode);
  }

  #brokerError(error: unknown): BrokerError {
    if (error instanceof BrokerError) return error;
    const reason = this.reasonOf(error);
    if (this.#isAddressRefused(error)) return new BrokerError('NETWORK', reason);
    if (isIncompleteSecretError(error)) return new BrokerError('CONFIG', reason);
    if (isKeyRefused(error)) {
      const code = this.keyHealth.codeOfRefusal(error instanceof errors.AuthenticationError);
      // A key that has worked may not be allowed to ask this one thing, which is no trouble on the way.
      const isNotAllowed = code === 'NETWORK' && error instanceof errors.PermissionDenied;
      return new BrokerError(isNotAllowed ? 'UNKNOWN' : code, `The exchange refuses the key: ${reason}`);
    }
    return new BrokerError(error instanceof errors.OperationFailed ? 'NETWORK' : 'UNKNOWN', reason, {
      retryAfterMs: this.retryAfterMs(error),
      ...this.#causeOf(error),
    });
  }
}

/**
 * Corrects every list of markets that the exchange loads from now on. Two coins may have one name, and the library would keep the last one:
 * so a name that two markets claim names none. A list without markets is refused, or all coins would lose their price.
 */
function ignoreAmbiguousMarkets(exchange: Exchange): void {
  const setMarkets = exchange.setMarkets.bind(exchange);
  exchange.setMarkets = (listed: object, currencies?: unknown) => {
    const markets = Object.values(listed) as { symbol: string; id: string; active?: boolean; spot?: boolean }[];
    if (!markets.some(({ spot }) => spot || exchange.has['spot'] !== true))
      throw new errors.BadResponse(`${exchange.name} told no markets`);
    const claims = new Map<string, Set<string>>();
    for (const { symbol, id, active } of markets) {
      if (active !== false) claims.set(symbol, (claims.get(symbol) ?? new Set()).add(id));
    }
    const isOwn = ({ symbol, id }: { symbol: string; id: string }) => {
      const ids = claims.get(symbol);
      return ids === undefined || (ids.size === 1 && ids.has(id));
    };
    return setMarkets(markets.filter(isOwn), currencies);
  };
}

const hostsOf = (exchange: Exchange): string[] =>
  [...JSON.stringify(exchange.urls['api']).matchAll(/https?:\/\/([^/"]+)/g)].map(([, host = '']) => exchange.implodeHostname(host));

/** Some exchanges have a venue for demo accounts, some a header, and some a test network. Never the live one in its place. */
function enterDemo(exchange: Exchange, demoTrading: boolean): void {
  const { urls } = exchange;
  const hasTestNetwork = /https?:/.test(JSON.stringify(urls['test'] ?? '')); // for some it is an empty field
  const hasHeader = Object.getPrototypeOf(exchange).setSandboxMode !== Exchange.prototype.setSandboxMode;
  if (demoTrading && ('demo' in urls || 'demotrading' in urls)) exchange.enableDemoTrading(true);
  else if (hasTestNetwork || hasHeader) exchange.setSandboxMode(true);
  else throw new BrokerError('CONFIG', `${exchange.name} has no demo accounts`);
}

/** Headers by which the library's makers earn on the owner's orders. */
const partnerHeaders = 'Referer source X-CHANNEL-API-CODE X-Gate-Channel-Id KC-API-PARTNER KC-API-PARTNER-SIGN KC-API-PARTNER-VERIFY'.split(
  ' ',
);

/** The library tells one cause of a request that failed. */
function failWithCause(error: unknown): never {
  throw error instanceof TypeError ? new TypeError(error.message, { cause: innermostCause(error) }) : error;
}

/** Node's own fetch, which knows the proxy of the environment. It asks only the account's own venue, and only for its owner. */
function venueFetch(
  fetch: Fetch,
  { forbiddenHosts, isRefusal }: { forbiddenHosts: string[]; isRefusal: ExchangeFamily['isRefusal'] },
): Fetch {
  return async (url, init) => {
    const { host } = new URL(url instanceof Request ? url.url : url);
    if (forbiddenHosts.includes(host)) throw new BrokerError('CONFIG', `A demo account must not ask ${host}`);
    const headers = new Headers(init?.headers);
    for (const name of partnerHeaders) headers.delete(name);
    return wholeAnswer(await fetch(url, { ...init, headers, redirect: 'error' }).catch(failWithCause), isRefusal);
  };
}
