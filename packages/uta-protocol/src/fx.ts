/** The USD value of one unit of a currency, and how far to trust it. */
export interface FxRate {
  rate: number;
  source: 'live' | 'cached' | 'default';
  updatedAt: string;
  /** Only on "cached" rates. */
  stale?: true;
  /** No market is closed for so long: it may be far from today's. */
  isOld?: true;
  /** There is no rate for the currency: it counts 1:1. */
  isUnknown?: true;
}

export interface UsdAmount {
  usd: string;
  /** Present when no true rate was at hand. */
  fxWarning?: string;
}

/** Looking up a rate never fails; an amount that is no number does. */
export interface FxConverter {
  getRate(currency: string): Promise<FxRate>;
  convertToUsd(amount: string, currency: string): Promise<UsdAmount>;
}
