// Where the directories of workspaces lie below a home, also after it was moved, copied or restored under another user.
import { statSync } from 'node:fs';
import { join, resolve } from 'node:path';

export const workspacesRoot = (launcherRoot: string): string => resolve(launcherRoot, 'workspaces');
/** The parent of the offboarded ones, which may come back. */
export const departedRoot = (launcherRoot: string): string => resolve(launcherRoot, 'departed-workspaces');

const ID = /^[\w-]+$/;

/** The two places that a workspace's directory may have. Nothing anywhere else is moved or deleted, whatever a stored record says. */
export function workspacePlaces(launcherRoot: string, id: string): { active: string; departed: string } {
  if (!ID.test(id)) throw new Error(`no workspace has the id ${JSON.stringify(id)}`);
  return { active: join(workspacesRoot(launcherRoot), id), departed: join(departedRoot(launcherRoot), id) };
}

/** The directory of that id below one of the two, undefined when there is none. */
export function existingDirectory(root: string, id: string): string | undefined {
  if (!ID.test(id)) return undefined; // never a path
  const directory = join(root, id);
  return isDirectory(directory) ? directory : undefined;
}

export const isDirectory = (path: string): boolean => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;

export interface StoredDirectories {
  activeDir: string;
  /** Where a departed workspace lies now. */
  departedDir?: string | undefined;
}

/** The directories in this home, whatever the stored paths say: in a copied home those still lead to the original. */
export function currentDirectories(launcherRoot: string, id: string, stored: StoredDirectories): StoredDirectories {
  const roots = [workspacesRoot(launcherRoot), departedRoot(launcherRoot)] as const;
  if (roots.every((root) => existingDirectory(root, id) === undefined)) return stored;
  return { activeDir: join(roots[0], id), ...(stored.departedDir !== undefined && { departedDir: join(roots[1], id) }) };
}
