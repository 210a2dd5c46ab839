// In the forms that the library's source records of its answers. Only remembered: our id in its answers, and the status of refusals.
import { Decimal } from 'decimal.js';
import { errorResponse, exchangeTime, rowIf, sideOf, standIn, worthOf, type BookOrder, type Fields } from './exchange-book-fixture.ts';

/**
 * Joined by a dash, SOL-EUR for SOL/EUR. Orders keep their market in this form, as it was sent.
 */
const idOf = (market: string) => market.replace('/', '-');
const marketTerms = { status: 'trading', tickSize: '0.01', quantityDecimals: '3', notionalDecimals: '2' };

/**
 * What remains is reckoned in decimals: 2 ordered and 0.5 filled leave 1.5. A market order has no
 * price field at all. The words come last, so that a stop tells its own orderType in place of
 * market or limit.
 */
const rowOf = (order: BookOrder): Fields => ({
  orderId: order.id,
  clientOrderId: order.clientId,
  market: order.pair ?? 'SOL-EUR',
  created: order.time,
  updated: order.time,
  status: { open: 'new', filled: 'filled', cancelled: 'canceled' }[order.status],
  side: order.side,
  orderType: order.price === undefined ? 'market' : 'limit',
  amount: order.quantity,
  amountRemaining: new Decimal(order.quantity ?? 0).sub(order.filled).toFixed(),
  ...(order.price !== undefined && { price: order.price }),
  filledAmount: order.filled,
  filledAmountQuote: worthOf(order),
  feePaid: '0',
  feeCurrency: 'EUR',
  fills: [],
  timeInForce: 'GTC',
  ...order.words,
});

/** Sells nearly every coin for euros only. */
export const bitvavoAnswers = standIn({
  account: { prices: { 'SOL/EUR': '100', 'USDC/EUR': '0.8' }, balances: { EUR: '1000', SOL: '2' } },
  root: /^\/v2\//,
  unknownOrder: () => errorResponse(404, { errorCode: 240, error: 'No order found.' }),
  // Each handler works on the one book passed in here, so what is placed shows up in the lists and
  // can be found or cancelled by its id.
  answers: (book) => ({
    'GET time': () => ({ time: exchangeTime }),
    'GET markets': () => book.markets((market, base, quote) => ({ ...marketTerms, market: idOf(market), base, quote })),
    'GET ticker/24h'({ market: id }) {
      const tickers = book.tickers((market, last) => ({ market: idOf(market), last }));
      // One object if a market is named, a list if none is. The id is compared in its form with a
      // dash.
      return id ? tickers.find(({ market }) => market === id) : tickers;
    },
    'GET balance': () => book.balances().map(({ name, free, held }) => ({ symbol: name, available: free, inOrder: held })),
    'POST order'({
      market: pair,
      side,
      orderType,
      price,
      amount,
      triggerAmount,
      triggerType,
      triggerReference,
      clientOrderId,
      operatorId,
    }) {
      // Checked before anything reaches the book, so a refused request leaves no order behind. The
      // same holds for a stop without its trigger.
      if (!operatorId) return errorResponse(400, { errorCode: 203, error: 'operatorId parameter is required.' });
      // Takes in every kind that begins with stopLoss, with a limit or without. An order without a
      // type is no stop.
      const isStop = orderType?.startsWith('stopLoss') === true;
      if (isStop && !(triggerAmount && triggerType && triggerReference)) {
        return errorResponse(400, { errorCode: 203, error: 'triggerAmount parameter is required.' });
      }
      // The trigger is told under two names, triggerPrice and triggerAmount, though only the
      // second is sent. A plain order has no words, and spreading undefined over its row changes
      // nothing.
      const words = isStop ? { orderType, triggerPrice: triggerAmount, triggerAmount, triggerType, triggerReference } : undefined;
      return rowOf(book.place({ pair, side: sideOf(side), price, quantity: amount, clientId: clientOrderId, words }));
    },
    'GET order': ({ orderId, clientOrderId }) => rowIf(rowOf, book.find(orderId, clientOrderId)),
    'DELETE order': ({ orderId }) => book.cancel(orderId) && { orderId },
    'GET orders': () => book.orders.toReversed().slice(0, 500).map(rowOf),
    'GET ordersOpen': () => book.openOrders().map(rowOf),
  }),
});
