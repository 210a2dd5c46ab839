// Only remembered: that nothing is told of a stop that has ended, and that two exits in one ("oco") hold their coins and are in neither list.
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import {
  exchangeTime,
  worthOf,
  isFilled,
  sideOf,
  answerByPath,
  type BookOrder,
  type ExchangeBook,
  type Fields,
  type Answers,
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
  avgPrice: isFilled(order) ? '100' : '0',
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

const usualAccount = { prices: {}, balances: { USDT: '1000', SOL: '2' } };

const page = (rows: Fields[], { pageSize = '50' }: Record<string, string>, number = '1') => {
  const size = Math.min(Number(pageSize), 500);
  return { pageSize: size, totalNum: rows.length, items: rows.slice((Number(number) - 1) * size, Number(number) * size) };
};

const pathOf = ({ url }: PeerRequest) => url.pathname.replace(/^\/api\/(ua\/)?v\d\//, '');
const unknownOrder = { code: '400100', msg: 'order_not_exist_or_not_allow_to_cancel' };

/** `data` are the answers of one kind of account; nothing is an order that isn't there. */
function kucoin(book: ExchangeBook, mode: string, isNew: boolean, data: Answers) {
  const answers: Answers = {
    'GET timestamp': () => exchangeTime,
    'GET account/mode': () => ({ selfAccountMode: mode }),
    'GET hf/accounts/opened': () => isNew,
    'GET symbols': () => [market],
    'GET market/allTickers': () => ({ time: exchangeTime, ticker: [{ symbol: 'SOL-USDT', last: '100', buy: '100', sell: '100' }] }),
    'GET market/stats': () => ({ time: exchangeTime, symbol: 'SOL-USDT', last: '100', buy: '100', sell: '100' }),
    'GET accounts': () =>
      book.balancesOf(book.account ?? usualAccount).map(({ name, total, free, held }) => ({
        id: name,
        currency: name,
        type: isNew ? 'trade_hf' : 'trade',
        balance: total,
        available: free,
        holds: held,
      })),
    ...data,
  };
  return (request: PeerRequest): unknown => {
    const answer = answerByPath(answers, pathOf, [])(request);
    return answer === undefined ? unknownOrder : { code: '200000', data: answer };
  };
}

/** Accounts that speak of orders at `root`, and find one by its number or by our id. */
function classicAnswers(book: ExchangeBook, root: string, ourId: string, lists: Answers) {
  const answer = kucoin(book, 'CLASSIC', root.startsWith('hf/'), {
    [`POST ${root}`]: ({ clientOid, side, price, size, funds }) => ({
      orderId: book.place({ side: sideOf(side), price, quantity: size, money: funds, clientId: clientOid }).id,
    }),
    'POST stop-order': ({ clientOid, side, type, price = null, size, stop, stopPrice }) => ({
      orderId: book.place({ side: sideOf(side), quantity: size, clientId: clientOid, words: { type, price, stop, stopPrice } }).id,
    }),
    'GET stop-order': (fields) => page(listedStops(book).map(stopRowOf), fields, fields['currentPage']),
    'GET stop-order/queryOrderByClientOid': ({ clientOid }) =>
      book
        .openOrders()
        .filter((order) => isStop(order) && order.clientId === clientOid)
        .map(stopRowOf),
    ...lists,
  });
  return (request: PeerRequest): unknown => {
    const path = pathOf(request);
    const [, stopId] = /^stop-order\/(\d+)$/.exec(path) ?? [];
    if (stopId !== undefined) {
      const stop = book.openOrders().find((order) => isStop(order) && order.id === stopId);
      if (request.method === 'GET') return { code: '200000', data: stop ? stopRowOf(stop) : null };
      return book.cancel(stop?.id) ? { code: '200000', data: { cancelledOrderIds: [stopId] } } : unknownOrder;
    }
    const clientId = path.startsWith(ourId) ? path.slice(ourId.length) : undefined;
    const id = /^\d+$/.test(path.slice(root.length + 1)) ? path.slice(root.length + 1) : undefined;
    if (clientId === undefined && id === undefined) return answer(request);
    const found = book.find(id, clientId);
    const order = found && isStop(found) ? undefined : found;
    if (request.method === 'GET') return { code: '200000', data: order === undefined ? null : rowOf(order) };
    return book.cancel(id) === undefined ? unknownOrder : { code: '200000', data: { orderId: id, cancelledOrderIds: [id] } };
  };
}

const plainOrders = (book: ExchangeBook) => book.openOrders().filter((order) => !isStop(order));

/** Tells the open orders of one market, and which markets have some. */
export const kucoinAnswers = (book: ExchangeBook) =>
  classicAnswers(book, 'hf/orders', 'hf/orders/client-order/', {
    'GET hf/orders/active/symbols': () => ({ symbols: plainOrders(book).length > 0 ? ['SOL-USDT'] : [] }),
    'GET hf/orders/active': ({ symbol }) => (symbol ? plainOrders(book).map(rowOf) : undefined),
  });

/** An account of the old kind tells all open orders in pages. */
export const oldKucoinAnswers = (book: ExchangeBook) =>
  classicAnswers(book, 'orders', 'order/client-order/', {
    'GET orders'(fields) {
      const rows = (fields['status'] === 'active' ? plainOrders(book) : book.orders).map(rowOf);
      const oldRows = rows.map(({ active: isActive, ...row }) => ({ ...row, isActive }));
      return page(oldRows, fields, fields['currentPage']);
    },
  });

export const unifiedKucoinAnswers = (book: ExchangeBook) =>
  kucoin(book, 'UNIFIED', true, {
    'GET market/instrument': ({ tradeType }) => ({ tradeType, list: tradeType === 'SPOT' ? [unifiedMarket] : [] }),
    'GET market/ticker': () => ({ tradeType: 'SPOT', ts: exchangeTime, list: [{ symbol: 'SOL-USDT', lastPrice: '100' }] }),
    'GET unified/account/balance': () => {
      const currencies = book.balancesOf(book.account ?? usualAccount).map(({ name, total, free, held }) => ({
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
    'GET unified/order/detail'({ orderId, clientOid }) {
      const order = book.find(orderId, clientOid);
      return order && unifiedRowOf(order);
    },
    'POST unified/order/cancel': ({ orderId }) => book.cancel(orderId) && { orderId, tradeType: 'SPOT' },
  });
