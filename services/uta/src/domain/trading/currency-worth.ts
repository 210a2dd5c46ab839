import { currencyWorth as worthIn, dollarRatesOf, needsRate, type DollarRates } from '@corvask/uta-protocol/currency-worth.ts';
import type { FxConverter } from '@corvask/uta-protocol/fx.ts';
import type { Decimal } from 'decimal.js';

export type Rates = Pick<FxConverter, 'getRate'>;

/** What each currency is worth in dollars, without those that have no rate. Without a service for it, all count alike. */
export async function readDollarRates(currencies: readonly string[], fx?: Rates): Promise<DollarRates> {
  return dollarRatesOf(
    await Promise.all(currencies.map(async (currency) => ({ currency, ...(fx ? await fx.getRate(currency) : { rate: 1 }) }))),
  );
}

/** What one unit of a currency is worth in an account that counts in `own`. Throws where only a guess could be given. */
export async function readCurrencyWorth(currency: string, own = 'USD', fx?: Rates): Promise<Decimal> {
  const worth = worthIn(currency, own, await readDollarRates([currency, own].filter(needsRate), fx));
  if (worth === undefined) throw new Error(`Nobody tells what ${currency} is worth in ${own}, and this needs it`);
  return worth;
}
