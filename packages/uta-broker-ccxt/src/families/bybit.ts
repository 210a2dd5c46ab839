import { errors, type Exchange, type Order } from 'ccxt';
import { oneWallet, priceIn, rawOrder, text, type ExchangeFamily, type Params, usual } from '../exchange-family.ts';

const bybitLists = [{ type: 'spot' }, { type: 'swap', settleCoin: 'USDT' }, { type: 'swap', settleCoin: 'USDC' }];

async function bybitOrder(
  exchange: Exchange,
  lists: ('fetchOpenOrders' | 'fetchCanceledAndClosedOrders')[],
  symbol: string,
  wanted: Params,
): Promise<Order> {
  for (const list of lists) {
    const [order] = await exchange[list](symbol, undefined, undefined, wanted);
    if (order !== undefined) return order;
  }
  throw new errors.OrderNotFound(JSON.stringify(wanted));
}

export const bybit: ExchangeFamily = {
  ...usual,
  options: { fetchMarkets: { types: ['spot', 'linear', 'inverse'] } },
  refusedAddress: '10010',
  readsNoCurrencies: true,
  wallets: async () => oneWallet([{ settleCoin: 'USDT' }, { settleCoin: 'USDC' }, { subType: 'inverse' }]),
  // Not what the library calls debt: that holds what derivatives owe, which a negative balance tells already.
  borrowed(balance) {
    const { result } = balance.info as { result?: { list?: { coin?: { coin: string; spotBorrow?: string }[] }[] } };
    const coins = result?.list?.flatMap(({ coin = [] }) => coin) ?? [];
    return Object.fromEntries(coins.map(({ coin, spotBorrow }) => [coin, spotBorrow]));
  },
  changesInPlace: true,
  openOrderLists: bybitLists,
  stop: (triggerPrice, side, { spot }) => ({
    triggerPrice,
    ...(!spot && { triggerDirection: side === 'buy' ? 'ascending' : 'descending' }),
  }),
  // Else they would be those of the whole position, in the place of the ones that it has.
  exits: (tpsl, clientId, market) => ({ ...usual.exits(tpsl, clientId, market), ...(!market.spot && { tpslMode: 'Partial' }) }),
  terms: (order) => ({
    takesProfit: text(rawOrder(order)['stopOrderType'])?.includes('TakeProfit') === true,
    stopLimit: priceIn(rawOrder(order)['slLimitPrice']),
  }),
  isConditional: (order) => !['', 'UNKNOWN'].includes(text(rawOrder(order)['stopOrderType']) ?? ''),
  wasSetOff: (order) => rawOrder(order)['orderStatus'] !== 'Untriggered',
  // The newest 500 orders are in one list, all others in another.
  fetchOrder: (exchange, id, symbol) =>
    exchange.fetchOrder(id, symbol, { acknowledged: true }).catch((error: unknown) => {
      if (error instanceof errors.OrderNotFound) return bybitOrder(exchange, ['fetchCanceledAndClosedOrders'], symbol, { orderId: id });
      throw error;
    }),
  findByClientId: (exchange, id, symbol) =>
    bybitOrder(exchange, ['fetchOpenOrders', 'fetchCanceledAndClosedOrders'], symbol, { orderLinkId: id }),
  change: (_, type, triggerPrice) => ({ type, params: triggerPrice === undefined ? {} : { triggerPrice } }),
};
