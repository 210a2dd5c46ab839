// The relay of other machines serves this page at an address of its own, and may lead it to another system from one moment to the next.
import { useQuery } from '@tanstack/preact-query';
import { useEffect, useRef } from 'preact/hooks';
import { every, SOON } from './api.ts';

/** Raised with each change of the system behind the relay; null where there is no relay. */
async function readGeneration(): Promise<number | null> {
  const response = await fetch('/relay/v1/status');
  if (!response.headers.get('content-type')?.includes('json')) return null;
  return response.ok ? ((await response.json()) as { generation: number }).generation : null;
}

/** Nothing that the page shows is true of another system: it begins anew there. Says whether it is known where the page is. */
export function useRelay(): boolean {
  const first = useRef<number | null>(null);
  const { data, isPending, error } = useQuery({
    queryKey: ['relay'],
    queryFn: readGeneration,
    refetchInterval: (query) => (query.state.data === null ? false : every(SOON)(query)),
    refetchOnWindowFocus: ({ state }) => state.data !== null,
  });
  useEffect(() => {
    first.current ??= data ?? null;
    if (typeof data === 'number' && data !== first.current) location.reload();
  }, [data]);
  return !isPending || error !== null;
}
