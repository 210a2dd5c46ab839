// The companion of the desktop window, as its owner's page knows it.
import type { UseQueryResult } from '@tanstack/preact-query';
import type { CompanionSound, RendererBridge } from '../../apps/desktop/src/renderer-bridge.ts';
import { useWindowValue } from './window-value.ts';

type Companion = RendererBridge['companion'];

export const usePetVisible = (companion: Companion): UseQueryResult<boolean> =>
  useWindowValue(
    ['pet', 'visible'],
    () => companion.getVisible(),
    (listener) => companion.onVisibility(listener),
  );

export const usePetSound = (companion: Companion): UseQueryResult<CompanionSound> =>
  useWindowValue(
    ['pet', 'sound'],
    () => companion.getSound(),
    (listener) => companion.onSound(listener),
  );
