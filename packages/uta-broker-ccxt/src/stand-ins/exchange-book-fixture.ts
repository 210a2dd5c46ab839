// For tests: what every stand-in for an exchange shares. Each answers in the forms and with the pages that the exchange documents; what is
// not in its documents, such as the order of a list, is only remembered. SOL costs 100, and the account has 2 of it beside 1,000 dollars.
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { Decimal } from 'decimal.js';

export interface BookOrder {
  id: string;
  clientId: string;
  side: 'buy' | 'sell';
  /** None when it is one at the market. */
  price: string | undefined;
  /** Waits for this price first. */
  triggerPrice: string | undefined;
  /** That price was reached. */
  wasSetOff?: boolean;
  quantity: string | undefined;
  /** What is spent, in place of a quantity. */
  money: string | undefined;
  filled: string;
  /** What part of the coins that it buys the exchange keeps. */
  feeRate: string;
  status: 'open' | 'filled' | 'cancelled';
  /** Where an exchange keeps several books, the name of this order's. */
  market: string | undefined;
  /** Where a coin is sold for several kinds of money, the exchange's own name of this order's market. */
  pair: string | undefined;
  /** When it was placed, in milliseconds: some seconds after the one before. */
  time: number;
  /** When it has changed since. */
  changedAt?: number;
  /** What the exchange tells of it in its own words, where the owner has placed a kind there that isn't offered here. */
  words?: Fields | undefined;
}

type RequestedBookOrder = Pick<BookOrder, 'side'> & { [Field in keyof BookOrder]?: BookOrder[Field] | undefined };

/** The time at every exchange. */
export const exchangeTime = 1_893_456_000_000;

export interface AccountAtExchange {
  /** The last price of each market, such as "SOL/USDT"; none while the exchange tells no price of it. */
  prices: Record<string, string | undefined>;
  /** By the exchange's own names. */
  balances: Record<string, string>;
  /** The markets in which the account may not trade. */
  restricted?: string[];
}

/** All that there is, and the parts of it. */
export type Balance = Record<'name' | 'total' | 'held' | 'free', string>;

export class ExchangeBook {
  readonly orders: BookOrder[] = [];
  /** The exchange's own clock: some seconds pass between all that happens. */
  now = (): number => exchangeTime + 2000 * this.orders.length;
  /** Without it each stand-in has its usual one. */
  account: AccountAtExchange | undefined;
  readonly #feeRate: string;

  constructor(account?: AccountAtExchange, feeRate = '0') {
    this.account = account;
    this.#feeRate = feeRate;
  }

  /** Each market in the exchange's words. */
  markets<T>(rowOf: (market: string, base: string, quote: string) => T): T[] {
    return Object.keys(this.account?.prices ?? {}).map((market) => {
      const [base = '', quote = ''] = market.split('/');
      return rowOf(market, base, quote);
    });
  }

  /** The same of those that have a price. */
  tickers<T>(rowOf: (market: string, price: string) => T): T[] {
    const prices = Object.entries(this.account?.prices ?? {});
    return prices.flatMap(([market, price]) => (price === undefined ? [] : [rowOf(market, price)]));
  }

  place({ side, clientId = '', price, triggerPrice, quantity, money, market, pair, words }: RequestedBookOrder): BookOrder {
    const waits = (price ?? triggerPrice ?? words) !== undefined;
    const count = this.orders.length;
    const filled = waits ? '0' : (quantity ?? new Decimal(money ?? 0).div(100).toFixed());
    const status = waits ? 'open' : 'filled';
    const feeRate = this.#feeRate;
    const order = { side, clientId, price, triggerPrice, quantity, money, market, pair, filled, feeRate, status, words } as const;
    this.orders.push({ id: String(1001 + count), time: this.now(), ...order });
    return this.orders.at(-1)!;
  }

  /** Newest first. */
  openOrders(): BookOrder[] {
    return this.orders.filter(({ status }) => status === 'open').toReversed();
  }

  /** Newest first. */
  endedOrders(): BookOrder[] {
    return this.orders.filter(({ status }) => status !== 'open').toReversed();
  }

  find(id: string | null | undefined, clientId?: string | null): BookOrder | undefined {
    return this.orders.find((order) => (id ? order.id === id : clientId !== '' && order.clientId === clientId));
  }

