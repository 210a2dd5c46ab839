import type { Exchange, Order } from 'ccxt';
import { errors } from '@corvask/uta-broker-ccxt/exchange-library.ts';
import { askByClientId, rawOrder, defaultFamily, type ExchangeFamily, type Params } from '../exchange-family.ts';

type KuCoin = Exchange & {
  isUTAEnabled: () => Promise<boolean>;
  privateGetHfOrdersActiveSymbols: (params: Params) => Promise<{ data: { symbols?: string[] | null } | null }>;
  privateGetStopOrder: (params: Params) => Promise<{ data: { items?: { symbol: string }[]; totalNum?: number | string } | null }>;
  fetchUtaOrdersByStatus: (status: string, symbol?: string, since?: number, limit?: number, params?: Params) => Promise<Order[]>;
};

const ordersPerPage = 50;

/** It has three kinds of accounts: unified ones, "hf", and those of the old kind. */
export const kucoin: ExchangeFamily = {
  ...defaultFamily,
  savedRequestsMs: 10_000,
  correctLibrary(exchange) {
    // For unified accounts the library misses the step of money, and forms no request. The amount was checked before.
    Object.assign(exchange, { marketOrderAmountToPrecision: (_symbol: string, amount: unknown) => String(amount) });
    const library = exchange as KuCoin;
    const listUnified = library.fetchUtaOrdersByStatus.bind(library);
    // The library has no list of their stops, and would give the other orders once more.
    library.fetchUtaOrdersByStatus = async (...asked) => (asked[4]?.['trigger'] === true ? [] : listUnified(...asked));
  },
  openOrderListParams: [{}, { trigger: true }],
  forgetsStops: true,
  stopParams: (stopLossPrice) => ({ stopLossPrice }), // under the usual name it waits for the price to rise or to fall as KuCoin likes
  missingTerms(order) {
    const { stop } = rawOrder(order);
    return { takesProfit: stop === (order.side === 'sell' ? 'entry' : 'loss') };
  },
  async fetchOrder(exchange, id, symbol, isConditional) {
    const order = await defaultFamily.fetchOrder(exchange, id, symbol, isConditional);
    // The library calls it cancelled, and KuCoin doesn't say which order it has become.
    if (rawOrder(order)['status'] === 'TRIGGERED') throw new errors.OrderNotFound(id);
    return order;
  },
  listsByMarket: true,
  fetchEndedOrders: (exchange, symbol, _perPage, params) =>
    exchange.fetchClosedOrders(symbol, undefined, ordersPerPage, { limit: 100, ...params }), // "hf" has another name for it
  async marketsWithOrders(exchange) {
    const library = exchange as KuCoin;
    if (await library.isUTAEnabled()) return undefined;
    if (library.options['hf'] !== true) return [undefined];
    const [{ data }, { data: stops }] = await Promise.all([
      library.privateGetHfOrdersActiveSymbols({ tradeType: 'TRADE' }),
      library.privateGetStopOrder({ tradeType: 'TRADE', pageSize: 500 }),
    ]);
    if (data?.symbols === undefined || stops?.items === undefined) throw new errors.BadResponse('KuCoin gave half an answer');
    if (Number(stops.totalNum) > stops.items.length) return undefined;
    const ids = new Set([...(data.symbols ?? []), ...stops.items.map(({ symbol }) => symbol)]);
    return [...ids].map((id) => library.safeSymbol(id, undefined, '-', 'spot'));
  },
  nextPageParams(page, number) {
    const [first] = page.map(rawOrder);
    if (first === undefined || page.length < ordersPerPage) return undefined;
    if (Object.hasOwn(first, 'sizeUnit')) return { pageNumber: number + 1 }; // unified
    return Object.hasOwn(first, 'active') ? undefined : { currentPage: number + 1 }; // "hf" tells all at once
  },
  fetchByClientId: askByClientId,
};
