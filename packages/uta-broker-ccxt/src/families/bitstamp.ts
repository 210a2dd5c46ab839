import type { Order, Ticker } from 'ccxt';
import { Decimal } from 'decimal.js';
import { defaultFamily, rawOrder, type ExchangeFamily } from '../exchange-family.ts';

const tradesAtOnce = 1000;

/** What rests in the book sells for no less than the best offer, and buys for no more than the best bid. */
const isInBook = ({ side, price }: Order, { ask, bid }: Partial<Ticker> = {}): boolean =>
  side === 'sell' ? Number(price) >= (ask ?? Infinity) : Number(price) <= (bid ?? 0);

/** Asked for one order, it tells what became of it. The side and the price stand in the list of those that wait. */
export const bitstamp: ExchangeFamily = {
  ...defaultFamily,
  savedRequestsMs: 20_000,
  readsNoCurrencies: true,
  dollarCoins: ['USD', 'USDC', 'USDT'],
  correctLibrary(exchange) {
    const listOpen = exchange.fetchOpenOrders.bind(exchange);
    // Neither Bitstamp's list nor the library tells a stop, which the owner may have placed there, from a limit order.
    exchange.fetchOpenOrders = async (...asked) => {
      const orders = await listOpen(...asked);
      const tickers: Partial<Record<string, Ticker>> = orders.length === 0 ? {} : await exchange.fetchTickers().catch(() => ({}));
      return orders.map((order) => ({ ...order, type: isInBook(order, tickers[order.symbol ?? '']) ? 'limit' : 'limit or stop' }));
    };
  },
  // What neither waits nor has traded was cancelled as a whole.
  async fetchUnfilled(exchange, symbol, cancelled) {
    const [waiting, trades] = await Promise.all([
      exchange.fetchOpenOrders(symbol),
      exchange.fetchMyTrades(symbol, undefined, tradesAtOnce),
    ]);
    const others = new Set([...waiting.map(({ id }) => id), ...trades.map(({ order }) => order)]);
    const oldest = trades.length < tradesAtOnce ? -Infinity : Math.min(...trades.map(({ timestamp }) => timestamp!));
    return cancelled
      .filter(({ id, timestamp }) => !others.has(id) && (timestamp ?? 0) > oldest)
      .map((order) => ({ ...order, status: 'canceled', filled: 0 }));
  },
  async fetchOrder(exchange, id, symbol) {
    const order = await exchange.fetchOrder(id, symbol);
    const { amount_remaining: rest = '0' } = rawOrder(order) as { amount_remaining?: string };
    const amount = new Decimal(rest).add(order.filled ?? 0).toFixed() as never;
    if (order.status !== 'open') return { ...order, amount };
    const listed = (await exchange.fetchOpenOrders(symbol)).find((waiting) => waiting.id === id);
    return { ...order, ...(listed && { side: listed.side, type: listed.type, price: listed.price }), amount };
  },
};
