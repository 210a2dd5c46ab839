import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { resultWithin } from '@corvask/base/time-limit.ts';
import type { ContractSearchHit } from '@corvask/uta-protocol/contract-search.ts';
import { normalizeBrokerSearchPattern, type AssetClass } from '@corvask/uta-protocol/search-pattern.ts';
import type { UTAManager } from './uta-manager.ts';

/** A search runs while the owner types, so it waits no longer than this for the last accounts. */
const LIMIT_MS = 4000;

/**
 * Searches one account, or all that serve market data. One that fails or is silent has no hits, and `onUnanswered` hears of it. The asset
 * class only shapes the pattern: hits are not filtered by it.
 */
export async function searchTradeableContracts({
  manager,
  pattern,
  assetClass = 'unknown',
  source,
  onUnanswered = () => undefined,
  clock = systemClock,
}: {
  manager: Pick<UTAManager, 'resolve'>;
  pattern: string;
  assetClass?: AssetClass;
  source?: string | undefined;
  onUnanswered?: (source: string, error: unknown) => void;
  clock?: Clock;
}): Promise<ContractSearchHit[]> {
  const text = normalizeBrokerSearchPattern(pattern, assetClass);
  if (!text) return [];
  const targets = source ? manager.resolve(source) : manager.resolve().filter(({ asVendor }) => asVendor);
  const hits = await Promise.all(
    targets.map(async (account): Promise<ContractSearchHit[]> => {
      const found = await resultWithin(account.market.searchContracts(text), LIMIT_MS, clock, 'The account did not answer in time').catch(
        (error: unknown) => {
          onUnanswered(account.id, error);
          return [];
        },
      );
      return found.map(({ contract, derivativeSecTypes }) => {
        const kind = account.broker.assetClassFor?.(contract);
        return { source: account.id, contract, ...(derivativeSecTypes && { derivativeSecTypes }), ...(kind && { assetClass: kind }) };
      });
    }),
  );
  return hits.flat();
}
