// Stands in for `exchange-library.ts` in a pack, which is one file: there all exchanges come along.
import { exchanges, functions } from 'ccxt';
import type { ExchangeClass } from './exchange-library.ts';

export { errors, Exchange } from 'ccxt';
export const { TICK_SIZE } = functions;

export const exchangeClass = (id: string): ExchangeClass | undefined =>
  Object.hasOwn(exchanges, id) ? (exchanges[id as keyof typeof exchanges] as ExchangeClass) : undefined;
