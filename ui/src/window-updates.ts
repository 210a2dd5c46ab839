import { useQuery } from '@tanstack/preact-query';
import type { UpdatePreferences } from '../../src/core/update-preferences.ts';
import type { WorkspaceAutoUpdateState } from '../../src/workspaces/upgrades/workspace-updates.ts';
import { get } from './api.ts';
import { desktop } from './desktop-bridge.ts';

interface Updates {
  preferences: UpdatePreferences;
  workspaces: WorkspaceAutoUpdateState[];
}

export const updates = { queryKey: ['updates'], queryFn: () => get<Updates>('/updates') };

const LOOK_EVERY_MS = 4 * 60 * 60_000;

/** Looks for newer releases of the window's application while the owner wants that. What is found loads by itself. */
export function useWindowUpdates(): void {
  const { updater } = desktop();
  const { data } = useQuery({ ...updates, enabled: updater !== undefined, refetchInterval: false });
  useQuery({
    queryKey: ['window-release'],
    async queryFn() {
      const phase = (await updater?.getStatus())?.phase;
      // A look that fails would stand in the place of a release that waits to be installed.
      const isFound = phase === 'downloading' || phase === 'downloaded' || phase === 'installing';
      return isFound ? null : ((await updater?.checkForUpdates()) ?? null);
    },
    enabled: updater !== undefined && data?.preferences.autoCheckApp === true,
    refetchInterval: LOOK_EVERY_MS,
    refetchOnWindowFocus: false,
  });
}
