/** USD per unit, for when no source of rates answers. Good enough to show a total, not to trade on. */
export const DEFAULT_RATES_DATE = '2026-04-08';
export const DEFAULT_RATES: ReadonlyMap<string, number> = new Map(
  Object.entries({
    HKD: 0.128,
    EUR: 1.08,
    GBP: 1.27,
    JPY: 0.0067,
    CNY: 0.138,
    CNH: 0.138,
    CAD: 0.74,
    AUD: 0.65,
    NZD: 0.6,
    SGD: 0.74,
    CHF: 1.13,
    KRW: 0.00074,
    SEK: 0.095,
    NOK: 0.092,
    DKK: 0.145,
    INR: 0.012,
    TWD: 0.031,
    MXN: 0.058,
    ZAR: 0.054,
    BRL: 0.19,
  }),
);
