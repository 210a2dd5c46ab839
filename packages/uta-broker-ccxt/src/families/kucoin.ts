import type { Exchange } from 'ccxt';
import { errors } from '@corvask/uta-broker-ccxt/exchange-library.ts';
import { askByClientId, rawOrder, defaultFamily, type ExchangeFamily, type Params } from '../exchange-family.ts';

type KuCoin = Exchange & {
  isUTAEnabled: () => Promise<boolean>;
  privateGetHfOrdersActiveSymbols: (params: Params) => Promise<{ data: { symbols?: string[] | null } | null }>;
};

const ordersPerPage = 50;

/** It has three kinds of accounts: unified ones, "hf", and those of the old kind. */
export const kucoin: ExchangeFamily = {
  ...defaultFamily,
  correctLibrary(exchange) {
    // For unified accounts the library misses the step of money, and forms no request. The amount was checked before.
    Object.assign(exchange, { marketOrderAmountToPrecision: (_symbol: string, amount: unknown) => String(amount) });
  },
  listsByMarket: true,
  async marketsWithOrders(exchange) {
    const library = exchange as KuCoin;
    if (await library.isUTAEnabled()) return undefined;
    if (library.options['hf'] !== true) return [undefined];
    const { data } = await library.privateGetHfOrdersActiveSymbols({ tradeType: 'TRADE' });
    if (data?.symbols === undefined) throw new errors.BadResponse('KuCoin gave half an answer');
    return (data.symbols ?? []).map((id) => library.safeSymbol(id, undefined, '-', 'spot'));
  },
  nextPageParams(page, number) {
    const [first] = page.map(rawOrder);
    if (first === undefined || page.length < ordersPerPage) return undefined;
    if (Object.hasOwn(first, 'sizeUnit')) return { pageNumber: number + 1 }; // unified
    return Object.hasOwn(first, 'isActive') ? { currentPage: number + 1 } : undefined; // the old kind; "hf" tells all at once
  },
  fetchByClientId: askByClientId,
};
