// The companion of the desktop window, as its owner's page knows it.
import { useQuery, useQueryClient, type UseQueryResult } from '@tanstack/preact-query';
import { useEffect } from 'preact/hooks';
import type { CompanionSound, RendererBridge } from '../../apps/desktop/src/renderer-bridge.ts';

type Companion = RendererBridge['companion'];

/** Asks once, and then hears of every change, whoever made it. */
function useHeard<T>(name: string, ask: () => Promise<T>, listen: (listener: (value: T) => void) => () => void): UseQueryResult<T> {
  const client = useQueryClient();
  const queryKey = ['pet', name];
  useEffect(() => listen((value) => client.setQueryData(queryKey, value)), []);
  return useQuery({ queryKey, queryFn: ask, refetchInterval: false });
}

export const usePetVisible = (companion: Companion): UseQueryResult<boolean> =>
  useHeard(
    'visible',
    () => companion.getVisible(),
    (listener) => companion.onVisibility(listener),
  );

export const usePetSound = (companion: Companion): UseQueryResult<CompanionSound> =>
  useHeard(
    'sound',
    () => companion.getSound(),
    (listener) => companion.onSound(listener),
  );
