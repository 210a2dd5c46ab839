// Only remembered: that nothing is told of a stop that has ended, and that two exits in one ("oco") hold their coins and are in neither list.
import {
  exchangeTime,
  hasFill,
  rowIf,
  sideOf,
  standIn,
  worthOf,
  type Answers,
  type BookOrder,
  type ExchangeBook,
  type Fields,
} from './exchange-book-fixture.ts';

const rowOf = (order: BookOrder): Fields => ({
  id: order.id,
  clientOid: order.clientId,
  symbol: 'SOL-USDT',
  opType: 'DEAL',
  type: order.price === undefined ? 'market' : 'limit',
  side: order.side,
  price: order.price ?? '0',
  size: order.quantity ?? '0',
  funds: order.money ?? '0',
  dealSize: order.filled,
  dealFunds: worthOf(order),
  fee: '0',
  feeCurrency: 'USDT',
  stopPrice: '0',
  timeInForce: 'GTC',
  active: order.status === 'open',
  cancelExist: order.status === 'cancelled',
  createdAt: order.time,
  tradeType: 'TRADE',
});

/** Waits for a price, in a list of its own. */
const stopRowOf = (order: BookOrder): Fields => ({
  id: order.id,
  symbol: 'SOL-USDT',
  status: 'NEW',
  type: 'market',
  side: order.side,
  price: null,
  size: order.quantity,
  funds: null,
  timeInForce: 'GTC',
  clientOid: order.clientId,
  tradeType: 'TRADE',
  createdAt: order.time,
  stopTriggerTime: null,
  ...order.words,
});
const isStop = ({ words }: BookOrder) => words !== undefined;
/** Nothing is known of an order that isn't there, and a stop is none here. */
const plainRowOf = (order: BookOrder | undefined) => (order === undefined || isStop(order) ? null : rowOf(order));
const listedStops = (book: ExchangeBook) => book.openOrders().filter((order) => isStop(order) && order.market !== 'oco');

/** Has its sizes in the unit that the order was given in. */
const unifiedRowOf = (order: BookOrder): Fields => ({
  orderId: order.id,
  clientOid: order.clientId,
  symbol: 'SOL-USDT',
  orderType: order.price === undefined ? 'MARKET' : 'LIMIT',
  side: order.side.toUpperCase(),
  size: order.money ?? order.quantity,
  sizeUnit: order.money === undefined ? 'BASECCY' : 'QUOTECCY',
  price: order.price ?? '',
  timeInForce: 'GTC',
  filledSize: order.money === undefined ? order.filled : worthOf(order),
  avgPrice: hasFill(order) ? '100' : '0',
  triggerPrice: '',
  status: { open: 2, filled: 3, cancelled: 5 }[order.status],
  orderTime: order.time * 1_000_000,
});

const market = {
  symbol: 'SOL-USDT',
  name: 'SOL-USDT',
  baseCurrency: 'SOL',
  quoteCurrency: 'USDT',
  baseMinSize: '0.001',
  quoteMinSize: '0.1',
  baseIncrement: '0.001',
  quoteIncrement: '0.01',
  priceIncrement: '0.01',
  enableTrading: true,
};

const unifiedMarket = {
  symbol: 'SOL-USDT',
  baseCurrency: 'SOL',
  quoteCurrency: 'USDT',
  minBaseOrderSize: '0.001',
  minQuoteOrderSize: '0.1',
  baseOrderStep: '0.001',
  quoteOrderStep: '0.01',
  tickSize: '0.01',
  tradingStatus: '1',
};

const page = (rows: Fields[], { pageSize = '50' }: Record<string, string>, number = '1') => {
  const size = Math.min(Number(pageSize), 500);
  return { pageSize: size, totalNum: rows.length, items: rows.slice((Number(number) - 1) * size, Number(number) * size) };
};

/** `answers` are those of one kind of account. */
const kucoin = (mode: string, isNew: boolean, answers: (book: ExchangeBook) => Answers) =>
  standIn({
    account: { prices: {}, balances: { USDT: '1000', SOL: '2' } },
    root: /^\/api\/(ua\/)?v\d\//,
    unknownOrder: () => ({ code: '400100', msg: 'order_not_exist_or_not_allow_to_cancel' }),
    otherwise: { code: '200000', data: [] },
    wrap: (data) => ({ code: '200000', data }),
    answers: (book) => ({
      'GET timestamp': () => exchangeTime,
      'GET account/mode': () => ({ selfAccountMode: mode }),
      'GET hf/accounts/opened': () => isNew,
      'GET symbols': () => [market],
      'GET market/allTickers': () => ({ time: exchangeTime, ticker: [{ symbol: 'SOL-USDT', last: '100', buy: '100', sell: '100' }] }),
      'GET market/stats': () => ({ time: exchangeTime, symbol: 'SOL-USDT', last: '100', buy: '100', sell: '100' }),
      'GET accounts': () =>
        book.balances().map(({ name, total, free, held }) => ({
          id: name,
          currency: name,
          type: isNew ? 'trade_hf' : 'trade',
          balance: total,
          available: free,
          holds: held,
        })),
      ...answers(book),
    }),
  });

