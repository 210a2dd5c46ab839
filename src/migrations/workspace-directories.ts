import { isRecord } from '@corvask/base/is-record.ts';
import { currentDirectories, isDirectory, type StoredDirectories } from '../core/workspace-places.ts';

/**
 * The directories of all workspaces that are not purged, in the order of the catalogue; none when it has no known form. A
 * missing directory is left out, or a migration would create an empty one.
 */
export function workspaceDirectories(launcherRoot: string, catalogue: unknown): Partial<StoredDirectories>[] {
  if (!isRecord(catalogue) || catalogue['version'] !== 1 || !Array.isArray(catalogue['workspaces'])) return [];
  return catalogue['workspaces'].filter(isRecord).flatMap(({ id: named, lifecycle, activeDir, departedDir }) => {
    if (lifecycle === 'purged' || lifecycle === 'purging' || typeof activeDir !== 'string') return [];
    const id = typeof named === 'string' ? named : undefined;
    const stored = { activeDir, ...(typeof departedDir === 'string' && { departedDir }) };
    const here: StoredDirectories = id === undefined ? stored : currentDirectories(launcherRoot, id, stored);
    return [
      {
        ...(isDirectory(here.activeDir) && { activeDir: here.activeDir }),
        ...(here.departedDir !== undefined && isDirectory(here.departedDir) && { departedDir: here.departedDir }),
      },
    ];
  });
}
