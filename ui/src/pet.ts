// The companion of the desktop window, as its owner's page knows it.
import { useQuery, useQueryClient, type UseQueryResult } from '@tanstack/preact-query';
import { useEffect } from 'preact/hooks';
import type { CompanionSound, RendererBridge } from '../../apps/desktop/src/renderer-bridge.ts';

type Companion = RendererBridge['companion'];

/** Reads the value once and then follows its changes, also those made in the companion's own menu. */
function usePetState<T>(name: string, read: () => Promise<T>, listen: (listener: (value: T) => void) => () => void): UseQueryResult<T> {
  const client = useQueryClient();
  const queryKey = ['pet', name];
  useEffect(() => listen((value) => client.setQueryData(queryKey, value)), []);
  return useQuery({ queryKey, queryFn: read, refetchInterval: false });
}

export const usePetVisible = (companion: Companion): UseQueryResult<boolean> =>
  usePetState(
    'visible',
    () => companion.getVisible(),
    (listener) => companion.onVisibility(listener),
  );

export const usePetSound = (companion: Companion): UseQueryResult<CompanionSound> =>
  usePetState(
    'sound',
    () => companion.getSound(),
    (listener) => companion.onSound(listener),
  );
