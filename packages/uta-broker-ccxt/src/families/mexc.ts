import { askByClientId, defaultFamily, type ExchangeFamily } from '../exchange-family.ts';

export const mexc: ExchangeFamily = {
  ...defaultFamily,
  savedRequestsMs: 10_000,
  listsByMarket: true,
  fetchByClientId: askByClientId,
  stopParams: undefined,
};
