// In the forms that the library's source records of its answers. Only remembered: the status of refusals, and that a stop is listed among the others.
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import {
  answerByPath,
  coinsOf,
  errorResponse,
  exchangeTime,
  isFilled,
  sideOf,
  tickersOf,
  worthOf,
  type Answers,
  type BookOrder,
  type ExchangeBook,
  type Fields,
} from './exchange-book-fixture.ts';

const idOf = (market: string) => market.replace('/', '').toLowerCase();
const timeOf = ({ time }: BookOrder) => new Date(time).toISOString().replace('T', ' ').replace('Z', '000');

/** As it is listed, and as the answer to a new one. */
const rowOf = (order: BookOrder): Fields => ({
  id: order.id,
  client_order_id: order.clientId,
  datetime: timeOf(order),
  type: order.side === 'buy' ? '0' : '1',
  price: order.price ?? '100',
  amount: order.quantity,
  currency_pair: `SOL/${(order.pair ?? 'solusd').slice('sol'.length).toUpperCase()}`,
  ...order.words,
});

/** As it is told by itself: without its side, its price and its market. */
const statusOf = (order: BookOrder): Fields => ({
  id: Number(order.id),
  client_order_id: order.clientId,
  status: { open: 'Open', filled: 'Finished', cancelled: 'Canceled' }[order.status],
  amount_remaining: isFilled(order) ? '0.00000000' : order.quantity,
  transactions: isFilled(order)
    ? [
        {
          tid: order.time,
          price: '100',
          sol: order.filled,
          [(order.pair ?? 'solusd').slice('sol'.length)]: worthOf(order),
          fee: '0',
          datetime: timeOf(order),
          type: 2,
        },
      ]
    : [],
});

const orderOr = (order: BookOrder | undefined, tell: (order: BookOrder) => Fields) =>
  order === undefined ? errorResponse(404, { status: 'error', reason: 'Order not found.', response_code: '404.002' }) : tell(order);

const marketTerms = {
  base_decimals: 3,
  counter_decimals: 2,
  minimum_order_value: '10',
  trading: 'Enabled',
  instant_and_market_orders: 'Enabled',
  market_type: 'SPOT',
};

const usualAccount = { prices: { 'SOL/USD': '100' }, balances: { USD: '1000', SOL: '2' } };

export function bitstampAnswers(book: ExchangeBook) {
  const account = book.account ?? usualAccount;
  const answers: Answers = {
    'GET markets': () =>
      Object.keys(account.prices).map((market) => {
        const [base, counter] = coinsOf(market);
        return { ...marketTerms, name: market, market_symbol: idOf(market), base_currency: base, counter_currency: counter };
      }),
    'GET ticker': () => tickersOf(account, (pair, last) => ({ pair, last, bid: last, ask: last, timestamp: String(exchangeTime / 1000) })),
    'POST account_balances': () =>
      book
        .balancesOf(account)
        .map(({ name, total, free, held }) => ({ currency: name.toLowerCase(), total, available: free, reserved: held })),
    'POST open_orders/all': () => book.openOrders().map(rowOf),
    'POST order_status': ({ id, client_order_id: clientId }) => orderOr(book.find(id, clientId), statusOf),
    'POST cancel_order': ({ id }) => orderOr(book.cancel(id), rowOf),
  };
  const answer = answerByPath(answers, ({ url }) => url.pathname.replace(/^\/api\/v2\//, '').replace(/\/$/, ''), []);
  return (request: PeerRequest): unknown => {
    const [, side, isMarket, pair] = /\/(buy|sell)\/(market\/)?(sol\w+)\/$/.exec(request.url.pathname) ?? [];
    if (side === undefined) return answer(request);
    const { amount = '', price, client_order_id: clientId = '' } = Object.fromEntries(new URLSearchParams(request.body));
    return rowOf(book.place({ pair, side: sideOf(side), quantity: amount, clientId, ...(!isMarket && { price }) }));
  };
}
