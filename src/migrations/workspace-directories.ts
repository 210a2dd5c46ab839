import { isRecord } from '@corvask/base/is-record.ts';

export interface WorkspaceDirectories {
  activeDir: string;
  /** Where a departed workspace lies now. */
  departedDir: string | undefined;
}

/** The directories of all workspaces that are not purged, in the order of the catalogue; none when it has no known form. */
export function workspaceDirectories(catalogue: unknown): WorkspaceDirectories[] {
  if (!isRecord(catalogue) || catalogue['version'] !== 1 || !Array.isArray(catalogue['workspaces'])) return [];
  return catalogue['workspaces'].filter(isRecord).flatMap(({ lifecycle, activeDir, departedDir }) => {
    if (lifecycle === 'purged' || lifecycle === 'purging' || typeof activeDir !== 'string') return [];
    return [{ activeDir, departedDir: typeof departedDir === 'string' ? departedDir : undefined }];
  });
}
