// In the forms that the library's source records of its answers. Only remembered: the status of refusals, and that a stop is listed among the others.
import {
  errorResponse,
  exchangeTime,
  hasFill,
  restOf,
  rowIf,
  sideOf,
  standIn,
  worthOf,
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

/** What it has filled, as a trade. */
const tradeOf = (order: BookOrder): Fields => ({
  fee: '0',
  datetime: timeOf(order),
  type: 2,
  sol: order.filled,
  [(order.pair ?? 'solusd').slice('sol'.length)]: worthOf(order),
});

/** As it is told by itself: without its side, its price and its market. */
const statusOf = (order: BookOrder): Fields => ({
  id: Number(order.id),
  client_order_id: order.clientId,
  status: { open: 'Open', filled: 'Finished', cancelled: 'Canceled' }[order.status],
  amount_remaining: restOf(order),
  transactions: hasFill(order) ? [{ tid: order.time, price: '100', ...tradeOf(order) }] : [],
});

const marketTerms = {
  base_decimals: 3,
  counter_decimals: 2,
  minimum_order_value: '10',
  trading: 'Enabled',
  instant_and_market_orders: 'Enabled',
  market_type: 'SPOT',
};

const tradesIn = (book: ExchangeBook, market: string): Fields[] =>
  book.orders
    .filter((order) => hasFill(order) && (order.pair ?? 'solusd') === market)
    .map((order) => ({ id: order.time, order_id: Number(order.id), ...tradeOf(order), type: '2' }));

/** An order names its side, its kind and its market in the address. */
const placements = (book: ExchangeBook) =>
  ['buy', 'sell', 'buy/market', 'sell/market'].flatMap((kind) =>
    book.markets((market) => {
      const place = ({ amount, price, client_order_id: clientId }: Record<string, string>) =>
        rowOf(
          book.place({
            pair: idOf(market),
            side: sideOf(kind.split('/')[0]),
            quantity: amount,
            clientId,
            ...(!kind.endsWith('market') && { price }),
          }),
        );
      return [`POST ${kind}/${idOf(market)}`, place] as const;
    }),
  );

export const bitstampAnswers = standIn({
  account: { prices: { 'SOL/USD': '100' }, balances: { USD: '1000', SOL: '2' } },
  root: /^\/api\/v2\/|\/$/g,
  unknownOrder: () => errorResponse(404, { status: 'error', reason: 'Order not found.', response_code: '404.002' }),
  answers: (book) => ({
    'GET markets': () =>
      book.markets((market, base, counter) => ({
        ...marketTerms,
        name: market,
        market_symbol: idOf(market),
        base_currency: base,
        counter_currency: counter,
      })),
    'GET ticker': () => book.tickers((pair, last) => ({ pair, last, bid: last, ask: last, timestamp: String(exchangeTime / 1000) })),
    'POST account_balances': () =>
      book.balances().map(({ name, total, free, held }) => ({ currency: name.toLowerCase(), total, available: free, reserved: held })),
    'POST open_orders/all': () => book.openOrders().map(rowOf),
    'POST order_status': ({ id, client_order_id: clientId }) => rowIf(statusOf, book.find(id, clientId)),
    'POST cancel_order': ({ id }) => rowIf(rowOf, book.cancel(id)),
    ...Object.fromEntries(book.markets((market) => [`POST user_transactions/${idOf(market)}`, () => tradesIn(book, idOf(market))])),
    ...Object.fromEntries(placements(book)),
  }),
});
