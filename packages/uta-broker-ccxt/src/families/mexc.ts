import { usual, type ExchangeFamily } from '../exchange-family.ts';

export const mexc: ExchangeFamily = { ...usual };
