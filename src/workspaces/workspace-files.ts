// Files named by a path relative to a workspace. No such path, and no link inside the workspace, leads out of it.
import { realpathSync } from 'node:fs';
import { mkdir, readdir, realpath, lstat, rm, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, normalize, relative, resolve, sep } from 'node:path';
import { isTemporaryName, removeLeftovers, writeFileAtomic, type WriteOptions } from '@corvask/base/atomic-file.ts';
import { errorCode } from '@corvask/base/error-code.ts';
import { readForeignFile } from '@corvask/base/read-text.ts';

export class PathTraversal extends Error {
  override name = 'PathTraversal';
  readonly code = 'path_escape';
  /** As the caller gave it. */
  readonly attempted: string;
  constructor(attempted: string) {
    super(`refused to escape workspace: ${attempted}`);
    this.attempted = attempted;
  }
}

const isInside = (path: string, root: string): boolean => path === root || path.startsWith(root.endsWith(sep) ? root : root + sep);

/** The absolute path of a file in the workspace. Only the text is checked here; links are not looked at. */
export function resolveInside(workspace: string, path: string): string {
  const normal = normalize(path);
  const target = resolve(workspace, normal);
  if (isAbsolute(normal) || normal === '..' || normal.startsWith(`..${sep}`) || !isInside(target, resolve(workspace))) {
    throw new PathTraversal(path);
  }
  return target;
}

/** Where a path of the workspace leads, links followed. Throws as the file system does when it leads to nothing. */
export const followInside = async (workspace: string, path: string): Promise<string> => followInsideNow(workspace, path);

/** The same at once: handing something that small to another thread takes longer than the thing itself. */
export function followInsideNow(workspace: string, path: string): string {
  const target = realpathSync.native(resolveInside(workspace, path));
  if (!isInside(target, realpathSync.native(workspace))) throw new PathTraversal(path);
  return target;
}

const ifMissing =
  <T>(value: T) =>
  (error: unknown): T => {
    if (errorCode(error) === 'ENOENT') return value;
    throw error;
  };

/** The largest file that a workspace shows or hands over. */
export const MAX_WORKSPACE_FILE_BYTES = 16 * 1024 * 1024;

/** The text of a file, undefined when there is none. Throws for pipes and the like, and for what is larger than `maxBytes`. */
export const readWorkspaceFile = async (workspace: string, path: string, limits?: { maxBytes?: number }): Promise<string | undefined> =>
  (await readWorkspaceBytes(workspace, path, limits))?.toString();

/** The same for files that may be no text. */
export async function readWorkspaceBytes(
  workspace: string,
  path: string,
  { maxBytes = MAX_WORKSPACE_FILE_BYTES }: { maxBytes?: number } = {},
): Promise<Buffer | undefined> {
  return followInside(workspace, path)
    .then((file) => readForeignFile(file, maxBytes))
    .catch(ifMissing(undefined));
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
  const named = resolveInside(workspace, path);
  const target = throughLink ? await followInside(workspace, path).catch(ifMissing(named)) : named;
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
  await removeLeftovers(directory); // may hold what the file held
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

export interface DirectoryListing {
  /** Relative to the workspace; empty for the workspace itself. */
  path: string;
  entries: DirectoryEntry[];
}

export interface DirectoryEntry {
  name: string;
  kind: 'dir' | 'file' | 'symlink' | 'other';
  /** Of files alone. */
  sizeBytes: number | null;
  mtime: string;
}

/** The entries of a directory: its directories first, each group by name. */
export async function listDir(workspace: string, path = ''): Promise<DirectoryListing> {
  const listed = relative(resolve(workspace), resolveInside(workspace, path));
  const directory = await followInside(workspace, path);
  if (!(await stat(directory)).isDirectory()) throw new Error(`not a directory: ${listed}`);
  const names = (await readdir(directory)).filter((name) => !isTemporaryName(name));
  const entries = await Promise.all(names.map((name) => describeEntry(join(directory, name), name).catch(() => undefined)));
  const byName = new Intl.Collator().compare;
  return {
    path: listed,
    entries: entries
      .filter((entry) => entry !== undefined)
      .toSorted((a, b) => Number(b.kind === 'dir') - Number(a.kind === 'dir') || byName(a.name, b.name)),
  };
}

async function describeEntry(path: string, name: string): Promise<DirectoryEntry> {
  const found = await lstat(path);
  const kind = found.isSymbolicLink() ? 'symlink' : found.isDirectory() ? 'dir' : found.isFile() ? 'file' : 'other';
  return { name, kind, sizeBytes: kind === 'file' ? found.size : null, mtime: found.mtime.toISOString() };
}
