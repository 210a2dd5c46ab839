import { nextPageByCursor, rawOrder, defaultFamily, giveStopsLimits, type ExchangeFamily } from '../exchange-family.ts';

interface Terms {
  base_size?: string;
  limit_price?: string;
  stop_trigger_price?: string;
  stop_direction?: string;
}

export const coinbase: ExchangeFamily = {
  ...defaultFamily,
  // The library's usual way reads one page of wallets, and takes what orders tie up for free.
  options: { fetchBalance: 'v3PrivateGetBrokerageAccounts' },
  ordersPerPage: 100,
  dollarCoins: ['USD', 'USDC', 'USDT'],
  nextPageParams: nextPageByCursor('cursor'),
  // The library sends an id of its own under the usual name.
  clientIdParams: (id) => ({ client_order_id: id }),
  correctLibrary: giveStopsLimits, // the exchange gives that of a "bracket" as much room itself, which is only remembered
  stopParams: (stopLossPrice) => ({ stopLossPrice }), // under the usual name the library takes it for a take profit
  // A "bracket" is both exits in one order, of which the library tells neither a price nor the amount. Its fields are only remembered.
  missingTerms(order) {
    const configuration = (rawOrder(order)['order_configuration'] ?? {}) as Record<string, Terms>;
    const bracket = configuration['trigger_bracket_gtc'] ?? configuration['trigger_bracket_gtd'];
    const stop = configuration['stop_limit_stop_limit_gtc'] ?? configuration['stop_limit_stop_limit_gtd'];
    return {
      amount: bracket?.base_size,
      trigger: bracket?.stop_trigger_price,
      takeProfit: bracket?.limit_price,
      takesProfit: stop?.stop_direction === `STOP_DIRECTION_STOP_${order.side === 'sell' ? 'UP' : 'DOWN'}`,
    };
  },
};
