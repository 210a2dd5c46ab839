import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import {
  coinsOf,
  tickersOf,
  exchangeTime,
  worthOf,
  sideOf,
  errorResponse,
  answerByPath,
  type AccountAtExchange,
  type BookOrder,
  type ExchangeBook,
  type Fields,
  type Answers,
} from './exchange-book-fixture.ts';

const binanceStatus = { open: 'NEW', filled: 'FILLED', cancelled: 'CANCELED' };

const idOf = (market: string) => market.replace('/', '');
const usualAccount: AccountAtExchange = { prices: { 'SOL/USDT': '100' }, balances: { USDT: '1000', SOL: '2' } };

/** MEXC speaks alike. */
export function binanceLike(book: ExchangeBook, terms: Fields, rowOf: (order: BookOrder) => Fields, unknownOrder: Fields) {
  const account = book.account ?? usualAccount;
  const orderOr = (order: BookOrder | undefined) => (order === undefined ? errorResponse(400, unknownOrder) : rowOf(order));
  const answers: Answers = {
    'GET time': () => ({ serverTime: exchangeTime }),
    'GET exchangeInfo': () => ({
      symbols: Object.keys(account.prices).map((market) => {
        const [baseAsset, quoteAsset] = coinsOf(market);
        // Which groups Europeans are in is only remembered.
        const permissionSets = [[account.restricted?.includes(market) ? 'TRD_GRP_002' : 'SPOT', 'TRD_GRP_004']];
        return { symbol: idOf(market), baseAsset, quoteAsset, isSpotTradingAllowed: true, permissionSets, ...terms };
      }),
    }),
    'GET account': () => ({
      permissions: ['SPOT', 'TRD_GRP_005'],
      balances: book.balancesOf(account).map(({ name, free, held }) => ({ asset: name, free, locked: held })),
    }),
    'GET ticker/24hr'({ symbol }) {
      const tickers = tickersOf(account, (market, lastPrice) => ({ symbol: idOf(market), lastPrice }));
      return symbol ? tickers.find((ticker) => ticker.symbol === symbol) : tickers;
    },
    'POST order': ({ symbol: pair = '', type, stopPrice, trailingDelta, side, price, quantity, quoteOrderQty, newClientOrderId }) =>
      account.restricted?.map(idOf).includes(pair)
        ? errorResponse(400, { code: -2010, msg: 'This symbol is not permitted for this account.' })
        : rowOf(
            book.place({
              pair,
              side: sideOf(side),
              price,
              words: type?.startsWith('STOP') ? { type, stopPrice, trailingDelta, ...(price && { price }) } : undefined,
              quantity,
              money: quoteOrderQty,
              clientId: newClientOrderId,
            }),
          ),
    'GET order': ({ orderId, origClientOrderId }) => orderOr(book.find(orderId, origClientOrderId)),
    'DELETE order': ({ orderId }) => orderOr(book.cancel(orderId)),
    'GET openOrders': () => book.openOrders().map(rowOf),
    'GET allOrders': () => book.orders.map(rowOf),
  };
  return answers;
}

export const binanceRow = (order: BookOrder): Fields => ({
  symbol: order.pair ?? 'SOLUSDT',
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
  ...order.words,
});

const isOfCoins = ({ url }: PeerRequest) => url.pathname.startsWith('/api/v3/');

export function binanceAnswers(book: ExchangeBook) {
  const filters = [
    { filterType: 'PRICE_FILTER', tickSize: '0.01' },
    { filterType: 'LOT_SIZE', minQty: '0.001', stepSize: '0.001' },
  ];
  const market = { status: 'TRADING', permissions: ['SPOT'], orderTypes: ['LIMIT', 'MARKET', 'STOP_LOSS', 'STOP_LOSS_LIMIT'], filters };
  const answers = binanceLike(book, market, binanceRow, { code: -2013, msg: 'Order does not exist.' });
  return answerByPath(answers, (request) => (isOfCoins(request) ? request.url.pathname.slice('/api/v3/'.length) : ''), []);
}
