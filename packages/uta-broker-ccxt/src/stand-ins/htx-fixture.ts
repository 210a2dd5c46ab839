// In the forms that the library's source records of its answers. Only remembered: how the list of open orders goes on.
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import {
  answerByPath,
  coinsOf,
  exchangeTime,
  sideOf,
  tickersOf,
  worthOf,
  type Answers,
  type BookOrder,
  type ExchangeBook,
  type Fields,
} from './exchange-book-fixture.ts';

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
const success = (data: unknown) => ({ status: 'ok', data, ts: exchangeTime });
const refusal = (code: string, words: string) => ({ status: 'error', 'err-code': code, 'err-msg': words, data: null });

const marketTerms = {
  'price-precision': 2,
  'amount-precision': 3,
  'value-precision': 8,
  'min-order-amt': 0.01,
  'min-order-value': 5,
  state: 'online',
  'api-trading': 'enabled',
};

const usualAccount = { prices: { 'SOL/USDT': '100' }, balances: { usdt: '1000', SOL: '2' } };

export function htxAnswers(book: ExchangeBook) {
  const account = book.account ?? usualAccount;
  const answers: Answers = {
    'GET v1/common/timestamp': () => success(exchangeTime),
    'GET v1/common/symbols': () =>
      success(
        Object.keys(account.prices).map((market) => {
          const [base, quote] = coinsOf(market.toLowerCase());
          return { ...marketTerms, 'base-currency': base, 'quote-currency': quote, symbol: idOf(market) };
        }),
      ),
    'GET market/tickers': () => success(tickersOf(account, (market, close) => ({ symbol: idOf(market), close, bid: close, ask: close }))),
    'GET market/detail/merged': ({ symbol }) => ({
      status: 'ok',
      tick: tickersOf(account, (market, close) => ({ id: idOf(market), close })).find(({ id }) => id === symbol),
    }),
    'GET v1/account/accounts': () =>
      success([
        { id: 5_202_591, type: 'point' },
        { id: 1_528_640, type: 'spot', subtype: '', state: 'working' },
      ]),
    'GET v1/account/accounts/1528640/balance': () =>
      success({
        id: 1_528_640,
        type: 'spot',
        state: 'working',
        list: book.balancesOf(account).flatMap(({ name, free, held }) => [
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
      return success(order.id);
    },
    'GET v1/order/openOrders'({ size = '100', from }) {
      const orders = book.openOrders().filter(({ id }) => from === undefined || Number(id) <= Number(from));
      return success(orders.slice(0, Math.min(Number(size), 500)).map(rowOf));
    },
    'GET v1/order/orders/getClientOrder'({ clientOrderId }) {
      const order = book.find(undefined, clientOrderId);
      return order === undefined ? refusal('base-record-invalid', 'record invalid') : success(rowOf(order));
    },
  };
  return (request: PeerRequest): unknown => {
    const [, id, change] = /\/v1\/order\/orders\/(\d+)(\/submitcancel)?$/.exec(request.url.pathname) ?? [];
    if (id === undefined) return answerByPath(answers, ({ url }) => url.pathname.slice(1), refusal('bad-request', 'invalid path'))(request);
    if (change !== undefined) return book.cancel(id) ? success(id) : refusal('order-orderstate-error', 'Incorrect order state');
    const order = book.find(id);
    return order === undefined ? refusal('base-record-invalid', 'record invalid') : success(rowOf(order));
  };
}
