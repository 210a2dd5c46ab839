import { askByClientId, usualFamily, type ExchangeFamily } from '../exchange-family.ts';

export const mexc: ExchangeFamily = { ...usualFamily, listsByMarket: true, findByClientId: askByClientId };