/** Accounts that speak of orders at `root`, and find one by our id at `ourId`. */
const classicKucoin = (root: string, ourId: string, lists: (book: ExchangeBook) => Answers) =>
  kucoin('CLASSIC', root.startsWith('hf/'), (book) => {
    const stopOf = (id?: string) => listedStops(book).find((order) => order.id === id);
    return {
      [`POST ${root}`]: ({ clientOid, side, price, size, funds }) => ({
        orderId: book.place({ side: sideOf(side), price, quantity: size, money: funds, clientId: clientOid }).id,
      }),
      [`GET ${root}/:id`]: ({ id }) => plainRowOf(book.find(id)),
      [`GET ${ourId}/:id`]: ({ id }) => plainRowOf(book.find(undefined, id)),
      [`DELETE ${root}/:id`]: ({ id }) => rowIf(() => ({ orderId: id, cancelledOrderIds: [id] }), book.cancel(id)),
      'POST stop-order': ({ clientOid, side, type, price = null, size, stop, stopPrice }) => ({
        orderId: book.place({ side: sideOf(side), quantity: size, clientId: clientOid, words: { type, price, stop, stopPrice } }).id,
      }),
      'GET stop-order': (fields) => page(listedStops(book).map(stopRowOf), fields, fields['currentPage']),
      'GET stop-order/queryOrderByClientOid': ({ clientOid }) =>
        listedStops(book)
          .filter((order) => order.clientId === clientOid)
          .map(stopRowOf),
      'GET stop-order/:id': ({ id }) => rowIf(stopRowOf, stopOf(id)) ?? null,
      'DELETE stop-order/:id': ({ id }) => rowIf(() => ({ cancelledOrderIds: [id] }), book.cancel(stopOf(id)?.id)),
      ...lists(book),
    };
  });

const plainOrders = (book: ExchangeBook) => book.openOrders().filter((order) => !isStop(order));

/** Tells the open orders of one market, and which markets have some. */
export const kucoinAnswers = classicKucoin('hf/orders', 'hf/orders/client-order', (book) => ({
  'GET hf/orders/active/symbols': () => ({ symbols: plainOrders(book).length > 0 ? ['SOL-USDT'] : [] }),
  'GET hf/orders/done': ({ limit = '20' }) => ({
    lastId: 0,
    items: book
      .endedOrders()
      .filter((order) => !isStop(order))
      .slice(0, Math.min(Number(limit), 100))
      .map(rowOf),
  }),
  'GET hf/orders/active': ({ symbol }) => (symbol ? plainOrders(book).map(rowOf) : undefined),
}));

/** An account of the old kind tells all open orders in pages. */
export const oldKucoinAnswers = classicKucoin('orders', 'order/client-order', (book) => ({
  'GET orders'(fields) {
    const rows = (fields['status'] === 'active' ? plainOrders(book) : book.orders).map(rowOf);
    const oldRows = rows.map(({ active: isActive, ...row }) => ({ ...row, isActive }));
    return page(oldRows, fields, fields['currentPage']);
  },
}));

export const unifiedKucoinAnswers = kucoin('UNIFIED', true, (book) => ({
  'GET market/instrument': ({ tradeType }) => ({ tradeType, list: tradeType === 'SPOT' ? [unifiedMarket] : [] }),
  'GET market/ticker': () => ({ tradeType: 'SPOT', ts: exchangeTime, list: [{ symbol: 'SOL-USDT', lastPrice: '100' }] }),
  'GET unified/account/balance': () => {
    const currencies = book.balances().map(({ name, total, free, held }) => ({
      currency: name,
      equity: total,
      balance: total,
      available: free,
      hold: held,
      liability: '0',
    }));
    return { accountType: 'UNIFIED', ts: exchangeTime, accounts: [{ currencies }] };
  },
  'POST unified/order/place': ({ clientOid, side, price, size, sizeUnit }) => {
    const amount = { [sizeUnit === 'QUOTECCY' ? 'money' : 'quantity']: size };
    return { orderId: book.place({ side: sideOf(side), price, clientId: clientOid, ...amount }).id, tradeType: 'SPOT', clientOid };
  },
  'GET unified/order/open-list': (fields) =>
    fields['symbol'] ? page(book.openOrders().map(unifiedRowOf), fields, fields['pageNumber']) : undefined,
  'GET unified/order/history': (fields) => page(book.endedOrders().map(unifiedRowOf), fields, fields['pageNumber']),
  'GET unified/order/detail': ({ orderId, clientOid }) => rowIf(unifiedRowOf, book.find(orderId, clientOid)),
  'POST unified/order/cancel': ({ orderId }) => book.cancel(orderId) && { orderId, tradeType: 'SPOT' },
}));
