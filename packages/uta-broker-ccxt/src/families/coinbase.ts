import { nextPageByCursor, rawOrder, defaultFamily, type ExchangeFamily } from '../exchange-family.ts';

export const coinbase: ExchangeFamily = {
  ...defaultFamily,
  // The library's usual way reads one page of wallets, and takes what orders tie up for free.
  options: { fetchBalance: 'v3PrivateGetBrokerageAccounts' },
  ordersPerPage: 100,
  dollarCoins: ['USD', 'USDC', 'USDT'],
  nextPageParams: nextPageByCursor('cursor'),
  // The library sends an id of its own under the usual name.
  clientIdParams: (id) => ({ client_order_id: id }),
  // A "bracket" is both exits in one order, of which the library tells neither a price nor the amount. Its fields are only remembered.
  missingTerms(order) {
    const { trigger_bracket_gtc: untilCancelled, trigger_bracket_gtd: untilDate } = (rawOrder(order)['order_configuration'] ??
      {}) as Record<string, { base_size?: string; limit_price?: string; stop_trigger_price?: string }>;
    const bracket = untilCancelled ?? untilDate;
    return { amount: bracket?.base_size, trigger: bracket?.stop_trigger_price, takeProfit: bracket?.limit_price };
  },
};
