import { usual, type ExchangeFamily } from '../exchange-family.ts';

export const kraken: ExchangeFamily = { ...usual };
