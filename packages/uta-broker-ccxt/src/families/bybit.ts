import type { Exchange, Order } from 'ccxt';
import {
  findInLists,
  isOwnId,
  nextPageByCursor,
  oneWallet,
  positivePrice,
  rawOrder,
  nonEmptyText,
  watchedPriceIn,
  type ExchangeFamily,
  type Params,
  defaultFamily,
} from '../exchange-family.ts';

const marketLists = [{ type: 'spot' }, { type: 'swap', settleCoin: 'USDT' }, { type: 'swap', settleCoin: 'USDC' }];

/** By its documents Bybit tells orders of every kind unless it is asked for one; some accounts hear of waiting stops only when asked. */
const orderKinds = [{}, { trigger: true }];

/** The newest orders are in one list, all others in another. */
function fetchFromLists(exchange: Exchange, symbol: string, id: Params, isConditional: boolean): Promise<Order> {
  const queries = (isConditional ? orderKinds.toReversed() : orderKinds).map((kind) => ({ ...id, ...kind }));
  return findInLists(exchange, symbol, ['fetchOpenOrders', 'fetchCanceledAndClosedOrders'], queries);
}

const weekMs = 7 * 24 * 60 * 60_000;
const weeksBack = 13;

/** Unless it is asked for another time, and for a week at most, Bybit tells what has ended within the last seven days. */
const earlierTimes = (now: number) =>
  Array.from({ length: weeksBack }, (_, week) => {
    const endTime = now - (week + 1) * weekMs;
    return { startTime: endTime - weekMs, endTime };
  });

function fetchOldOrder(exchange: Exchange, id: string, symbol: string, now: number): Promise<Order> {
  const queries = earlierTimes(now).flatMap((time) => orderKinds.map((kind) => ({ orderId: id, ...time, ...kind })));
  return findInLists(exchange, symbol, ['fetchCanceledAndClosedOrders'], queries);
}

/** Whether a stop waits for the last price, the mark price or that of an index. Orders of coins may say UNKNOWN. */
const watchedPriceOf = (stop: Order): string => {
  const { triggerBy } = rawOrder(stop);
  return triggerBy === 'MarkPrice' || triggerBy === 'IndexPrice' ? triggerBy : 'LastPrice';
};

/** Whether the price has to rise to that of a stop. Of one for coins it isn't told. */
const risesTo = (stop: Order): boolean | undefined => ({ 1: true, 2: false })[Number(rawOrder(stop)['triggerDirection'])];

/**
 * Of each of these questions it takes fifty within a second, by its documents; the library counts as if that were ten. After a quiet time half of them leave
 * at once, and the others in the second after that.
 */
function countQuestions(exchange: Exchange): void {
  const costOf = exchange.calculateRateLimiterCost.bind(exchange);
  exchange.calculateRateLimiterCost = (api, method, path, params, config) =>
    method === 'GET' && /^v5\/(order|execution|position)\//.test(path) ? 2 : costOf(api, method, path, params, config);
}

export const bybit: ExchangeFamily = {
  ...defaultFamily,
  feeCoinNamedIn: 'all orders',
  countsAddressesApart: true,
  correctLibrary: countQuestions,
  options: { fetchMarkets: { types: ['spot', 'linear', 'inverse'] } },
  refusedAddressCode: '10010',
  readsNoCurrencies: true,
  freeLacksProfit: true,
  wallets: async () => oneWallet([{ settleCoin: 'USDT' }, { settleCoin: 'USDC' }, { subType: 'inverse' }]),
  // Not what the library calls debt: that holds what derivatives owe, which a negative balance tells already.
  debtsByCoin(balance) {
    const { result } = balance.info as { result?: { list?: { coin?: { coin: string; spotBorrow?: string }[] }[] } };
    const coins = result?.list?.flatMap(({ coin = [] }) => coin) ?? [];
    return Object.fromEntries(coins.map(({ coin, spotBorrow }) => [coin, spotBorrow]));
  },
  remembersForMs: 24 * 60 * 60_000,
  fetchOldOrder,
  earlierTimes,
  openOrderListParams: orderKinds.flatMap((kind) => marketLists.map((list) => ({ ...list, ...kind }))),
  ordersPerPage: 50,
  nextPageParams: nextPageByCursor('nextPageCursor'),
  stopParams: (triggerPrice, side, { spot }, returning) => ({
    triggerPrice,
    ...(!spot && { triggerDirection: side === 'buy' ? 'ascending' : 'descending' }),
    ...(!spot && returning && { triggerBy: watchedPriceOf(returning) }),
  }),
  // Else they would be those of the whole position, in the place of the ones that it has.
  exitParams: (tpsl, clientId, market) => ({
    ...defaultFamily.exitParams(tpsl, clientId, market),
    ...(!market.spot && { tpslMode: 'Partial' }),
  }),
  missingTerms: (order) => ({
    takesProfit:
      nonEmptyText(rawOrder(order)['stopOrderType'])?.includes('TakeProfit') === true || risesTo(order) === (order.side === 'sell'),
    lacksDirection: !order.symbol?.includes(':') && !isOwnId(order.clientOrderId),
    stop: {
      ...watchedPriceIn(watchedPriceOf(order)),
      ...(rawOrder(order)['stopOrderType'] === 'TrailingStop' && { movesAlong: true as const }), // the position knows the distance
      ...(order.symbol?.includes(':') && { exitsOnlyReduce: true as const }),
    },
    stopLimit: positivePrice(rawOrder(order)['slLimitPrice']),
    endsWithPosition: /StopLoss|TakeProfit|TrailingStop/.test(nonEmptyText(rawOrder(order)['stopOrderType']) ?? ''), // exits, but no other stops
  }),
  isConditional: (order) => !['', 'UNKNOWN'].includes(nonEmptyText(rawOrder(order)['stopOrderType']) ?? ''),
  becamePlain: (order) => rawOrder(order)['orderStatus'] !== 'Untriggered',
  fetchOrder: (exchange, id, symbol, isConditional) => fetchFromLists(exchange, symbol, { orderId: id }, isConditional),
  fetchByClientId: (exchange, id, symbol, isConditional) => fetchFromLists(exchange, symbol, { orderLinkId: id }, isConditional),
  changeRequest: (_, type, triggerPrice, before) => ({
    type,
    params: triggerPrice === undefined ? {} : { triggerPrice, triggerBy: watchedPriceOf(before) },
  }),
  // The exits of bought coins are of a kind of their own: as other stops Bybit doesn't find them, and the coins could not be sold.
  cancellationParams: (order) =>
    /tpsl|oco/i.test(nonEmptyText(rawOrder(order)['stopOrderType']) ?? '') ? { orderFilter: 'tpslOrder' } : {},
};
