import { usual, type ExchangeFamily } from '../exchange-family.ts';

export const kucoin: ExchangeFamily = { ...usual };
