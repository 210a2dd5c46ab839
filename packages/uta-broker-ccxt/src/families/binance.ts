import { usual, type ExchangeFamily } from '../exchange-family.ts';

export const binance: ExchangeFamily = { ...usual };
