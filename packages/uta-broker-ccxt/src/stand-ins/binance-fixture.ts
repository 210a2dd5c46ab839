/*
 * Answers requests in the form of Binance's spot API from a book of orders held in memory.
 * Handlers turn the sent fields into calls on that book, and what it returns goes through one
 * function that makes the rows. What differs between exchanges of this form comes in as
 * parameters: terms for each market, additions to each row, and an answer for the rest.
 */
import { errorResponse, exchangeTime, sideOf, standIn, worthOf, type BookOrder, type Fields } from './exchange-book-fixture.ts';

const binanceStatus = { open: 'NEW', filled: 'FILLED', cancelled: 'CANCELED' };

const idOf = (market: string) => market.replace('/', '');

/**
 * The words of an order come last, so a stop placed without a price tells its own type and
 * stopPrice, not MARKET and zeros.
 */
const rowOf = (order: BookOrder): Fields => ({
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

/** MEXC speaks alike, in other terms. */
export function binanceLike(terms: Fields, rowTerms: (order: BookOrder) => Fields, otherwise: unknown) {
  // The terms of the exchange win over the common row, even over an order's words. An order that
  // was not found stays undefined and never becomes a half-empty row.
  const tell = (order: BookOrder | undefined) => order && { ...rowOf(order), ...rowTerms(order) };
  return standIn({
    account: { prices: { 'SOL/USDT': '100' }, balances: { USDT: '1000', SOL: '2' } },
    root: /^\/api\/v3\//,
    unknownOrder: () => errorResponse(400, { code: -2013, msg: 'Order does not exist.' }),
    otherwise,
    answers(book) {
      const isRestricted = (market: string) => book.account?.restricted?.includes(market) === true;
      return {
        'GET time': () => ({ serverTime: exchangeTime }),
        'GET exchangeInfo': () => ({
          symbols: book.markets((market, baseAsset, quoteAsset) => {
            // Which groups Europeans are in is only remembered.
            const permissionSets = [[isRestricted(market) ? 'TRD_GRP_002' : 'SPOT', 'TRD_GRP_004']];
            // The account below has SPOT and TRD_GRP_005. A restricted market offers TRD_GRP_002
            // and TRD_GRP_004, so they share nothing, though its status and other terms look like
            // those of any market.
            return { symbol: idOf(market), baseAsset, quoteAsset, isSpotTradingAllowed: true, permissionSets, ...terms };
          }),
        }),
        'GET account': () => ({
          permissions: ['SPOT', 'TRD_GRP_005'],
          balances: book.balances().map(({ name, free, held }) => ({ asset: name, free, locked: held })),
        }),
        'GET ticker/24hr'({ symbol }) {
          const tickers = book.tickers((market, lastPrice) => ({ symbol: idOf(market), lastPrice }));
          return symbol ? tickers.find((ticker) => ticker.symbol === symbol) : tickers;
        },
        'POST order'({ symbol: pair = '', type, stopPrice, trailingDelta, side, price, quantity, quoteOrderQty, newClientOrderId }) {
          // The request names SOLUSDT where the account's list has SOL/USDT, so the markets are
          // searched for one that is restricted and has this id. Refused before the book is
          // touched, so no order remains.
          if (book.markets((market) => isRestricted(market) && idOf(market) === pair).includes(true))
            return errorResponse(400, { code: -2010, msg: 'This symbol is not permitted for this account.' });
          // A price is added only if one was sent. An undefined one would replace the zeros of the
          // row when the words are spread over it.
          const words = type?.startsWith('STOP') ? { type, stopPrice, trailingDelta, ...(price && { price }) } : undefined;
          return tell(book.place({ pair, side: sideOf(side), price, words, quantity, money: quoteOrderQty, clientId: newClientOrderId }));
        },
        'GET order': ({ orderId, origClientOrderId }) => tell(book.find(orderId, origClientOrderId)),
        'DELETE order': ({ orderId }) => tell(book.cancel(orderId)),
        'GET openOrders': () => book.openOrders().map(tell),
        'GET allOrders': () => book.orders.map(tell),
      };
    },
  });
}

const filters = [
  { filterType: 'PRICE_FILTER', tickSize: '0.01' },
  { filterType: 'LOT_SIZE', minQty: '0.001', stepSize: '0.001' },
];
const orderTypes = ['LIMIT', 'MARKET', 'STOP_LOSS', 'STOP_LOSS_LIMIT'];

export const binanceAnswers = binanceLike({ status: 'TRADING', permissions: ['SPOT'], orderTypes, filters }, () => ({}), []);
