import { errors } from '@corvask/uta-broker-ccxt/exchange-library.ts';
import { askByClientId, defaultFamily, type ExchangeFamily } from '../exchange-family.ts';

export const bitvavo: ExchangeFamily = {
  ...defaultFamily,
  savedRequestsMs: 30_000,
  // Each order has to name a trader of the account, by a number that its owner chooses.
  options: { operatorId: 1 },
  readsNoCurrencies: true,
  listsMarketsFaster: true,
  errorsByCode: { 304: errors.InvalidNonce }, // a request that comes too late by the clocks
  missingTerms: ({ type }) => ({ takesProfit: type?.startsWith('takeProfit') === true }),
  clientIdOf: (id) => id.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-'), // as it writes ids itself
  fetchByClientId: askByClientId,
};
