import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import { useQuery, type UseQueryResult } from '@tanstack/preact-query';
import type { LastKnown } from '../../../services/uta/src/domain/trading/snapshot/last-known.ts';
import { get } from '../api.ts';
import { accountPath, type Account } from '../trading-queries.ts';
import { accountState } from '../waiting-lines.ts';

export const lastKnownQuery = (id: string) => ({
  queryKey: ['trading', 'last known', id],
  queryFn: () => get<{ lastKnown: JsonForm<LastKnown> | null }>(`${accountPath(id)}/last-known`),
});

/** What an account had when its broker told it last, for as long as that doesn't give `answer`. */
export function useLastKnown(
  { id, health }: Account,
  { data: answer, isError, errorUpdateCount }: Pick<UseQueryResult, 'data' | 'isError' | 'errorUpdateCount'>,
): JsonForm<LastKnown> | undefined {
  const isCutOff = accountState({ health }).dot === 'wrong';
  // Once it is connected again, it takes some seconds until it is asked anew.
  const isSilent = answer === undefined ? isCutOff || errorUpdateCount > 0 : isCutOff && isError;
  const { data } = useQuery({ ...lastKnownQuery(id), enabled: isSilent });
  return (isSilent && data?.lastKnown) || undefined;
}
