// Every file that the system replaces goes through here: a reader sees the old content or the new, never half of one.
// Names and modes are seen to at once: handing something that small to another thread takes longer than the thing itself.
import { closeSync, lstatSync, mkdirSync, openSync, realpathSync, rmSync, statSync } from 'node:fs';
import { link, open, readdir, readFile, readlink, rm, stat, symlink } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { errorCode } from './error-code.ts';
import { movePath } from './move-path.ts';
import { pidExists } from './process-identity.ts';

export interface WriteOptions {
  /** The mode of the file afterwards; by default the old file's, or the platform's for a new one. */
  mode?: number;
  /** Put the bytes and the new name on the disk before answering (default true). */
  sync?: boolean;
  /** Write only when no file has the name yet. */
  onlyIfFree?: boolean;
  /** Asked in the last moment before the file is replaced; false leaves it as it is. */
  onlyIf?: () => boolean;
  /** Replace a symbolic link itself instead of the file it leads to. */
  replaceLink?: boolean;
}

/** A write that the system refused, told as a sentence; `code` is the system's ("ENOSPC", "EACCES", ...). */
export class FileWriteError extends Error {
  override name = 'FileWriteError';
  readonly path: string;
  readonly code: string | undefined;
  constructor(path: string, cause: unknown) {
    const code = errorCode(cause);
    const reasons: Record<string, string> = {
      ENOSPC: 'the disk is full',
      EDQUOT: 'the disk quota is used up',
      EFBIG: 'the file would be larger than allowed',
      EACCES: 'this user may not write there',
      EPERM: 'this user may not write there',
      EROFS: 'the file system is read-only',
    };
    const reason = (code !== undefined ? reasons[code] : undefined) ?? (cause instanceof Error ? cause.message : String(cause));
    super(`Could not write ${path}: ${reason}. The file is as it was.`, { cause });
    this.path = path;
    this.code = code;
  }
}

const temporaryName = /^\.(.+)\.(\d+)-\d+\.tmp$/;
let writeCount = 0;

/** Whether a directory entry is something unfinished that will take another name; watchers and listings skip those. */
export const isTemporaryName = (name: string): boolean => temporaryName.test(name);

/**
 * A free name beside `target`, for building what then takes its place. Makes the directory, and clears what killed processes left there.
 */
export async function temporarySibling(target: string): Promise<string> {
  const directory = dirname(target);
  mkdirSync(directory, { recursive: true });
  await removeLeftovers(realpathSync.native(directory));
  writeCount += 1;
  // Cut, since a name may be as long as the file system allows.
  return join(directory, `.${basename(target).slice(0, 60)}.${process.pid}-${writeCount}.tmp`);
}

/**
 * Writes a file by way of a sibling that takes its name in one step. Large content may come in pieces, which are written
 * one after another without being joined. Gives false only when `onlyIfFree` or `onlyIf` kept it from writing.
 */
export async function writeFileAtomic(
  path: string,
  content: string | Uint8Array | Iterable<Uint8Array> | AsyncIterable<Uint8Array>,
  options: WriteOptions = {},
): Promise<boolean> {
  let temporary: string | undefined;
  try {
    const target = options.replaceLink ? resolve(path) : await linkTarget(path);
    const directory = dirname(target);
    const mode = options.mode ?? modeOf(target);
    temporary = await temporarySibling(target);
    const file = await open(temporary, 'wx', mode ?? 0o666);
    try {
      if (mode !== undefined) await file.chmod(mode).catch(() => undefined); // some disks know no modes
      // After a start with sudo, the files are still those of the user whose directory it is.
      const { uid, gid } = statSync(directory);
      if (process.getuid?.() === 0 && uid !== 0) await file.chown(uid, gid).catch(() => undefined);
      await file.writeFile(content);
      if (options.sync !== false) await file.sync();
    } finally {
      await file.close();
    }
    if (options.onlyIfFree) {
      try {
        if (!(await addName(temporary, target))) return false;
      } finally {
        await rm(temporary, { force: true });
      }
    } else if (!(await movePath(temporary, target, options.onlyIf))) {
      await rm(temporary, { force: true });
      return false;
    }
    if (options.sync !== false) await syncDirectory(directory);
    return true;
  } catch (error) {
    if (temporary !== undefined) await rm(temporary, { force: true }).catch(() => undefined);
    throw new FileWriteError(path, error);
  }
}

