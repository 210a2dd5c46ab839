import { useQuery, type QueryKey, type UseQueryOptions, type UseQueryResult } from '@tanstack/preact-query';
import { get } from './api.ts';

/** What the server gives for a path. Changes that concern the key have it read anew. */
export const useGet = <Answer>(
  queryKey: QueryKey,
  path: string,
  options?: Omit<UseQueryOptions<Answer>, 'queryKey' | 'queryFn'>,
): UseQueryResult<Answer> => useQuery({ queryKey, queryFn: () => get<Answer>(path), ...options });
