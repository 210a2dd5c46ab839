import { errors } from '@corvask/uta-broker-ccxt/exchange-library.ts';
import { Decimal } from 'decimal.js';
import { defaultFamily, findInLists, type ExchangeFamily } from '../exchange-family.ts';

const orderLists = ['fetchOpenOrders', 'fetchClosedOrders'] as const;

export const bitfinex: ExchangeFamily = {
  ...defaultFamily,
  savedRequestsMs: 30_000,
  correctLibrary(exchange) {
    const { exact, broad } = exchange.exceptions as Record<'exact' | 'broad', Record<string, unknown>>;
    // Most refusals have this code, and not only those of a key.
    delete exact['10001'];
    broad['permission invalid'] = errors.PermissionDenied;
  },
  isRefusal: (answer) => Array.isArray(answer) && answer[0] === 'error',
  readsNoCurrencies: true,
  dollarCoins: ['USD', 'USDT', 'USDC'],
  numbersRequests: true,
  trailParams: {},
  missingTerms(order) {
    const [type, distance] = [8, 18].map((place) => (order.info as unknown[])[place]);
    return { trail: String(type).endsWith('TRAILING STOP') ? { auxPrice: new Decimal(String(distance)) } : undefined };
  },
  clientIdOf: (id) => String(Number.parseInt(id.slice(0, 11), 16)), // it takes whole numbers of 45 bits
  clientIdParams: (id) => ({ clientOrderId: Number(id) }),
  // The library asks for those that wait only.
  fetchOrder: (exchange, id, symbol) => findInLists(exchange, symbol, [...orderLists], [{ id: [Number(id)] }], (order) => order.id === id),
  fetchOrders: async (exchange, ids) =>
    (
      await Promise.all(
        orderLists.map((list) => exchange[list](undefined, undefined, undefined, { id: ids.map(Number), limit: ids.length })),
      )
    ).flat(),
};
