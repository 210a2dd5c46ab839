// Only remembered: that our id of a stop begins as that of any other order.
import {
  coinFeeOf,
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

const perPage = 100;

const rowOf = (order: BookOrder): Fields => ({
  id: order.id,
  text: order.clientId,
  create_time_ms: order.time,
  update_time_ms: order.time,
  status: { open: 'open', filled: 'closed', cancelled: 'cancelled' }[order.status],
  currency_pair: order.pair ?? 'SOL_USDT',
  type: order.price === undefined ? 'market' : 'limit',
  account: 'spot',
  side: order.side,
  amount: order.money ?? order.quantity,
  price: order.price ?? '0',
  time_in_force: order.price === undefined ? 'ioc' : 'gtc',
  left: restOf(order),
  filled_amount: order.filled,
  filled_total: worthOf(order),
  avg_deal_price: hasFill(order) ? '100' : '0',
  fee: coinFeeOf(order),
  fee_currency: order.side === 'buy' ? 'SOL' : 'USDT',
  gt_fee: '0',
  rebated_fee: '0',
  rebated_fee_currency: 'USDT',
});

/** Waits for a price, in a list of its own. */
const stopOf = (order: BookOrder): Fields => ({
  id: Number(order.id),
  market: order.pair ?? 'SOL_USDT',
  put: { type: 'limit', side: order.side, price: '79', amount: order.quantity, account: 'normal', time_in_force: 'gtc' },
  ctime: order.time / 1000,
  status: order.status === 'open' ? 'open' : 'cancelled',
  fired_order_id: 0,
  ...order.words,
});
const isStop = ({ words }: BookOrder) => words !== undefined;

const marketTerms = {
  fee: '0.2',
  min_base_amount: '0.001',
  amount_precision: 3,
  precision: 2,
  trade_status: 'tradable',
};

const idOf = (market: string) => market.replace('/', '_');

/** By its number, or by our id of it. */
const orderOf = (book: ExchangeBook, id = '') => (id.startsWith('t-') ? book.find(undefined, id) : book.find(id));
const cancelledOrderOf = (book: ExchangeBook, id?: string) => book.cancel(orderOf(book, id)?.id);

/** The spot wallet of a unified account is empty. */
export const gateAnswers = (given: ExchangeBook, { isUnified = false } = {}) =>
  standIn({
    account: { prices: { 'SOL/USDT': '100' }, balances: { USDT: '1000', SOL: '2' } },
    root: /^\/api\/v4\//,
    unknownOrder: () => errorResponse(404, { label: 'ORDER_NOT_FOUND', message: 'Order not found' }),
    answers: (book) => ({
      'GET spot/time': () => ({ server_time: exchangeTime }),
      'GET spot/currencies': () => [],
      'GET spot/currency_pairs': () => book.markets((market, base, quote) => ({ ...marketTerms, id: idOf(market), base, quote })),
      'GET spot/tickers': ({ currency_pair: id }) =>
        book.tickers((market, last) => ({ currency_pair: idOf(market), last })).filter((ticker) => !id || ticker.currency_pair === id),
      'GET spot/accounts': () =>
        isUnified ? [] : book.balances().map(({ name, free, held }) => ({ currency: name, available: free, locked: held })),
      'GET unified/accounts': () => ({
        balances: Object.fromEntries(
          book.balances().map(({ name, total, held, free }) => [name, { available: free, freeze: held, equity: total }]),
        ),
      }),
      'GET account/detail': () => ({ user_id: 1, key: { mode: isUnified ? 2 : 1 } }),
      'POST spot/orders'({ currency_pair: pair, side, type, price, amount, text: clientId = '' }) {
        if (!/^t-[\w.-]{1,28}$/.test(clientId)) return errorResponse(400, { label: 'INVALID_PARAM_VALUE', message: 'invalid text' });
        const isMoney = type === 'market' && side === 'buy';
        return rowOf(
          book.place({ pair, side: sideOf(side), clientId, [isMoney ? 'money' : 'quantity']: amount, ...(type === 'limit' && { price }) }),
        );
      },
      'GET spot/open_orders'({ page = '1' }) {
        const orders = book
          .openOrders()
          .filter((order) => !isStop(order))
          .map(rowOf);
        return [
          { currency_pair: 'SOL_USDT', total: orders.length, orders: orders.slice((Number(page) - 1) * perPage, Number(page) * perPage) },
        ];
      },
      'POST spot/price_orders'({ market: pair, trigger, put }) {
        const { side, amount } = put as unknown as Record<string, string>;
        const { text } = trigger as unknown as Record<string, string>;
        if (!text?.startsWith('t-')) return errorResponse(400, { label: 'INVALID_PARAM_VALUE', message: 'invalid text' });
        return { id: Number(book.place({ pair, side: sideOf(side), quantity: amount, words: { trigger, put } }).id) };
      },
      'GET spot/price_orders': ({ status, offset = '0' }) =>
        (status === 'open' ? book.openOrders() : book.endedOrders())
          .filter(isStop)
          .slice(Number(offset), Number(offset) + perPage)
          .map(stopOf),
      'GET spot/orders': () => book.orders.filter(({ status }) => status !== 'open').map(rowOf),
      'GET spot/orders/:id': ({ id }) => rowIf(rowOf, orderOf(book, id)),
      'DELETE spot/orders/:id': ({ id }) => rowIf(rowOf, cancelledOrderOf(book, id)),
      'GET spot/price_orders/:id': ({ id }) => rowIf(stopOf, orderOf(book, id)),
      'DELETE spot/price_orders/:id': ({ id }) => rowIf(stopOf, cancelledOrderOf(book, id)),
    }),
  })(given);
