// Where the directories of workspaces lie, and how one gets from place to place without losing a file.
import { statSync } from 'node:fs';
import { chmod, cp, lstat, mkdir, readdir, rename, rm } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { syncDirectory, syncTree, temporarySibling } from '@corvask/base/atomic-file.ts';
import { errorCode } from '@corvask/base/error-code.ts';

/** The parent of all active workspaces. */
export const workspacesRoot = (launcherRoot: string): string => resolve(launcherRoot, 'workspaces');
/** The parent of the offboarded ones, which may come back. */
export const departedRoot = (launcherRoot: string): string => resolve(launcherRoot, 'departed-workspaces');

/** The directory of that id below one of the two, undefined when there is none. */
export function existingDirectory(root: string, id: string): string | undefined {
  if (!/^[\w-]+$/.test(id)) return undefined; // never a path
  const directory = join(root, id);
  return statSync(directory, { throwIfNoEntry: false })?.isDirectory() ? directory : undefined;
}

/**
 * Gives a directory another place, on another drive too. The destination appears only once it is complete, and the source
 * goes only then; whatever is cut off in the middle can be asked for again. Sockets and pipes stay behind.
 */
export async function moveDirectory(source: string, destination: string): Promise<void> {
  await mkdir(dirname(destination), { recursive: true });
  try {
    await rename(source, destination);
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw error;
    await moveAcrossDrives(source, destination);
  }
  await syncDirectory(dirname(destination));
  await syncDirectory(dirname(source));
}

async function moveAcrossDrives(source: string, destination: string): Promise<void> {
  const copy = await temporarySibling(destination);
  try {
    await cp(source, copy, {
      recursive: true,
      verbatimSymlinks: true, // else a relative link leads back to what is deleted below
      preserveTimestamps: true,
      filter: async (path) => {
        const entry = await lstat(path);
        return entry.isFile() || entry.isDirectory() || entry.isSymbolicLink();
      },
    });
    await syncTree(copy);
    await rename(copy, destination);
  } catch (error) {
    await removeDirectory(copy).catch(() => undefined);
    throw error;
  }
  await syncDirectory(dirname(destination));
  // In one step, so that no half-deleted directory is ever taken for the workspace.
  const old = await temporarySibling(source);
  await rename(source, old);
  await removeDirectory(old).catch(() => undefined); // the next start tries again
}

/** Deletes a directory with everything in it, directories that may not be written to included; a missing one is fine. */
export async function removeDirectory(directory: string): Promise<void> {
  const options = { recursive: true, force: true, maxRetries: 5, retryDelay: 100 };
  try {
    await rm(directory, options);
  } catch (error) {
    if (errorCode(error) !== 'EACCES') throw error;
    await makeWritable(directory);
    await rm(directory, options);
  }
}

async function makeWritable(directory: string): Promise<void> {
  await chmod(directory, 0o700);
  for (const entry of await readdir(directory, { withFileTypes: true })) {
    if (entry.isDirectory()) await makeWritable(join(directory, entry.name));
  }
}
