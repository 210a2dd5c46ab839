// Paths relative to a workspace, as pages and agents give them. No such path, and no link inside the workspace, leads out of it.
import { lstatSync, realpathSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { isAbsolute, join, normalize, relative, resolve, sep } from 'node:path';
import { CodedError } from './error-code.ts';
import { isTemporaryName } from './atomic-file.ts';
import { turn } from './turns.ts';

export class PathTraversal extends CodedError<'path_escape'> {
  override name = 'PathTraversal';
  constructor(path: string) {
    super('path_escape', `refused to escape workspace: ${path}`);
  }
}

export const isInside = (path: string, root: string): boolean => path === root || path.startsWith(root.endsWith(sep) ? root : root + sep);

/** No system opens a longer one, and reading it would cost more than its length. */
const MAX_PATH = 32_767;

/** The absolute path of a file in the workspace. Only the text is checked here; links are not looked at. */
export function resolveInside(workspace: string, path: string): string {
  if (path.length > MAX_PATH) throw new PathTraversal(path.slice(0, 100));
  const normal = normalize(path);
  const target = resolve(workspace, normal);
  if (isAbsolute(normal) || normal === '..' || normal.startsWith(`..${sep}`) || !isInside(target, resolve(workspace))) {
    throw new PathTraversal(path);
  }
  return target;
}

/** Where a path of the workspace leads, links followed. Throws as the file system does when it leads to nothing. */
export const followInside = async (workspace: string, path: string): Promise<string> => followInsideNow(workspace, path);

/** The synchronous form: handing something that small to another thread takes longer than the thing itself. */
export function followInsideNow(workspace: string, path: string): string {
  const target = realpathSync.native(resolveInside(workspace, path));
  if (!isInside(target, realpathSync.native(workspace))) throw new PathTraversal(path);
  return target;
}

export interface DirectoryListing {
  /** Relative to the workspace; empty for the workspace itself. */
  path: string;
  entries: DirectoryEntry[];
  /** How many entries come after these, and the one after which the listing goes on. */
  more: number;
  before?: string;
}

const MAX_LISTED = 5000;
/** Beyond so many, it would take too long to look at the times of all. */
const MAX_DATED = 100_000;

export interface DirectoryEntry {
  name: string;
  kind: 'dir' | 'file' | 'symlink' | 'other';
  /** Of files alone. */
  sizeBytes: number | null;
  mtime: string;
}

/**
 * The entries of a directory: its directories first, each group by name. One that has too many for a listing begins with those that
 * changed last, and goes on after the entry `before`.
 */
export async function listDir(workspace: string, path = '', before?: string): Promise<DirectoryListing> {
  const listed = relative(resolve(workspace), resolveInside(workspace, path));
  const directory = await followInside(workspace, path);
  if (!(await stat(directory)).isDirectory()) throw new Error(`not a directory: ${listed}`);
  const names = (await readdir(directory)).filter((name) => !isTemporaryName(name));
  if (names.length > MAX_DATED) {
    const { items, ...rest } = pageAfter(names.toSorted().toReversed(), (name) => name, before);
    return { path: listed, entries: await describeEntries(directory, items), ...rest };
  }
  const entries = await describeEntries(directory, names);
  const byName = new Intl.Collator().compare;
  if (entries.length <= MAX_LISTED) {
    const inOrder = entries.toSorted((a, b) => Number(b.kind === 'dir') - Number(a.kind === 'dir') || byName(a.name, b.name));
    return { path: listed, entries: inOrder, more: 0 };
  }
  const newestFirst = entries.toSorted((a, b) => (a.mtime === b.mtime ? byName(b.name, a.name) : a.mtime < b.mtime ? 1 : -1));
  const { items, ...rest } = pageAfter(newestFirst, ({ name }) => name, before);
  return { path: listed, entries: items, ...rest };
}

function pageAfter<T>(all: readonly T[], nameOf: (item: T) => string, before: string | undefined) {
  const start = before === undefined ? 0 : all.findIndex((item) => nameOf(item) === before) + 1;
  const items = all.slice(start, start + MAX_LISTED);
  const more = all.length - start - items.length;
  return { items, more, ...(more > 0 && { before: nameOf(items.at(-1)!) }) };
}

async function describeEntries(directory: string, names: readonly string[]): Promise<DirectoryEntry[]> {
  const entries: DirectoryEntry[] = [];
  for (const name of names) {
    await turn();
    const entry = describeEntry(join(directory, name), name);
    if (entry !== undefined) entries.push(entry);
  }
  return entries;
}

/** Undefined for one that has gone meanwhile. */
function describeEntry(path: string, name: string): DirectoryEntry | undefined {
  const found = lstatSync(path, { throwIfNoEntry: false });
  if (found === undefined) return undefined;
  const kind = found.isSymbolicLink() ? 'symlink' : found.isDirectory() ? 'dir' : found.isFile() ? 'file' : 'other';
  return { name, kind, sizeBytes: kind === 'file' ? found.size : null, mtime: found.mtime.toISOString() };
}
