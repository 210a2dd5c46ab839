import { errors } from '@corvask/uta-broker-ccxt/exchange-library.ts';
import { rawOrder, nonEmptyText, defaultFamily, type ExchangeFamily } from '../exchange-family.ts';

export const kraken: ExchangeFamily = {
  ...defaultFamily,
  // What earns interest as "BTC.F" can be traded at once. Other endings mean that it is tied up: "ETH.S", "DOT28.S", "USD.HOLD".
  balanceOf(name, isCoin) {
    const [base = name, ending] = name.split('.', 2);
    const coin = isCoin(base) ? base : base.replace(/\d+$/, '');
    return { coin: coin === 'ETH2' ? 'ETH' : coin, isFree: ending === undefined ? base !== 'ETH2' : ending === 'F' };
  },
  numbersRequests: true,
  async fetchByClientId(exchange, id, symbol) {
    for (const list of ['fetchOpenOrders', 'fetchClosedOrders'] as const) {
      const orders = await exchange[list](symbol, undefined, undefined, { clientOrderId: id });
      const order = orders.find(({ clientOrderId }) => clientOrderId === id);
      if (order !== undefined) return order;
    }
    throw new errors.OrderNotFound(id);
  },
  missingTerms: (order) => ({ isQuantityMoney: nonEmptyText(rawOrder(order)['oflags'])?.split(',').includes('viqc') === true }),
};
