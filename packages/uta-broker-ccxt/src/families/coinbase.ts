import { nextPageByCursor, defaultFamily, type ExchangeFamily } from '../exchange-family.ts';

export const coinbase: ExchangeFamily = {
  ...defaultFamily,
  // The library's usual way reads one page of wallets, and takes what orders tie up for free.
  options: { fetchBalance: 'v3PrivateGetBrokerageAccounts' },
  ordersPerPage: 100,
  nextPageParams: nextPageByCursor('cursor'),
  // The library sends an id of its own under the usual name.
  clientIdParams: (id) => ({ client_order_id: id }),
};