/** Gives a file one more name; false when something has that name. Unlike a rename, it can never replace anything. */
async function addName(path: string, name: string): Promise<boolean> {
  try {
    await link(path, name).catch(async (error: unknown) => {
      if (errorCode(error) === 'EEXIST') throw error;
      // exFAT and some network disks know no second names. The system's own copying fails where a disk knows no modes either.
      const content = await readFile(path);
      await using copy = await open(name, 'wx', modeOf(path));
      await copy.writeFile(content).catch(async (cause: unknown) => {
        await rm(name, { force: true });
        throw cause;
      });
      await copy.sync();
    });
    return true;
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false;
    throw error;
  }
}

/** Puts a symbolic link in the place of a file in one step. */
export async function writeLinkAtomic(path: string, target: string): Promise<void> {
  const temporary = await temporarySibling(path);
  await symlink(target, temporary);
  await movePath(temporary, path);
}

/** Where a write to `path` goes. A link that leads nowhere is as a rule one to a disk that is not there now: it must not be lost. */
async function linkTarget(path: string): Promise<string> {
  try {
    return realpathSync.native(path);
  } catch {
    const leadsTo = await readlink(path).catch(() => undefined);
    if (leadsTo !== undefined) throw new Error(`it is a link to ${leadsTo}, which is not there`);
    return resolve(path);
  }
}

/** The permission bits of an existing file. */
function modeOf(path: string): number | undefined {
  const found = lstatSync(path, { throwIfNoEntry: false });
  return found?.isFile() ? found.mode & 0o7777 : undefined;
}

/** Makes new, renamed and removed names in a directory survive a power cut, where the platform can. */
export async function syncDirectory(directory: string): Promise<void> {
  if (process.platform === 'win32') return;
  await using handle = await open(directory, 'r');
  await handle.sync().catch((error: unknown) => {
    if (errorCode(error) !== 'EINVAL') throw error; // some network disks sync files only
  });
}

export async function syncFile(path: string): Promise<void> {
  await using file = await open(path, process.platform === 'win32' ? 'r+' : 'r'); // Windows flushes only what may be written
  await file.sync();
}

/** Puts everything below a directory on the disk, before the directory is renamed into place. */
export async function syncTree(directory: string): Promise<void> {
  for (const entry of await readdir(directory, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    if (entry.isDirectory()) await syncDirectory(path);
    if (entry.isFile()) await syncFile(path);
  }
  await syncDirectory(directory);
}

const cleanups = new Map<string, Promise<void>>();

/**
 * Removes what writers that were killed left in a directory, which is to be named by its real path: it is looked at only once,
 * before the first write, since later the unfinished files are those of this very process.
 */
export function removeLeftovers(directory: string): Promise<void> {
  let done = cleanups.get(directory);
  if (done === undefined) {
    done = (async () => {
      for (const name of await readdir(directory)) {
        const pid = Number(temporaryName.exec(name)?.[2] ?? Number.NaN);
        if (Number.isNaN(pid) || (pid !== process.pid && pidExists(pid))) continue;
        await rm(join(directory, name), { recursive: true, force: true }).catch(() => undefined);
      }
    })().catch(() => undefined);
    cleanups.set(directory, done);
  }
  return done;
}

/** Moves a file that cannot be used out of the way, or what else lies in its place, under a name that is free, and gives that name. */
export async function setAside(path: string, label = 'unreadable'): Promise<string> {
  const stamp = Date.now();
  const isDirectory = lstatSync(path, { throwIfNoEntry: false })?.isDirectory();
  for (let attempt = 0; ; attempt += 1) {
    const target = `${path}.${label}-${stamp}${attempt === 0 ? '' : `-${attempt}`}`;
    try {
      // So that the new name replaces nothing but this empty one.
      if (isDirectory) mkdirSync(target);
      else closeSync(openSync(target, 'wx'));
    } catch (error) {
      if (errorCode(error) === 'EEXIST') continue;
      throw error;
    }
    try {
      await movePath(path, target); // a second name for another user's file is forbidden on Linux
      return target;
    } catch (error) {
      rmSync(target, { force: true, recursive: true });
      throw error;
    }
  }
}

export async function fileExists(path: string): Promise<boolean> {
  try {
    await stat(path);
    return true;
  } catch (error) {
    if (errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR') return false;
    throw error;
  }
}
