import { vendorCandidate, type VendorProviders } from './bars/bar-search.ts';
import { chooseInstrument } from './bars/instrument-choice.ts';
import { pairOf } from './symbol-search/known-names.ts';
import { shareClass } from './symbol-search/plain-name.ts';
import { aggregateSymbolSearch, type MarketSearch } from './symbol-search/symbol-search.ts';

interface NamedSymbol {
  symbol: string;
  /** Only where it was looked for by another name than its symbol. */
  name?: string;
}

export type FindSymbol = (text: string, assetClass?: 'equity' | 'crypto') => Promise<NamedSymbol>;

/**
 * Finds the symbol of a share, a fund or a coin by what people call it. A symbol stays as it is, and so does what nothing is called: then
 * the source of the figures says so. Throws the choices where several may be meant.
 */
export const createSymbolFinder =
  (search: MarketSearch, providers: VendorProviders): FindSymbol =>
  async (text, assetClass = 'equity') => {
    const [coin, money] = assetClass === 'crypto' && !text.includes('-') ? (pairOf(text) ?? []) : [];
    const symbol = coin !== undefined && money === 'USD' ? coin : text.trim().replace(shareClass, '$1-$2');
    const isInCapitals = symbol === symbol.toUpperCase() && !symbol.includes(' ');
    if (isInCapitals && /[^A-Z]/.test(symbol)) return { symbol }; // "BRK-B", "VOD.L", "^VIX", "ARB-USD"
    const isListed = async () => (await search.symbolIndex.search(`^${symbol}$`, 1)).length > 0;
    if (assetClass === 'equity' && /^[A-Z]{1,5}$/.test(symbol) && (await isListed())) return { symbol };
    const hits = await aggregateSymbolSearch(search, symbol, 100).catch(() => []); // the source of the figures says that it can't be reached
    const { meant, others } = chooseInstrument(
      symbol,
      hits.flatMap((hit) => (hit.assetClass === assetClass && !String(hit.symbol).startsWith('^') ? vendorCandidate(hit, providers) : [])),
    );
    if (meant !== undefined) return { symbol: meant.symbol, name: meant.name ?? meant.symbol };
    if (others.length === 0) return { symbol };
    const choices = others.slice(0, 6).map((other) => `${other.symbol} (${other.name ?? 'no name'})`);
    throw new Error(`"${text}" may mean: ${choices.join('; ')}. Pass the symbol of the one that is meant.`);
  };
