import type { FxConverter } from '@corvask/uta-protocol/fx.ts';
import { Decimal } from 'decimal.js';

export type Rates = Pick<FxConverter, 'getRate'>;

/** Coins are no such money: one without a price of its own, such as a stablecoin, counts as the account's currency. */
const currencies = new Set(Intl.supportedValuesOf('currency'));

/** What one unit of a currency is worth in an account that counts in `own`. Throws where only a guess could be given. */
export async function currencyWorth(currency: string, own = 'USD', fx?: Rates): Promise<Decimal> {
  if (fx === undefined || currency === own || !currencies.has(currency)) return new Decimal(1);
  const rateOf = async (code: string) => {
    const { rate, isUnknown } = await fx.getRate(code);
    if (isUnknown) throw new Error(`Nobody tells what ${code} is worth, and this needs it`);
    return rate;
  };
  const [theirs, ours] = await Promise.all([rateOf(currency), rateOf(own)]);
  return new Decimal(theirs).div(ours);
}
