import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import {
  time,
  isFilled,
  worthOf,
  sideOf,
  fieldsOf,
  answering,
  type BookOrder,
  type OrderBook,
  type Fields,
  type Answers,
} from './order-book-fixture.ts';

const rowOf = (order: BookOrder): Fields => ({
  refid: null,
  userref: null,
  cl_ord_id: order.clientId,
  status: { open: 'open', filled: 'closed', cancelled: 'canceled' }[order.status],
  opentm: order.time / 1000,
  descr: {
    pair: 'SOLUSD',
    type: order.side,
    ordertype: order.price === undefined ? 'market' : 'limit',
    price: order.price ?? '0',
    price2: '0',
  },
  vol: order.money ?? order.quantity,
  vol_exec: order.filled,
  cost: worthOf(order),
  fee: '0',
  price: isFilled(order) ? '100' : '0',
  stopprice: '0',
  limitprice: '0',
  oflags: order.money === undefined ? 'fciq' : 'viqc,fciq',
});

const table = (orders: BookOrder[]) => Object.fromEntries(orders.map((order) => [order.id, rowOf(order)]));
const only = (orders: BookOrder[], clientId?: string) => orders.filter((order) => !clientId || order.clientId === clientId);

const pair = {
  altname: 'SOLUSD',
  wsname: 'SOL/USD',
  base: 'SOL',
  quote: 'ZUSD',
  pair_decimals: 2,
  lot_decimals: 3,
  ordermin: '0.01',
  status: 'online',
};

export function krakenAnswers(book: OrderBook) {
  let lastNonce = 0;
  const results: Answers = {
    'GET Time': () => ({ unixtime: time / 1000 }),
    'GET Assets': () => ({ ZUSD: { altname: 'USD', decimals: 4 }, SOL: { altname: 'SOL', decimals: 10 } }),
    'GET AssetPairs': () => ({ SOLUSD: pair }),
    'GET Ticker': () => ({ SOLUSD: { a: ['100', '1', '1'], b: ['100', '1', '1'], c: ['100', '1'] } }),
    'POST BalanceEx': () => ({ ZUSD: { balance: '1000', hold_trade: '0' }, SOL: { balance: '2', hold_trade: '0' } }),
    'POST AddOrder'({ type, ordertype, price, volume, oflags = '', cl_ord_id: clientId }) {
      const isMoney = oflags.split(',').includes('viqc');
      const order = book.place({ side: sideOf(type), price, clientId, [isMoney ? 'money' : 'quantity']: volume });
      return { descr: { order: `${type} ${volume} SOLUSD @ ${ordertype} ${price ?? ''}`.trim() }, txid: [order.id] };
    },
    'POST OpenOrders': ({ cl_ord_id: clientId }) => ({ open: table(only(book.waiting(), clientId)) }),
    'POST ClosedOrders': ({ cl_ord_id: clientId }) => ({
      closed: table(
        only(
          book.orders.filter(({ status }) => status !== 'open'),
          clientId,
        ).slice(-50),
      ),
    }),
    'POST QueryOrders': ({ txid }) => (book.find(txid) === undefined ? undefined : table([book.find(txid)!])),
    'POST CancelOrder': ({ txid }) => (book.cancel(txid) === undefined ? undefined : { count: 1 }),
  };
  return (request: PeerRequest): unknown => {
    const nonce = Number(fieldsOf(request)['nonce'] ?? Infinity);
    if (nonce <= lastNonce) return { error: ['EAPI:Invalid nonce'] };
    if (request.method === 'POST') lastNonce = nonce;
    const result = answering(results, ({ url }) => url.pathname.split('/').at(-1)!, undefined)(request);
    return result === undefined ? { error: ['EOrder:Unknown order'] } : { error: [], result };
  };
}
