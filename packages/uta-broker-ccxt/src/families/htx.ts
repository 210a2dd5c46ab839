import { askByClientId, defaultFamily, nextPageBelowOldest, rawOrder, type ExchangeFamily } from '../exchange-family.ts';

export const htx: ExchangeFamily = {
  ...defaultFamily,
  options: { fetchMarkets: { types: { linear: false, inverse: false } } },
  readsNoCurrencies: true,
  correctLibrary(exchange) {
    // Money that is spent has the steps of the coin that it buys.
    Object.assign(exchange, { costToPrecision: exchange.amountToPrecision.bind(exchange) });
  },
  remembersForMs: 2 * 60 * 60_000,
  ordersPerPage: 500,
  nextPageParams(...page) {
    const next = nextPageBelowOldest('from', 'id')(...page);
    return next && { ...next, direct: 'next' };
  },
  fetchEndedOrders: (exchange, symbol) => exchange.fetchOrders(symbol, undefined, 100), // more are refused
  fetchByClientId: askByClientId,
  missingTerms(order) {
    const { type, operator } = rawOrder(order);
    return { isQuantityMoney: type === 'buy-market', takesProfit: operator === (order.side === 'sell' ? 'gte' : 'lte') };
  },
};
