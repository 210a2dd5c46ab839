import type { Exchange } from 'ccxt';
import { askByClientId, usual, type ExchangeFamily, type Params } from '../exchange-family.ts';

type KuCoin = Exchange & {
  isUTAEnabled: () => Promise<boolean>;
  privateGetHfOrdersActiveSymbols: (params: Params) => Promise<{ data: { symbols?: string[] } }>;
};

export const kucoin: ExchangeFamily = {
  ...usual,
  listsByMarket: true,
  async marketsWithOrders(exchange) {
    const library = exchange as KuCoin;
    if (await library.isUTAEnabled()) return undefined;
    const { data } = await library.privateGetHfOrdersActiveSymbols({ tradeType: 'TRADE' });
    return (data.symbols ?? []).map((id) => library.safeSymbol(id, undefined, '-', 'spot'));
  },
  findByClientId: askByClientId,
};
