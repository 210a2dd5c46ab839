import { vendorCandidate, type VendorProviders } from './bars/bar-search.ts';
import { chooseInstrument } from './bars/instrument-choice.ts';
import { shareClass } from './symbol-search/plain-name.ts';
import { aggregateSymbolSearch, type MarketSearch } from './symbol-search/symbol-search.ts';

export interface Company {
  symbol: string;
  /** Only where it was looked for by another name than its symbol. */
  name?: string;
}

export type FindCompany = (text: string) => Promise<Company>;

/**
 * Finds the symbol of a share or a fund by what people call it. A symbol stays as it is, and so does what nothing is called: then the
 * source of the figures says so. Throws the choices where several may be meant.
 */
export const createCompanySearch =
  (search: MarketSearch, providers: VendorProviders): FindCompany =>
  async (text) => {
    const symbol = text.trim().replace(shareClass, '$1-$2');
    const isInCapitals = symbol === symbol.toUpperCase() && !symbol.includes(' ');
    if (isInCapitals && /[^A-Z]/.test(symbol)) return { symbol }; // "BRK-B", "VOD.L", "^VIX"
    if (/^[A-Z]{1,5}$/.test(symbol) && (await search.symbolIndex.search(`^${symbol}$`, 1)).length > 0) return { symbol };
    const hits = await aggregateSymbolSearch(search, symbol, 100).catch(() => []); // the source of the figures says that it can't be reached
    const companies = hits.filter((hit) => hit.assetClass === 'equity').map((hit) => vendorCandidate(hit, providers));
    const { meant, others } = chooseInstrument(
      symbol,
      companies.filter((company) => !company.symbol.startsWith('^')),
    );
    if (meant !== undefined) return { symbol: meant.symbol, name: meant.name ?? meant.symbol };
    if (others.length === 0) return { symbol };
    const choices = others.slice(0, 6).map((other) => `${other.symbol} (${other.name ?? 'no name'})`);
    throw new Error(`"${text}" may mean: ${choices.join('; ')}. Pass the symbol of the one that is meant.`);
  };
