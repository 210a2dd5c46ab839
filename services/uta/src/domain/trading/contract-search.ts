import type { ContractSearchHit } from '@corvask/uta-protocol/contract-search.ts';
import { normalizeBrokerSearchPattern, type AssetClass } from '@corvask/uta-protocol/search-pattern.ts';
import type { UTAManager } from './uta-manager.ts';

/**
 * Searches one account, or all that serve market data. One that fails has no hits. The asset class only shapes the pattern:
 * hits are not filtered by it.
 */
export async function searchTradeableContracts({
  manager,
  pattern,
  assetClass = 'unknown',
  source,
}: {
  manager: Pick<UTAManager, 'resolve'>;
  pattern: string;
  assetClass?: AssetClass;
  source?: string | undefined;
}): Promise<ContractSearchHit[]> {
  const text = normalizeBrokerSearchPattern(pattern, assetClass);
  if (!text) return [];
  const targets = source ? manager.resolve(source) : manager.resolve().filter(({ asVendor }) => asVendor);
  const hits = await Promise.all(
    targets.map(async (account): Promise<ContractSearchHit[]> => {
      const found = await account.searchContracts(text).catch(() => []);
      return found.map(({ contract, derivativeSecTypes }) => {
        const kind = account.broker.assetClassFor?.(contract);
        return { source: account.id, contract, ...(derivativeSecTypes && { derivativeSecTypes }), ...(kind && { assetClass: kind }) };
      });
    }),
  );
  return hits.flat();
}
