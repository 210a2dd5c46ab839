// In the forms that the library's source records of its answers. Only remembered: how the list of open orders goes on.
import { exchangeTime, rowIf, sideOf, standIn, worthOf, type BookOrder, type Fields } from './exchange-book-fixture.ts';

const rowOf = (order: BookOrder): Fields => ({
  id: Number(order.id),
  symbol: order.pair ?? 'solusdt',
  'account-id': 1_528_640,
  'client-order-id': order.clientId,
  amount: order.money ?? order.quantity,
  price: order.price ?? '0.0',
  'created-at': order.time,
  type: `${order.side}-${order.price === undefined ? 'market' : 'limit'}`,
  'field-amount': order.filled,
  'field-cash-amount': worthOf(order),
  'field-fees': '0.0',
  source: 'spot-api',
  state: { open: 'submitted', filled: 'filled', cancelled: 'canceled' }[order.status],
  ...order.words,
});

const idOf = (market: string) => market.replace('/', '').toLowerCase();
const marketTerms = {
  'price-precision': 2,
  'amount-precision': 3,
  'value-precision': 8,
  'min-order-amt': 0.01,
  'min-order-value': 5,
  state: 'online',
  'api-trading': 'enabled',
};

const refusal = (code: string, words: string) => ({ status: 'error', 'err-code': code, 'err-msg': words, data: null });

export const htxAnswers = standIn({
  account: { prices: { 'SOL/USDT': '100' }, balances: { usdt: '1000', SOL: '2' } },
  root: /^\//,
  unknownOrder: (path) =>
    path.endsWith('submitcancel')
      ? refusal('order-orderstate-error', 'Incorrect order state')
      : refusal('base-record-invalid', 'record invalid'),
  otherwise: refusal('bad-request', 'invalid path'),
  wrap: (data, path) => ({ status: 'ok', [path === 'market/detail/merged' ? 'tick' : 'data']: data, ts: exchangeTime }),
  answers: (book) => ({
    'GET v1/common/timestamp': () => exchangeTime,
    'GET v1/common/symbols': () =>
      book.markets((market, base, quote) => ({
        ...marketTerms,
        'base-currency': base.toLowerCase(),
        'quote-currency': quote.toLowerCase(),
        symbol: idOf(market),
      })),
    'GET market/tickers': () => book.tickers((market, close) => ({ symbol: idOf(market), close, bid: close, ask: close })),
    'GET market/detail/merged': ({ symbol }) =>
      book.tickers((market, close) => ({ id: idOf(market), close })).find(({ id }) => id === symbol),
    'GET v1/account/accounts': () => [
      { id: 5_202_591, type: 'point' },
      { id: 1_528_640, type: 'spot', subtype: '', state: 'working' },
    ],
    'GET v1/account/accounts/1528640/balance': () => ({
      id: 1_528_640,
      type: 'spot',
      state: 'working',
      list: book.balances().flatMap(({ name, free, held }) => [
        { currency: name.toLowerCase(), type: 'trade', balance: free },
        { currency: name.toLowerCase(), type: 'frozen', balance: held },
      ]),
    }),
    'POST v1/order/orders/place'({ symbol: pair, type = '', amount, price, 'stop-price': trigger, operator, 'client-order-id': clientId }) {
      const [side, kind] = type.split('-');
      const isMoney = type === 'buy-market';
      const order = book.place({
        pair,
        side: sideOf(side),
        clientId,
        [isMoney ? 'money' : 'quantity']: amount,
        ...(kind === 'limit' && { price }),
        ...(kind === 'stop' && { words: { type, 'stop-price': trigger, operator, price } }),
      });
      return order.id;
    },
    'GET v1/order/openOrders'({ size = '100', from }) {
      const orders = book.openOrders().filter(({ id }) => from === undefined || Number(id) <= Number(from));
      return orders.slice(0, Math.min(Number(size), 500)).map(rowOf);
    },
    'GET v1/order/orders': ({ size = '100' }) =>
      book.orders
        .toReversed()
        .slice(0, Math.min(Number(size), 100))
        .map(rowOf),
    'GET v1/order/orders/getClientOrder': ({ clientOrderId }) => rowIf(rowOf, book.find(undefined, clientOrderId)),
    'GET v1/order/orders/:id': ({ id }) => rowIf(rowOf, book.find(id)),
    'POST v1/order/orders/:id/submitcancel': ({ id }) => book.cancel(id)?.id,
  }),
});
