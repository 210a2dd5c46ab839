import { askByClientId, defaultFamily, type ExchangeFamily } from '../exchange-family.ts';

export const mexc: ExchangeFamily = { ...defaultFamily, listsByMarket: true, fetchByClientId: askByClientId, stopParams: undefined };
