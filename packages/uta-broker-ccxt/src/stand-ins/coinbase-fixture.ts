/*
 * Describes Coinbase to standIn, which strips the root from a path, looks up the answer by method
 * and path, and hands it the request's fields. The answers read and change the one book, so an
 * order that is created shows up in the lists and in the balances. Small functions put the book's
 * orders, markets and balances into Coinbase's forms, and pageOf cuts the long lists. There is no
 * wrap, so what an answer gives is sent as it is.
 */
import {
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
 * The cursor is an offset written as text. Of 250 rows with the usual limit, cursor "100" gives
 * rows 100 to 199 and points to "200"; the page after that holds the last 50, with has_next false
 * and an empty cursor.
 */
function pageOf(all: Fields[], { cursor = '0', limit = '100' }: Record<string, string>) {
  const end = Number(cursor) + Math.min(Number(limit), 100);
  return { rows: all.slice(Number(cursor), end), has_next: end < all.length, cursor: end < all.length ? String(end) : '' };
}

/**
 * An order for 50 in money shows quote_size 50, filled_size 0.5 and filled_value 50. The words
 * come last because a stop is booked without a price: they replace the market type and
 * configuration that would follow from that.
 */
const rowOf = (order: BookOrder): Fields => ({
  order_id: order.id,
  product_id: order.pair ?? 'SOL-USDC',
  order_configuration:
    order.price === undefined
      ? { market_market_ioc: order.money === undefined ? { base_size: order.quantity } : { quote_size: order.money } }
      : { limit_limit_gtc: { base_size: order.quantity, limit_price: order.price, post_only: false } },
  side: order.side.toUpperCase(),
  client_order_id: order.clientId,
  status: { open: 'OPEN', filled: 'FILLED', cancelled: 'CANCELLED' }[order.status],
  time_in_force: order.price === undefined ? 'IMMEDIATE_OR_CANCEL' : 'GOOD_UNTIL_CANCELLED',
  created_time: new Date(order.time).toISOString(),
  filled_size: order.filled,
  average_filled_price: hasFill(order) ? '100' : '0',
  filled_value: worthOf(order),
  total_fees: '0',
  order_type: order.price === undefined ? 'MARKET' : 'LIMIT',
  ...order.words,
});

const idOf = (market: string) => market.replace('/', '-');

const marketTerms = {
  base_increment: '0.001',
  quote_increment: '0.01',
  price_increment: '0.01',
  base_min_size: '0.001',
  quote_min_size: '1',
  status: 'online',
  trading_disabled: false,
  product_type: 'SPOT',
};

const productOf = (market: string, price: string) => {
  const [base, quote] = market.split('/');
  return { ...marketTerms, product_id: idOf(market), price, base_currency_id: base, quote_currency_id: quote };
};

/**
 * The total isn't told, only its two parts: with 2 SOL and an open sale of 0.5, the available
 * balance is 1.5 and the hold 0.5.
 */
const wallet = ({ name: currency, free, held }: Balance) => ({
  uuid: currency,
  currency,
  available_balance: { value: free, currency },
  hold: { value: held, currency },
  type: 'ACCOUNT_TYPE_CRYPTO',
});

const notFoundText = 'order with this orderID was not found';

export const coinbaseAnswers = standIn({
  account: { prices: { 'SOL/USDC': '100' }, balances: { USDC: '1000', SOL: '2' } },
  root: /^\/(v2|api\/v3\/brokerage)\//,
  // Made anew for each request, since the body of a Response can be read only once.
  unknownOrder: () => errorResponse(404, { error: 'unknown', error_details: notFoundText, message: notFoundText }),
  otherwise: { data: [] },
  answers: (book) => ({
    'GET time': () => ({ data: { epoch: exchangeTime / 1000, iso: new Date(exchangeTime).toISOString() } }),
    'GET currencies': () => ({ data: [] }),
    'GET market/products': ({ product_type: type }) => ({ products: type === 'FUTURE' ? [] : book.tickers(productOf) }),
    'GET market/products/SOL-USDC/ticker': () => ({ trades: [{ price: '100', product_id: 'SOL-USDC' }], best_bid: '100', best_ask: '100' }),
    'GET transaction_summary': () => ({ fee_tier: {} }),
    'GET accounts'(fields) {
      const { rows: accounts, ...next } = pageOf(book.balances().map(wallet), fields);
      return { accounts, ...next };
    },
    'POST orders'({ client_order_id: clientId, product_id: pair, side, order_configuration: configuration }) {
      // The configuration is an object whose single key names the kind, such as limit_limit_gtc,
      // with the terms inside. An empty one gives an empty kind and no terms.
      const [[kind, configured] = ['', {} as Record<string, string>]] = Object.entries(
        configuration as unknown as Record<string, Record<string, string>>,
      );
      const { base_size: quantity, quote_size: money, limit_price: price } = configured;
      // A stop is booked with words in place of a price. The book lets an order with words wait,
      // whereas one with neither price, trigger price nor words fills at once.
      const words = kind.startsWith('stop_limit') ? { order_type: 'STOP_LIMIT', order_configuration: configuration } : undefined;
      const order = book.place({ pair, side: sideOf(side), ...(words ? { words } : { price }), quantity, money, clientId });
      return { success: true, success_response: { order_id: order.id, product_id: pair, side, client_order_id: clientId } };
    },
    'GET orders/historical/batch'({ order_status: status, ...fields }) {
      // Filtered after rowOf, because the request names the status in Coinbase's words, and before
      // pageOf, so that cursors count only matching orders.
      const all = book.orders.map(rowOf).filter((row) => !status || row['status'] === status);
      const { rows: orders, ...next } = pageOf(all.toReversed(), fields);
      return { orders, ...next };
    },
    'POST orders/batch_cancel': ({ order_ids: ids }) => ({
      results: [...(ids as unknown as string[])].map((id) => ({ success: book.cancel(id) !== undefined, order_id: id })),
    }),
    'GET orders/historical/:id': ({ id }) => rowIf((order) => ({ order: rowOf(order) }), book.find(id)),
  }),
});
