import { useQuery } from '@tanstack/preact-query';
import type { EquityPoint } from '../../../services/uta/src/domain/trading/snapshot/equity-curve.ts';
import { every, get } from '../api.ts';
import { useAccounts, useEquity } from '../trading-queries.ts';
import { worthOf } from './worth.ts';

export const DAY_MS = 86_400_000;
const MINUTE_MS = 60_000;

/** What the accounts were worth since so many milliseconds ago. */
export const useEquityCurve = (isOpen: boolean, length = DAY_MS) =>
  useQuery({
    queryKey: ['trading', 'curve', length],
    queryFn: async () => {
      const since = new Date(Date.now() - length).toISOString();
      return (await get<{ points: EquityPoint[] }>(`/trading/snapshots/equity-curve?since=${since}`)).points;
    },
    enabled: isOpen,
    refetchInterval: every(MINUTE_MS),
    placeholderData: (before) => before,
  });

/** What the owner has, real money first, and what it was worth since so many milliseconds ago. */
export function useWorths(length?: number) {
  const { data: accounts } = useAccounts();
  const hasAccounts = accounts !== undefined && accounts.length > 0;
  const { data: equity } = useEquity(hasAccounts);
  const { data: curve, isError } = useEquityCurve(hasAccounts, length);
  const isKnown = accounts !== undefined && equity !== undefined && (curve !== undefined || isError);
  const worths = isKnown ? [true, false].flatMap((isReal) => worthOf(isReal, { accounts, equity, curve: curve ?? [] }) ?? []) : undefined;
  return { accounts, equity, worths };
}
