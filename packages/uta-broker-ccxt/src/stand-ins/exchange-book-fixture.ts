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
  quantity: string | undefined;
  /** What is spent, in place of a quantity. */
  money: string | undefined;
  filled: string;
  status: 'open' | 'filled' | 'cancelled';
  /** Where an exchange keeps several books, the name of this order's. */
  market: string | undefined;
  /** Where a coin is sold for several kinds of money, the exchange's own name of this order's market. */
  pair: string | undefined;
  /** In milliseconds, and another one for each order. */
  time: number;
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
  /** Without it each stand-in has its usual one. */
  readonly account: AccountAtExchange | undefined;

  constructor(account?: AccountAtExchange) {
    this.account = account;
  }

  place({ side, clientId = '', price, triggerPrice, quantity, money, market, pair, words }: RequestedBookOrder): BookOrder {
    const waits = (price ?? triggerPrice ?? words) !== undefined;
    const count = this.orders.length;
    const filled = waits ? '0' : (quantity ?? new Decimal(money ?? 0).div(100).toFixed());
    const status = waits ? 'open' : 'filled';
    const order = { side, clientId, price, triggerPrice, quantity, money, market, pair, filled, status, words } as const;
    this.orders.push({ id: String(1001 + count), time: exchangeTime + count, ...order });
    return this.orders.at(-1)!;
  }

  /** Newest first. */
  openOrders(): BookOrder[] {
    return this.orders.filter(({ status }) => status === 'open').toReversed();
  }

  find(id: string | null | undefined, clientId?: string | null): BookOrder | undefined {
    return this.orders.find((order) => (id ? order.id === id : clientId !== '' && order.clientId === clientId));
  }

  /**
   * What the account has of each coin by now, and what its waiting orders tie up. All orders are for SOL. One that names no pair is paid with
   * dollars, or else with the first other coin.
   */
  balancesOf({ balances }: AccountAtExchange): Balance[] {
    const others = Object.keys(balances).filter((name) => name !== 'SOL');
    const usualMoney = others.find((name) => name.includes('USD')) ?? others[0];
    const moneyOf = (pair = '') => others.find((name) => pair.toUpperCase().endsWith(name.replace(/^Z/, ''))) ?? usualMoney;
    return Object.entries(balances).map(([name, atFirst]) => {
      let [total, held] = [new Decimal(atFirst), new Decimal(0)];
      for (const { side, status, price = 0, quantity = 0, filled, market, pair } of this.orders) {
        if (market === 'linear' || (name !== 'SOL' && name !== moneyOf(pair))) continue;
        const change = name === 'SOL' ? new Decimal(filled) : new Decimal(filled).mul(-100);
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

export const coinsOf = (market: string) => market.split('/') as [base: string, quote: string];

/** Each market that has a price, in the exchange's words. */
export const tickersOf = <T>({ prices }: AccountAtExchange, rowOf: (market: string, price: string) => T): T[] =>
  Object.entries(prices).flatMap(([market, price]) => (price === undefined ? [] : [rowOf(market, price)]));

export const isFilled = ({ status }: BookOrder): boolean => status === 'filled';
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
  return { ...query, ...(body.startsWith('{') ? (JSON.parse(body) as SentFields) : Object.fromEntries(new URLSearchParams(body))) };
}

export const errorResponse = (status: number, answer: unknown): Response => Response.json(answer, { status });

/** Answers by method and path, such as "GET openOrders"; a request that `answers` has nothing for gets `otherwise`. */
export const answerByPath =
  (answers: Answers, pathOf: (request: PeerRequest) => string, otherwise: unknown) =>
  (request: PeerRequest): unknown => {
    const answer = answers[`${request.method} ${pathOf(request)}`];
    return answer === undefined ? otherwise : answer(fieldsOf(request));
  };
