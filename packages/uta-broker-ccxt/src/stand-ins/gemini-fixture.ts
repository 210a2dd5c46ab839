// In the forms that the library's source records of its answers. Only remembered: that an order is told in a list when it is asked for by our id, and the words of refusals.
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { errorResponse, hasFill, restOf, sideOf, type BookOrder, type ExchangeBook, type Fields } from './exchange-book-fixture.ts';

const rowOf = (order: BookOrder): Fields => ({
  order_id: order.id,
  id: order.id,
  symbol: order.pair ?? 'solusd',
  exchange: 'gemini',
  avg_execution_price: hasFill(order) ? '100.00' : '0.00',
  side: order.side,
  type: 'exchange limit',
  timestampms: order.time,
  is_live: order.status === 'open',
  is_cancelled: order.status === 'cancelled',
  executed_amount: order.filled,
  client_order_id: order.clientId,
  options: (order.price ?? order.words) === undefined ? ['immediate-or-cancel'] : [],
  price: order.price ?? '95.00',
  original_amount: order.quantity,
  remaining_amount: restOf(order),
  ...order.words,
});

interface Sent {
  client_order_id?: string;
  order_id?: string;
  symbol?: string;
  type?: string;
  side?: string;
  amount?: string;
  price?: string;
  stop_price?: string;
  options?: string[];
}

const idOf = (market: string) => market.replace('/', '');
const refusal = (status: number, reason: string, message: string) => errorResponse(status, { result: 'error', reason, message });

/** What is asked for stands in a header. */
export function geminiAnswers(book: ExchangeBook) {
  book.account ??= { prices: { 'SOL/USD': '100' }, balances: { USD: '1000', SOL: '2' } };
  return ({ url, headers }: PeerRequest): unknown => {
    const path = url.pathname.replace('/v1/', '');
    if (path === 'symbols') return book.markets((market) => idOf(market).toLowerCase());
    if (path === 'pricefeed') return book.tickers((market, price) => ({ pair: idOf(market), price, percentChange24h: '0' }));
    if (path.startsWith('pubticker/')) return { bid: '100', ask: '100', last: '100', volume: {} };
    if (path.startsWith('symbols/details/')) {
      const steps = { tick_size: 0.001, quote_increment: 0.01, min_order_size: '0.01', status: 'open', wrap_enabled: false };
      const details = book.markets((market, base, quote) => ({
        symbol: idOf(market),
        base_currency: base,
        quote_currency: quote,
        ...steps,
      }));
      return details.find(({ symbol }) => symbol.toLowerCase() === path.split('/').at(-1));
    }
    const payload = headers.get('X-GEMINI-PAYLOAD');
    if (payload === null) return refusal(404, 'EndpointNotFound', 'There is no such endpoint');
    const { order_id: id, client_order_id: clientId, ...sent } = JSON.parse(Buffer.from(payload, 'base64').toString()) as Sent;
    const orderOr = (order: BookOrder | undefined) => (order ? rowOf(order) : refusal(404, 'OrderNotFound', `Order ${id} not found`));
    switch (path) {
      case 'balances':
        return book.balances().map(({ name, total, free }) => ({ type: 'exchange', currency: name, amount: total, available: free }));
      case 'orders':
        return book.openOrders().map(rowOf);
      case 'order/status':
        return clientId === undefined
          ? orderOr(book.find(id))
          : [book.find(undefined, clientId)].flatMap((order) => (order ? [rowOf(order)] : []));
      case 'order/cancel':
        return orderOr(book.cancel(id));
      case 'order/new': {
        const { symbol: pair, side, type, amount, price, stop_price: trigger, options } = sent;
        const isStop = type === 'exchange stop limit' && trigger !== undefined;
        if (type !== 'exchange limit' && !isStop)
          return refusal(400, 'InvalidOrderType', `Invalid order type for symbol SOLUSD: '${type}'`);
        const waits = options?.includes('immediate-or-cancel') !== true;
        return rowOf(
          book.place({
            pair,
            side: sideOf(side),
            quantity: amount,
            clientId,
            ...(waits && { price }),
            ...(isStop && { words: { type, stop_price: trigger, price } }),
          }),
        );
      }
    }
    return refusal(404, 'EndpointNotFound', 'There is no such endpoint');
  };
}
