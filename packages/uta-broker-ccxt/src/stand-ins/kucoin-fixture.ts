import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { time, worthOf, sideOf, answering, type BookOrder, type OrderBook, type Fields, type Answers } from './order-book-fixture.ts';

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

const balance = (currency: string, amount: string) => ({
  id: currency,
  currency,
  type: 'trade_hf',
  balance: amount,
  available: amount,
  holds: '0',
});

export function kucoinAnswers(book: OrderBook) {
  const data: Answers = {
    'GET timestamp': () => time,
    'GET account/mode': () => ({ selfAccountMode: 'CLASSIC' }),
    'GET hf/accounts/opened': () => true,
    'GET symbols': () => [market],
    'GET market/allTickers': () => ({ time, ticker: [{ symbol: 'SOL-USDT', last: '100', buy: '100', sell: '100' }] }),
    'GET market/stats': () => ({ time, symbol: 'SOL-USDT', last: '100', buy: '100', sell: '100' }),
    'GET accounts': () => [balance('USDT', '1000'), balance('SOL', '2')],
    'POST hf/orders': ({ clientOid, side, price, size, funds }) => ({
      orderId: book.place({ side: sideOf(side), price, quantity: size, money: funds, clientId: clientOid }).id,
      clientOid,
    }),
    'GET hf/orders/active/symbols': () => ({ symbols: book.waiting().length > 0 ? ['SOL-USDT'] : [] }),
    'GET hf/orders/active': ({ symbol }) => (symbol ? book.waiting().map(rowOf) : undefined),
  };
  return (request: PeerRequest): unknown => {
    const path = request.url.pathname.replace(/^\/api\/(ua\/)?v\d\//, '');
    const [, clientId, id] = /^hf\/orders\/(?:client-order\/(\w+)|(\d+))$/.exec(path) ?? [];
    const order = book.find(id, clientId);
    if (clientId ?? id) {
      if (request.method === 'GET') return { code: '200000', data: order === undefined ? null : rowOf(order) };
      if (book.cancel(id) !== undefined) return { code: '200000', data: { orderId: id } };
      return { code: '400100', msg: 'order_not_exist_or_not_allow_to_cancel' };
    }
    const answer = answering(data, () => path, [])(request);
    return answer === undefined ? { code: '400100', msg: 'symbol is required' } : { code: '200000', data: answer };
  };
}
