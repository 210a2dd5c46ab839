/*
 * Describes Crypto.com's exchange to standIn, which finds the answer by method and path and passes
 * it the request's fields. Creating and cancelling change the shared book, and the lists, details
 * and balances are read from it afterwards. What an answer gives is put in the envelope of wrap,
 * while nothing at all, as for an unknown order, leads to unknownOrder instead.
 */
import {
  coinFeeOf,
  errorResponse,
  exchangeTime,
  hasFill,
  rowIf,
  sideOf,
  standIn,
  worthOf,
  type Balance,
  type BookOrder,
  type Fields,
} from './exchange-book-fixture.ts';

/**
 * An order for a notional of 50 has no quantity of its own, so it shows the 0.5 that filled. For a
 * stop, the words at the end replace the order type and the ref_price of 0.
 */
const rowOf = (order: BookOrder): Fields => ({
  order_id: order.id,
  client_oid: order.clientId,
  order_type: order.price === undefined ? 'MARKET' : 'LIMIT',
  time_in_force: 'GOOD_TILL_CANCEL',
  side: order.side.toUpperCase(),
  exec_inst: [],
  quantity: order.quantity ?? order.filled,
  ...(order.price !== undefined && { limit_price: order.price }),
  avg_price: hasFill(order) ? '100' : '0',
  trigger_price: '0',
  ref_price: '0',
  cumulative_quantity: order.filled,
  cumulative_value: worthOf(order),
  cumulative_fee: coinFeeOf(order),
  fee_instrument_name: order.side === 'buy' ? 'SOL' : 'USDT',
  status: { open: 'ACTIVE', filled: 'FILLED', cancelled: 'CANCELED' }[order.status],
  instrument_name: order.pair ?? 'SOL_USDT',
  create_time: order.time,
  update_time: order.time,
  ...order.words,
});

const idOf = (market: string) => market.replace('/', '_');

const steps = { price_tick_size: '0.01', qty_tick_size: '0.001', tradable: true };
/**
 * Handed to the book's markets, which also lists a market that has no price at the moment; the
 * tickers leave such a one out.
 */
const instrumentOf = (market: string, base: string, quote: string) => ({
  symbol: idOf(market),
  inst_type: 'CCY_PAIR',
  base_ccy: base,
  quote_ccy: quote,
  ...steps,
});

/**
 * The quantity includes what is reserved: 2 SOL with an open sale of 0.5 show as 2 and 0.5, not as
 * 1.5 and 0.5.
 */
const balanceRowOf = ({ name, total, held }: Balance) => ({
  instrument_name: name,
  quantity: total,
  reserved_qty: held,
  market_value: '0',
});

/** Asked for prices, it takes one market or none. */
export const cryptocomAnswers = standIn({
  account: { prices: { 'SOL/USDT': '100' }, balances: { USDT: '1000', SOL: '2' } },
  root: /^\/exchange\/v1\//,
  // Repeats the envelope's id and method itself, because standIn doesn't pass this answer through
  // wrap.
  unknownOrder: (method) => errorResponse(400, { id: 1, method, code: 316, message: 'NO_ACTIVE_ORDER' }),
  wrap: (result, method) => ({ id: 1, method, code: 0, result }),
  answers: (book) => ({
    'GET public/get-instruments': () => ({ data: book.markets(instrumentOf) }),
    'GET public/get-tickers': ({ instrument_name: id }) => ({
      data: book
        .tickers((market, price) => ({ i: idOf(market), a: price, b: price, k: price, t: exchangeTime }))
        .filter(({ i }) => !id || i === id),
    }),
    'POST private/get-currency-networks': () => ({ currency_map: {} }),
    'POST private/user-balance': () => ({
      data: [{ instrument_name: 'USD', position_balances: book.balances().map(balanceRowOf) }],
    }),
    'POST private/create-order'({
      instrument_name: pair,
      type,
      ref_price: trigger,
      side,
      price,
      quantity,
      notional,
      client_oid: clientId,
    }) {
      // With a ref_price the order gets words, which make the book keep it open even without a
      // price. A market order without one fills at once, by its quantity or its notional.
      const order = book.place({
        pair,
        words: trigger ? { order_type: type, ref_price: trigger } : undefined,
        side: sideOf(side),
        price,
        quantity,
        money: notional,
        clientId,
      });
      // Taken from the booked order, so it is an empty text when the request named no client_oid.
      return { order_id: order.id, client_oid: order.clientId };
    },
    'POST private/get-open-orders': () => ({ data: book.openOrders().map(rowOf) }),
    'POST private/get-order-history': () => ({
      data: book.endedOrders().slice(0, 100).map(rowOf),
    }),
    'POST private/get-order-detail': ({ order_id: id }) => rowIf(rowOf, book.find(id)),
    'POST private/cancel-order': ({ order_id: id }) => book.cancel(id) && { order_id: id },
  }),
});
