import { listingAbroad } from './listing-abroad.ts';

export type AssetClass = 'equity' | 'crypto' | 'currency' | 'commodity' | 'unknown';

const cryptoQuotes = ['USDT', 'USDC', 'USD', 'EUR', 'GBP', 'JPY'];
const coinsNamedLikePairs = new Set(['FDUSD', 'PYUSD', 'TUSD', 'GUSD', 'BUSD', 'SUSD']);

/**
 * Turns the symbol of a data vendor into what a broker finds instruments by. Vendors write a pair in one word, brokers
 * want its first half: "BTCUSD" as crypto gives "BTC". They write "ALV.DE" for the share that brokers know as "ALV". An empty text means
 * that there is nothing to search for.
 */
export function normalizeBrokerSearchPattern(pattern: string, assetClass: AssetClass = 'unknown'): string {
  const text = pattern.trim();
  if (assetClass !== 'crypto' && assetClass !== 'currency') return listingAbroad(text)?.symbol ?? text;
  const base = text.split(/[\s/:=_-]/, 1)[0] ?? '';
  if (assetClass === 'currency') return /^[a-z]{6}$/i.test(base) ? base.slice(0, 3) : base;
  const upper = base.toUpperCase();
  const quote = coinsNamedLikePairs.has(upper)
    ? undefined
    : cryptoQuotes.find((name) => upper.endsWith(name) && upper.length > name.length + 1);
  return quote === undefined ? base : base.slice(0, -quote.length);
}
