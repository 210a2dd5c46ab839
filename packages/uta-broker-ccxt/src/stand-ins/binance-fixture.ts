import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import {
  time,
  worthOf,
  sideOf,
  refused,
  answering,
  type BookOrder,
  type OrderBook,
  type Fields,
  type Answers,
} from './order-book-fixture.ts';

const binanceStatus = { open: 'NEW', filled: 'FILLED', cancelled: 'CANCELED' };

/** MEXC speaks alike. */
export function binanceLike(book: OrderBook, market: Fields, rowOf: (order: BookOrder) => Fields, unknownOrder: Fields) {
  const orderOr = (order: BookOrder | undefined) => (order === undefined ? refused(400, unknownOrder) : rowOf(order));
  const answers: Answers = {
    'GET time': () => ({ serverTime: time }),
    'GET exchangeInfo': () => ({
      symbols: [{ symbol: 'SOLUSDT', baseAsset: 'SOL', quoteAsset: 'USDT', isSpotTradingAllowed: true, ...market }],
    }),
    'GET account': () => ({
      balances: [
        { asset: 'USDT', free: '1000', locked: '0' },
        { asset: 'SOL', free: '2', locked: '0' },
      ],
    }),
    'GET ticker/24hr': ({ symbol }) => (symbol ? { symbol, lastPrice: '100' } : [{ symbol: 'SOLUSDT', lastPrice: '100' }]),
    'POST order': ({ side, price, quantity, quoteOrderQty, newClientOrderId }) =>
      rowOf(book.place({ side: sideOf(side), price, quantity, money: quoteOrderQty, clientId: newClientOrderId })),
    'GET order': ({ orderId, origClientOrderId }) => orderOr(book.find(orderId, origClientOrderId)),
    'DELETE order': ({ orderId }) => orderOr(book.cancel(orderId)),
    'GET openOrders': () => book.waiting().map(rowOf),
    'GET allOrders': () => book.orders.map(rowOf),
  };
  return answers;
}

export const binanceRow = (order: BookOrder): Fields => ({
  symbol: 'SOLUSDT',
  orderId: Number(order.id),
  orderListId: -1,
  clientOrderId: order.clientId,
  price: order.price ?? '0.00000000',
  origQty: order.quantity ?? order.filled,
  executedQty: order.filled,
  cummulativeQuoteQty: worthOf(order),
  status: binanceStatus[order.status],
  timeInForce: 'GTC',
  type: order.price === undefined ? 'MARKET' : 'LIMIT',
  side: order.side.toUpperCase(),
  stopPrice: '0.00000000',
  time: order.time,
  updateTime: order.time,
  isWorking: true,
});

const isOfCoins = ({ url }: PeerRequest) => url.pathname.startsWith('/api/v3/');

export function binanceAnswers(book: OrderBook) {
  const filters = [
    { filterType: 'PRICE_FILTER', tickSize: '0.01' },
    { filterType: 'LOT_SIZE', minQty: '0.001', stepSize: '0.001' },
  ];
  const market = { status: 'TRADING', permissions: ['SPOT'], orderTypes: ['LIMIT', 'MARKET'], filters };
  const answers = binanceLike(book, market, binanceRow, { code: -2013, msg: 'Order does not exist.' });
  return answering(answers, (request) => (isOfCoins(request) ? request.url.pathname.slice('/api/v3/'.length) : ''), []);
}
