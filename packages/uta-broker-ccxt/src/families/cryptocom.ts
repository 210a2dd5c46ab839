import { usual, type ExchangeFamily } from '../exchange-family.ts';

export const cryptocom: ExchangeFamily = { ...usual };
