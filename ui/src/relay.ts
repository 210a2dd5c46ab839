// The relay of other machines serves this page at an address of its own, and may lead it to another system from one moment to the next.
import type { FleetInventory } from '@corvask/cli/inventory-record.ts';
import type { RelayStatus } from '@corvask/cli/web-relay.ts';
import { useQuery } from '@tanstack/preact-query';
import { useEffect, useRef } from 'preact/hooks';
import { ApiError, every, SOON } from './api.ts';

/** Null where there is no relay. */
async function readStatus(): Promise<RelayStatus | null> {
  const response = await fetch('/relay/v1/status');
  if (!response.headers.get('content-type')?.includes('json')) return null;
  return response.ok ? ((await response.json()) as RelayStatus) : null;
}

async function ask<T>(path: string, body?: unknown): Promise<T> {
  const response = await fetch(`/relay/v1/${path}`, body === undefined ? {} : { method: 'POST', body: JSON.stringify(body) });
  const answer = (await response.json()) as T;
  if (!response.ok) throw new ApiError(response.status, answer as Record<string, unknown>);
  return answer;
}

export const readFleet = (): Promise<FleetInventory> => ask('fleet');
export const chooseSystem = (machine: string, project: string): Promise<RelayStatus> => ask('connect', { machine, project });

export const useRelayStatus = () =>
  useQuery({
    queryKey: ['relay'],
    queryFn: readStatus,
    refetchInterval: (query) => (query.state.data === null ? false : every(SOON)(query)),
    refetchOnWindowFocus: ({ state }) => state.data !== null,
  });

/** Nothing that the page shows is true of another system: it begins anew there. Says whether it is known where the page is. */
export function useRelay(): boolean {
  const first = useRef<number | null>(null);
  const { data, isPending, error } = useRelayStatus();
  useEffect(() => {
    first.current ??= data?.generation ?? null;
    if (data && data.generation !== first.current) location.reload();
  }, [data]);
  return !isPending || error !== null;
}
