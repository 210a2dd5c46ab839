import { useQueries, useQuery } from '@tanstack/preact-query';
import type { EquityPoint } from '../../../services/uta/src/domain/trading/snapshot/equity-curve.ts';
import type { LastWorth } from '../../../services/uta/src/domain/trading/snapshot/last-known.ts';
import { useFailure } from '../answer.tsx';
import { every, get, isSettled, queryClient, serverTime } from '../api.ts';
import { newsLength } from '../last-trading-day.ts';
import { worthQuery } from '../orders/order-queries.ts';
import { accountsQuery, equityQuery, useAccounts, type Account } from '../trading-queries.ts';
import { ownEquity, worthOf, type Worth } from './worth.ts';

export const DAY_MS = 86_400_000;
const MINUTE_MS = 60_000;

interface Past {
  points: EquityPoint[];
  lastWorths: Record<string, LastWorth>;
}
const noPast = { curve: [], lastWorths: {} };

/** What the accounts were worth since so many milliseconds ago. */
const curveQuery = (length = newsLength()) => ({
  queryKey: ['trading', 'curve', length],
  async queryFn() {
    const since = new Date(serverTime() - length).toISOString();
    const { points, lastWorths } = await get<Past>(`/trading/snapshots/equity-curve?since=${since}`);
    const curve = points.filter(({ timestamp }) => Date.parse(timestamp) <= serverTime()); // a clock that was set back has left some ahead of it
    return { curve, lastWorths };
  },
  refetchInterval: every(MINUTE_MS),
});

/** Asks before the page is there: on a slow line each question that waits for another answer takes half a second more. */
export function prefetchWorth(): void {
  for (const query of [accountsQuery, equityQuery, curveQuery()]) void queryClient.prefetchQuery<unknown>(query);
}

/** What the owner has, real money first, and what it was worth since so many milliseconds ago. */
export function useWorths(length?: number) {
  const accountsAnswer = useAccounts();
  const accounts = accountsAnswer.data;
  const mayHaveAccounts = accounts?.length !== 0;
  const equityAnswer = useQuery({ ...equityQuery, enabled: mayHaveAccounts });
  const equity = equityAnswer.data;
  const curveAnswer = useQuery({
    ...curveQuery(length),
    enabled: mayHaveAccounts,
    placeholderData: (before) => before,
  });
  const { data: past = curveAnswer.isError ? noPast : undefined } = curveAnswer;
  const isKnown = accounts !== undefined && equity !== undefined && past !== undefined;
  const worths = isKnown ? [true, false].flatMap((isReal) => worthOf(isReal, { accounts, equity, ...past }) ?? []) : undefined;
  /** Nothing is known yet, not even that the accounts can't be read. */
  const isPending = !isSettled({ data: accounts, error: useFailure(accountsAnswer) });
  return {
    accounts,
    worths,
    isPending,
    isSettled: !mayHaveAccounts || [accountsAnswer, equityAnswer, curveAnswer].every(isSettled),
  };
}

/** The same from the answers of each account, for as long as one that is silent keeps the sum of all waiting. */
export function usePendingWorths(accounts: readonly Account[], isNeeded: boolean): Worth[] {
  const { data: past = noPast } = useQuery({ ...curveQuery(), enabled: isNeeded });
  const answers = useQueries({ queries: isNeeded ? accounts.map(({ id }) => worthQuery(id)) : [] });
  const rates = past.curve.at(-1)?.rates ?? {};
  const equity = { accounts: accounts.map((account, index) => ownEquity(account, answers[index]?.data, rates)) };
  return [true, false].flatMap((isReal) => worthOf(isReal, { accounts, equity, ...past }) ?? []);
}
