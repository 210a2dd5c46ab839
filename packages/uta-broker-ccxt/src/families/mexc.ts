import { askByClientId, usual, type ExchangeFamily } from '../exchange-family.ts';

export const mexc: ExchangeFamily = { ...usual, listsByMarket: true, findByClientId: askByClientId };
