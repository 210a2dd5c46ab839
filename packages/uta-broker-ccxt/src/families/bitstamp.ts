import { Decimal } from 'decimal.js';
import { defaultFamily, rawOrder, type ExchangeFamily } from '../exchange-family.ts';

/** Asked for one order, it tells what became of it. The side and the price stand in the list of those that wait. */
export const bitstamp: ExchangeFamily = {
  ...defaultFamily,
  readsNoCurrencies: true,
  dollarCoins: ['USD', 'USDC', 'USDT'],
  async fetchOrder(exchange, id, symbol) {
    const order = await exchange.fetchOrder(id, symbol);
    const { amount_remaining: rest = '0' } = rawOrder(order) as { amount_remaining?: string };
    const amount = new Decimal(rest).add(order.filled ?? 0).toFixed() as never;
    if (order.status !== 'open') return { ...order, amount };
    const listed = (await exchange.fetchOpenOrders(symbol)).find((waiting) => waiting.id === id);
    return { ...order, ...(listed && { side: listed.side, type: listed.type, price: listed.price }), amount };
  },
};
