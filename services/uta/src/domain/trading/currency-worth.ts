import { currencyWorth as worthIn, dollarRatesOf, needsRate, type DollarRates } from '@corvask/uta-protocol/currency-worth.ts';
import type { FxConverter } from '@corvask/uta-protocol/fx.ts';
import type { Decimal } from 'decimal.js';

export type RateSource = Pick<FxConverter, 'getRate'>;

/** What each currency is worth in dollars, without those that have no rate. Without a service for it, all count alike. */
export async function readDollarRates(currencies: readonly string[], fx?: RateSource): Promise<DollarRates> {
  return dollarRatesOf(
    await Promise.all(currencies.map(async (currency) => ({ currency, ...(fx ? await fx.getRate(currency) : { rate: 1 }) }))),
  );
}

/** What one unit of a currency is worth in an account that counts in `baseCurrency`. Throws where only a guess could be given. */
export async function readCurrencyWorth(currency: string, baseCurrency = 'USD', fx?: RateSource): Promise<Decimal> {
  const worth = worthIn(currency, baseCurrency, await readDollarRates([currency, baseCurrency].filter(needsRate), fx));
  if (worth === undefined) throw new Error(`Nobody tells what ${currency} is worth in ${baseCurrency}, and this needs it`);
  return worth;
}
