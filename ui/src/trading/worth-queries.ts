import { useQuery } from '@tanstack/preact-query';
import type { EquityPoint } from '../../../services/uta/src/domain/trading/snapshot/equity-curve.ts';
import { every, get } from '../api.ts';
import { useAccounts, useEquity } from '../trading-queries.ts';
import { worthOf } from './worth.ts';

export const DAY_MS = 86_400_000;
const MINUTE_MS = 60_000;

/** The newest records of each account: by default there is one every quarter of an hour. */
export const useEquityCurve = (isOpen: boolean, limit = 200) =>
  useQuery({
    queryKey: ['trading', 'curve', limit],
    queryFn: async () => (await get<{ points: EquityPoint[] }>(`/trading/snapshots/equity-curve?limit=${limit}`)).points,
    enabled: isOpen,
    refetchInterval: every(MINUTE_MS),
    placeholderData: (before) => before,
  });

/** What the owner has, real money first. */
export function useWorths(limit?: number) {
  const { data: accounts } = useAccounts();
  const hasAccounts = accounts !== undefined && accounts.length > 0;
  const { data: equity } = useEquity(hasAccounts);
  const { data: curve, isError } = useEquityCurve(hasAccounts, limit);
  const isKnown = accounts !== undefined && equity !== undefined && (curve !== undefined || isError);
  const worths = isKnown ? [true, false].flatMap((isReal) => worthOf(isReal, { accounts, equity, curve: curve ?? [] }) ?? []) : undefined;
  return { accounts, equity, worths };
}