  /**
   * What the account has of each coin by now, and what its waiting orders tie up. All orders are for SOL. One that names no pair is paid with
   * dollars, or else with the first other coin.
   */
  balances(): Balance[] {
    const { balances = {} } = this.account ?? {};
    const others = Object.keys(balances).filter((name) => name !== 'SOL');
    const usualMoney = others.find((name) => name.includes('USD')) ?? others[0];
    const moneyOf = (pair = '') => others.find((name) => pair.toUpperCase().endsWith(name.replace(/^Z/, ''))) ?? usualMoney;
    return Object.entries(balances).map(([name, atFirst]) => {
      let [total, held] = [new Decimal(atFirst), new Decimal(0)];
      for (const order of this.orders) {
        const { side, status, price = 0, quantity = 0, filled, market, pair } = order;
        if (market === 'linear' || (name !== 'SOL' && name !== moneyOf(pair))) continue;
        const change = name === 'SOL' ? new Decimal(filled).sub(coinFeeOf(order)) : new Decimal(filled).mul(-100);
        total = side === 'buy' ? total.add(change) : total.sub(change);
        if (status !== 'open' || (side === 'sell') !== (name === 'SOL')) continue;
        held = held.add(new Decimal(quantity).sub(filled).mul(side === 'buy' ? price : 1));
      }
      return { name, total: total.toFixed(), held: held.toFixed(), free: total.sub(held).toFixed() };
    });
  }

  /** The order, if it still waited. */
  cancel(id: string | null | undefined): BookOrder | undefined {
    const order = this.find(id);
    if (order?.status !== 'open') return undefined;
    order.status = 'cancelled';
    return order;
  }
}

export const isFilled = ({ status }: BookOrder): boolean => status === 'filled';
/** What of it hasn't filled. */
export const restOf = (order: BookOrder): string => (isFilled(order) ? '0' : new Decimal(order.quantity ?? 0).sub(order.filled).toFixed());
/** Then it has an average price. */
export const hasFill = ({ filled }: BookOrder): boolean => Number(filled) > 0;
/** What the exchange has kept of the coins that were bought. */
export const coinFeeOf = ({ side, filled, feeRate }: BookOrder): string =>
  side === 'buy' ? new Decimal(filled).mul(feeRate).toFixed() : '0';
/** In money. */
export const worthOf = ({ filled }: BookOrder): string => new Decimal(filled).mul(100).toFixed();
export const sideOf = (side = ''): BookOrder['side'] => (side.toLowerCase() === 'buy' ? 'buy' : 'sell');

export type Fields = Record<string, unknown>;
type SentFields = Record<string, string>;
export type Answers = Record<string, (fields: SentFields) => unknown>;

/** What was sent, whether in the address, as a form or as JSON. */
export function fieldsOf({ url, body }: PeerRequest): SentFields {
  const query = Object.fromEntries(url.searchParams);
  if (body === '') return query;
  if (!body.startsWith('{')) return { ...query, ...Object.fromEntries(new URLSearchParams(body)) };
  const sent = JSON.parse(body) as SentFields & { params?: SentFields };
  return { ...query, ...(sent.params ?? sent) };
}

export const errorResponse = (status: number, answer: unknown): Response => Response.json(answer, { status });

interface StandIn {
  /** What the account has unless a test says it, and the markets with their prices. */
  account: AccountAtExchange;
  /** How its addresses begin. */
  root: RegExp;
  /** By method and path, such as "GET orders" or "GET orders/:id", where the address names an order. Nothing where there is none. */
  answers: (book: ExchangeBook) => Answers;
  unknownOrder: (path: string) => unknown;
  /** What is said to all other requests. */
  otherwise?: unknown;
  /** The whole answer around what `answers` give. */
  wrap?: (contents: unknown, path: string) => unknown;
}

const idPattern = /(?<=\/)(\d+|t-[\w.-]+|[\da-f]{32})(?=\/|$)/;

/** An exchange that answers by paths. */
export const standIn =
  ({ account, root, answers, unknownOrder, otherwise = [], wrap = (contents) => contents }: StandIn) =>
  (book: ExchangeBook) => {
    book.account ??= account;
    const answersByPath = answers(book);
    return (request: PeerRequest): unknown => {
      const path = request.url.pathname.replace(root, '');
      const [id] = idPattern.exec(path) ?? [];
      const [exact, ofOrder] = [path, path.replace(idPattern, ':id')].map((name) => answersByPath[`${request.method} ${name}`]);
      const answer = exact ?? ofOrder;
      if (answer === undefined) return otherwise;
      const contents = answer({ ...fieldsOf(request), ...(exact === undefined && id !== undefined && { id }) });
      return contents === undefined ? unknownOrder(path) : contents instanceof Response ? contents : wrap(contents, path);
    };
  };

/** Nothing for an order that isn't there. */
export const rowIf = <T>(rowOf: (order: BookOrder) => T, order: BookOrder | undefined): T | undefined => order && rowOf(order);
