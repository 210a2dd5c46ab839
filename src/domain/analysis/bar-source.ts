import type { BarAssetClass, BarRef, BarService } from '../market-data/bars/bar.ts';
import { SIMULATED_CAPABILITY } from '../market-data/bars/bar-capability.ts';
import { byFreshness } from '../market-data/bars/bar-search.ts';

export interface SourceQuery {
  /** A symbol or word to search for. */
  query?: string | undefined;
  /** Wins over the query. */
  barId?: string | undefined;
  /** The kind of instrument, for the bar id or the search: "BTC" is a coin and a fund. */
  asset?: BarAssetClass | undefined;
}

/**
 * The source with the given id, or the freshest one that a search finds. A source with just this symbol comes before all
 * others, however fresh, and one with made-up prices is only taken by its id. The name tells what has been taken: without
 * an account for coins, "BTC" is a fund of that symbol.
 */
export async function resolveBarSource(
  barService: Pick<BarService, 'searchBarSources'>,
  { query, barId, asset }: SourceQuery,
): Promise<{ ref: BarRef; pickedFrom?: string; name?: string } | { error: string }> {
  if (barId) return { ref: { barId, assetClass: asset } };
  if (!query) return { error: 'Pass either query (a symbol) or barId.' };
  const candidates = await barService.searchBarSources(query, { limit: 12 });
  const matches = candidates.filter(
    ({ barCapability, assetClass }) =>
      barCapability !== SIMULATED_CAPABILITY && (!asset || assetClass === asset || assetClass === 'unknown'),
  );
  const wanted = query.trim().toLowerCase();
  const named = matches.filter(({ symbol }) => symbol.toLowerCase() === wanted);
  const [picked] = (named.length > 0 ? named : matches).toSorted(byFreshness);
  if (picked === undefined && candidates.some(({ barCapability }) => barCapability === SIMULATED_CAPABILITY)) {
    return {
      error: `Only simulated accounts answered for "${query}", and their prices are made up. The others have none or could not be asked.`,
    };
  }
  if (picked === undefined) return { error: `No bar source found for "${query}". Try searchBars to see candidates, or pass a barId.` };
  const assetClass = picked.assetClass === 'unknown' ? undefined : picked.assetClass;
  return {
    ref: { barId: picked.barId, assetClass },
    pickedFrom: `${picked.barId} (${picked.barCapability ?? 'unknown'})`,
    ...(picked.name !== undefined && { name: picked.name }),
  };
}
