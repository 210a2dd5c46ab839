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
export function useLastKnown({ id, health }: Account, answer: Pick<UseQueryResult, 'data' | 'isError'>): JsonForm<LastKnown> | undefined {
  const isSilent = accountState({ health }).dot === 'wrong' && (answer.data === undefined || answer.isError);
  const { data } = useQuery({ ...lastKnownQuery(id), enabled: isSilent });
  return (isSilent && data?.lastKnown) || undefined;
}
