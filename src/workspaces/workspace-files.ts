// Files named by a path relative to a workspace, where each can be a pipe, a link or 2 GB: nothing else reads there. No such path, and no link inside
// the workspace, leads out of it.
import { mkdir, realpath, rm } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { removeLeftovers, writeFileAtomic, type WriteOptions } from '@corvask/base/atomic-file.ts';
import { errorCode, ifMissing } from '@corvask/base/error-code.ts';
import { followInside, followInsideNow, isInside, PathTraversal, resolveInside } from '@corvask/base/inside-directory.ts';
import { readForeignFile } from '@corvask/base/read-text.ts';

/** The largest file that a workspace shows or hands over. */
export const MAX_WORKSPACE_FILE_BYTES = 16 * 1024 * 1024;

/** Texts are mostly settings. Parsing larger ones would hold up the whole process. */
const MAX_TEXT_BYTES = 1 << 20;

/** The text of a file, undefined when there is none. Throws for pipes and the like, and for what is larger than `maxBytes`. */
export const readWorkspaceFile = async (
  workspace: string,
  path: string,
  { maxBytes = MAX_TEXT_BYTES }: { maxBytes?: number } = {},
): Promise<string | undefined> => (await readWorkspaceBytes(workspace, path, { maxBytes }))?.toString();

/** The same for files that may be no text. */
export async function readWorkspaceBytes(workspace: string, path: string, limits?: { maxBytes?: number }): Promise<Buffer | undefined> {
  return readWorkspaceBytesNow(workspace, path, limits);
}

/** The same at once, for small files. */
export function readWorkspaceBytesNow(
  workspace: string,
  path: string,
  { maxBytes = MAX_WORKSPACE_FILE_BYTES }: { maxBytes?: number } = {},
): Buffer | undefined {
  try {
    return readForeignFile(followInsideNow(workspace, path), maxBytes);
  } catch (error) {
    return ifMissing(undefined)(error);
  }
}

export interface WorkspaceWriteOptions extends Pick<WriteOptions, 'mode' | 'sync' | 'onlyIfFree' | 'onlyIf'> {
  /** The mode of directories that have to be made. */
  directoryMode?: number;
  /** Write to where a link in the file's place leads, instead of replacing the link. */
  throughLink?: boolean;
}

/**
 * Creates or replaces a file with its directories. A link in its place is replaced unless the options say otherwise.
 * Gives false only when `onlyIfFree` or `onlyIf` kept it from writing.
 */
export async function writeWorkspaceFile(
  workspace: string,
  path: string,
  content: Parameters<typeof writeFileAtomic>[1],
  { directoryMode, throughLink, ...options }: WorkspaceWriteOptions = {},
): Promise<boolean> {
  const namedPath = resolveInside(workspace, path);
  const target = throughLink ? await followInside(workspace, path).catch(ifMissing(namedPath)) : namedPath;
  const root = await realpath(workspace);
  if (target === resolve(workspace) || !isInside(await nearestExisting(dirname(target)), root)) throw new PathTraversal(path);
  await mkdir(dirname(target), { recursive: true, mode: directoryMode });
  const directory = await realpath(dirname(target));
  if (!isInside(directory, root)) throw new PathTraversal(path);
  return writeFileAtomic(join(directory, basename(target)), content, { ...options, replaceLink: true });
}

/** Removes a file, or the link in its place; a missing one is fine. */
export async function removeWorkspaceFile(workspace: string, path: string): Promise<void> {
  const target = resolveInside(workspace, path);
  const directory = await followInside(workspace, dirname(path)).catch(ifMissing(undefined));
  if (directory === undefined) return;
  await rm(join(directory, basename(target)), { force: true });
  await removeLeftovers(directory); // they may have the file's content
}

/** Removes what a killed process had not finished writing beside a file. */
export async function removeUnfinishedWrites(workspace: string, path: string): Promise<void> {
  const directory = await followInside(workspace, dirname(path)).catch(() => undefined);
  if (directory !== undefined) await removeLeftovers(directory);
}

async function nearestExisting(directory: string): Promise<string> {
  try {
    return await realpath(directory);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT' || dirname(directory) === directory) throw error;
    return nearestExisting(dirname(directory));
  }
}
