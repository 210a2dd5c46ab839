// In the forms that the library's source records of its answers. Only remembered: how long client ids may be, and the words of refusals.
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { Decimal } from 'decimal.js';
import { errorResponse, exchangeTime, hasFill, sideOf, type BookOrder, type ExchangeBook } from './exchange-book-fixture.ts';

const idOf = (market: string) => market.replace('/', '');

/** Every record is a list. What is sold has an amount below 0. */
function rowOf(order: BookOrder): unknown[] {
  // Both amounts carry the sign of the side: a sale of 2 with 0.5 filled has -1.5 left at 6 and -2
  // at 7.
  const sign = order.side === 'buy' ? 1 : -1;
  const amount = new Decimal(order.quantity ?? 0);
  const status = { open: 'ACTIVE', filled: `EXECUTED @ 100.0(${order.quantity})`, cancelled: 'CANCELED' }[order.status];
  const row = Array.from<unknown>({ length: 32 }).fill(null);
  // The keys are positions in the list. Words of a stop use such numbers too and come last, so
  // they replace the kind at 8 and the price at 16.
  return Object.assign(row, {
    0: Number(order.id),
    2: Number(order.clientId),
    3: order.pair ?? 'tSOLUSD',
    4: order.time,
    5: order.time,
    6: amount.sub(order.filled).mul(sign).toNumber(),
    7: amount.mul(sign).toNumber(),
    8: order.price === undefined ? 'EXCHANGE MARKET' : 'EXCHANGE LIMIT',
    12: 0,
    13: status,
    16: Number(order.price ?? 100),
    17: hasFill(order) ? 100 : 0,
    ...order.words,
  });
}

/** How it says no: always with status 500. */
const refusal = (code: number, words: string) => errorResponse(500, ['error', code, words]);

/** What became of a change. */
const notice = (orders: unknown, words: string) => [exchangeTime, 'on-req', null, null, orders, null, 'SUCCESS', words];

/** Told up to a limit, and those of some ids where they are named. */
const list = (orders: BookOrder[], { id: ids, limit = 25 }: { id?: number[]; limit?: number }) =>
  orders
    .filter(({ id }) => ids === undefined || ids.includes(Number(id)))
    .slice(0, limit)
    .map(rowOf);

/**
 * Public questions are answered first, by their path alone. Only then is the body read, for what
 * concerns the account. All requests share the book, so an order placed by one is found by the
 * next.
 */
export function bitfinexAnswers(book: ExchangeBook) {
  book.account ??= { prices: { 'SOL/USD': '100' }, balances: { USD: '1000', SOL: '2' } };
  return ({ url, body }: PeerRequest): unknown => {
    const path = url.pathname.replace('/v2/', '');
    if (path.startsWith('conf/')) {
      const terms = [null, null, null, '0.02', '5000.0'];
      return [book.markets((market) => [idOf(market), terms]), [], [], []];
    }
    if (path === 'tickers') {
      return book.tickers((market, price) => [`t${idOf(market)}`, +price, 1, +price, 1, 0, 0, +price, 1, +price, +price]);
    }
    if (path.startsWith('ticker/')) return [100, 1, 100, 1, 0, 0, 100, 1, 100, 100];
    // A request without a body counts as one without fields, since JSON.parse throws on an empty
    // text.
    const sent = JSON.parse(body === '' ? '{}' : body) as {
      id?: number[];
      limit?: number;
      symbol?: string;
      type?: string;
      amount?: string;
      price?: string;
      price_aux_limit?: string;
      price_trailing?: string;
      cid?: unknown;
    };
    // Lists may name a market within the path: auth/r/orders/tSOLUSD/hist becomes
    // auth/r/orders/hist. Only markets of SOL are cut out like this.
    switch (path.replace(/\/tSOL\w+/, '')) {
      case 'auth/r/wallets':
        return book.balances().map(({ name, total, free }) => ['exchange', name, +total, 0, +free, null, null]);
      case 'auth/r/orders':
        // A limit that was sent replaces the 2500. The history below passes none of its own, so
        // without one it ends after 25 orders.
        return list(book.openOrders(), { limit: 2500, ...sent });
      case 'auth/r/orders/hist':
        return list(book.endedOrders(), sent);
      case 'auth/w/order/submit': {
        const { symbol: pair, amount = '0', type, price, price_aux_limit: limit, price_trailing: trail, cid } = sent;
        // The id has to be a number, as a text of digits is refused too. The book keeps it as
        // text, and the row turns it back into a number.
        if (typeof cid !== 'number' || cid >= 2 ** 45) return refusal(10_020, 'cid: invalid');
        // The side is told by the sign alone: an amount of -1.5 sells 1.5. The book takes a
        // quantity without a sign.
        const quantity = amount.replace('-', '');
        const side = sideOf(amount.startsWith('-') ? 'sell' : 'buy');
        // Keyed by position in the row, ready to be laid over it.
        const stop = { 8: type, 16: Number(price ?? 80), 18: Number(trail ?? 0), 19: Number(limit ?? 0) };
        const terms = type?.includes('STOP') ? { words: stop } : {};
        // Only a limit order hands its price to the book, because the row calls whatever has a
        // price there a limit order. A stop keeps its price among its words.
        const order = book.place({ pair, side, quantity, clientId: String(cid), ...(type === 'EXCHANGE LIMIT' && { price }), ...terms });
        return notice([rowOf(order)], 'Submitting 1 orders.');
      }
      case 'auth/w/order/cancel': {
        const order = book.find(String(sent.id));
        const row = order && rowOf(order); // it tells the order as it was
        return book.cancel(order?.id) ? notice(row, 'Submitted for cancellation') : refusal(10_001, 'Order not found.');
      }
    }
    return [];
  };
}
