import { useQuery, useQueryClient, type QueryKey, type UseQueryResult } from '@tanstack/preact-query';
import { useEffect } from 'preact/hooks';

/** Reads a value of the desktop window once and then follows its changes, which can be made outside the page as well. */
export function useWindowValue<T>(
  queryKey: QueryKey,
  read: () => Promise<T>,
  listen: (listener: (value: T) => void) => () => void,
): UseQueryResult<T> {
  const client = useQueryClient();
  useEffect(() => {
    const follow = async (value: T) => {
      await client.cancelQueries({ queryKey }); // an answer that is still on its way is older
      client.setQueryData(queryKey, value);
    };
    return listen((value) => void follow(value));
  }, []);
  return useQuery({ queryKey, queryFn: read, refetchInterval: false });
}
