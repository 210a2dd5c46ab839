// Where the directories of workspaces lie, and how one gets from place to place without losing a file.
import { lstatSync } from 'node:fs';
import { chmod, cp, lstat, mkdir, readdir, realpath, rm, symlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isTemporaryName, syncDirectory, syncTree, temporarySibling } from '@corvask/base/atomic-file.ts';
import { errorCode } from '@corvask/base/error-code.ts';
import { movePath } from '@corvask/base/move-path.ts';
import { departedRoot, workspacesRoot } from '#src/core/workspace-places.ts';

/** Whether there is anything at the path, even a link to a drive that isn't connected. */
export const isPathTaken = (path: string): boolean => lstatSync(path, { throwIfNoEntry: false }) !== undefined;

/**
 * Brings a workspace to one of its two places, wherever a move that was cut off has left it. When both are taken, the workspace
 * is the one that is a repository, and of two the one that has arrived; the other is kept beside it under another name.
 * Gives false when there is none at all.
 */
export async function settleDirectory({ from, to }: { from: string; to: string }): Promise<boolean> {
  if (!isPathTaken(from)) return isPathTaken(to);
  if (isPathTaken(to)) {
    const hasArrived = isPathTaken(join(to, '.git')) || !isPathTaken(join(from, '.git'));
    const other = hasArrived ? from : to;
    await movePath(other, `${other}.leftover-${Date.now()}`);
    if (hasArrived) return true;
  }
  await moveDirectory(from, to);
  return true;
}

/**
 * Gives a directory another place, on another drive too. The destination appears only once it is complete, and the source
 * goes only then; whatever is cut off in the middle can be asked for again. Sockets and pipes stay behind.
 */
export async function moveDirectory(source: string, destination: string): Promise<void> {
  await mkdir(dirname(destination), { recursive: true });
  if ((await lstat(source)).isSymbolicLink()) {
    // The owner keeps it elsewhere. It stays there, and what leads to it must do so from the new place too.
    await symlink(await realpath(source), destination);
    await rm(source);
  } else {
    await movePath(source, destination).catch((error: unknown) => {
      if (errorCode(error) !== 'EXDEV') throw error;
      return moveAcrossDrives(source, destination);
    });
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
    await movePath(copy, destination);
  } catch (error) {
    await removeDirectory(copy).catch(() => undefined);
    throw error;
  }
  await syncDirectory(dirname(destination));
  // In one step, so that no half-deleted directory is ever taken for the workspace.
  const discarded = await temporarySibling(source);
  await movePath(source, discarded);
  await removeDirectory(discarded).catch(() => undefined); // the next start tries again
}

/** Deletes what moves that were cut off have left of their copies. For the start, when nothing is being moved. */
export async function removeUnfinishedMoves(launcherRoot: string): Promise<void> {
  for (const root of [workspacesRoot(launcherRoot), departedRoot(launcherRoot)]) {
    const names = await readdir(root).catch(() => []);
    for (const name of names.filter(isTemporaryName)) await removeDirectory(join(root, name)).catch(() => undefined);
  }
}

/** Deletes a directory with everything in it, directories that may not be written to included; a missing one is fine. */
export async function removeDirectory(directory: string): Promise<void> {
  const options = { recursive: true, force: true, maxRetries: 5, retryDelay: 100 };
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await rm(directory, options);
    } catch (error) {
      if (errorCode(error) !== 'EACCES' || attempt === 5 || !lstatSync(directory).isDirectory()) throw error;
      await makeWritable(directory);
    }
  }
}

/** What is gone already is fine: a removal that has failed at one place may still go on at others. */
async function makeWritable(directory: string): Promise<void> {
  await chmod(directory, 0o700).catch(() => undefined);
  for (const entry of await readdir(directory, { withFileTypes: true }).catch(() => [])) {
    if (entry.isDirectory()) await makeWritable(join(directory, entry.name));
  }
}
