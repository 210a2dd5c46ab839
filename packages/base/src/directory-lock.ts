// A lock between processes is a directory that holds one file, named after its holder. It is built under another name
// and renamed into place, so it is never seen without its holder; a dead holder is removed by removing exactly that
// file, so two takers can never break each other's fresh lock. Each step is too small to be worth another thread.
import { randomBytes } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, rmdirSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { FileWriteError, temporarySibling } from './atomic-file.ts';
import { canonicalPath } from './canonical-path.ts';
import { CodedError, errorCode } from './error-code.ts';
import { isRecord } from './is-record.ts';
import { movePath } from './move-path.ts';
import { bootId, currentProcessStartedAt, processAlive } from './process-identity.ts';

export interface LockOwner {
  pid: number;
  startedAt?: number;
  bootId?: string;
  /** The directory of the lock as its holder knows it. */
  place?: string;
  /** What the holder says about itself. */
  details?: Record<string, unknown>;
}

export interface DirectoryLock {
  readonly directory: string;
  /** Whether the lock is still this holder's; false after a takeover or a removed directory. */
  isOurs(): Promise<boolean>;
  /** Gives the lock the time of now. */
  touch(): void;
  /** Gives the lock back; more calls do nothing. */
  release(): Promise<void>;
}

/** Another live process holds the lock, or this one already does. */
export class DirectoryLockedError extends CodedError<'directory_locked'> {
  override name = 'DirectoryLockedError';
  readonly directory: string;
  readonly owner: LockOwner | undefined;
  constructor(directory: string, owner: LockOwner | undefined) {
    super('directory_locked', owner === undefined ? `${directory} is locked` : `${directory} is locked by process ${owner.pid}`);
    this.directory = directory;
    this.owner = owner;
  }
}

/** The message says whose the lock is, and what helps. */
class ForeignLockError extends Error {
  override name = 'ForeignLockError';
}

/** Older releases gave every holder the same name. */
const ownerFile = /^owner(?:-[0-9a-f]+)?\.json$/;

/** Takes the lock or throws `DirectoryLockedError`; a holder in this process counts like any other. */
export async function acquireDirectoryLock(directory: string, details?: Record<string, unknown>): Promise<DirectoryLock> {
  try {
    return await createLockDirectory(directory, details);
  } catch (error) {
    if (error instanceof DirectoryLockedError || error instanceof ForeignLockError) throw error;
    const advice = errorCode(error) === 'EACCES' ? foreignOwnerAdvice(directory) : undefined;
    throw advice === undefined ? new FileWriteError(directory, error) : new ForeignLockError(advice, { cause: error });
  }
}

async function createLockDirectory(directory: string, details?: Record<string, unknown>): Promise<DirectoryLock> {
  const id = randomBytes(8).toString('hex');
  const name = `owner-${id}.json`;
  const building = await temporarySibling(directory);
  const place = join(canonicalPath(dirname(directory)), basename(directory));
  const owner: LockOwner = { pid: process.pid, startedAt: currentProcessStartedAt(), bootId: bootId(), place, ...(details && { details }) };
  mkdirSync(building, { mode: 0o700 });
  try {
    writeFileSync(join(building, name), JSON.stringify(owner), { mode: 0o600 });
    for (let attempt = 0; ; attempt += 1) {
      try {
        await movePath(building, directory, () => removeDeadLock(directory));
        break;
      } catch (error) {
        // another process has taken it at this moment: the next attempt finds its holder
        if (!['EEXIST', 'ENOTEMPTY'].includes(errorCode(error) ?? '') || attempt >= 20) throw error;
      }
    }
  } catch (error) {
    rmSync(building, { recursive: true, force: true });
    throw error;
  }
  let released = false;
  return {
    directory,
    isOurs: async () => !released && ownerFileNames(directory).includes(name),
    touch: () => {
      try {
        utimesSync(join(directory, name), new Date(), new Date());
      } catch {
        // The lock is gone, as `isOurs` tells.
      }
    },
    release: async () => {
      if (released) return;
      released = true;
      rmSync(join(directory, name), { force: true });
      removeIfFree(directory);
    },
  };
}

/** The live holder of a lock, undefined when it is free. */
export async function lockHolder(directory: string): Promise<LockOwner | undefined> {
  for (const name of ownerFileNames(directory)) {
    const owner = liveOwner(join(directory, name));
    if (owner !== undefined) return owner;
  }
  return undefined;
}

/** Whether a lock has only come along with a copy of what it guards: its holder has it in another place. */
export function isCopied(path: string, place: string | undefined): boolean {
  if (place === undefined || place === canonicalPath(dirname(path))) return false;
  try {
    const [here, there] = [path, join(place, basename(path))].map((file) => statSync(file, { bigint: true }));
    return here?.ino !== there?.ino || here?.dev !== there?.dev;
  } catch {
    return false; // what was guarded may have been moved
  }
}

/** Removes what a dead holder has left, and throws for a live one. */
function removeDeadLock(directory: string): true {
  for (const name of ownerFileNames(directory)) {
    const owner = liveOwner(join(directory, name));
    if (owner !== undefined) throw new DirectoryLockedError(directory, owner);
    rmSync(join(directory, name), { force: true });
  }
  removeIfFree(directory);
  return true;
}

/** What other programs have put there doesn't count: a Mac leaves a file in each directory that its owner looks into. */
function removeIfFree(directory: string): void {
  try {
    for (const name of readdirSync(directory)) if (!ownerFile.test(name)) rmSync(join(directory, name), { recursive: true, force: true });
    rmdirSync(directory);
  } catch {
    // Another process may have taken the lock already.
  }
}

function ownerFileNames(directory: string): string[] {
  try {
    return readdirSync(directory).filter((name) => ownerFile.test(name));
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    const advice = errorCode(error) === 'EACCES' ? foreignOwnerAdvice(directory) : undefined;
    throw advice === undefined ? error : new ForeignLockError(advice, { cause: error });
  }
}

/** What helps after a start with sudo: the lock, or the directory that it is to lie in, is another user's. */
function foreignOwnerAdvice(directory: string): string | undefined {
  const owned = [directory, dirname(directory)].map((path) => ({ path, uid: statSync(path, { throwIfNoEntry: false })?.uid }));
  const foreign = owned.find(({ uid }) => uid !== undefined && uid !== process.getuid?.());
  if (foreign === undefined) return undefined;
  const owner = foreign.uid === 0 ? 'root' : `user ${foreign.uid}`;
  const root = dirname(dirname(directory));
  const home = ['data', 'workspaces'].includes(basename(root)) ? dirname(root) : root;
  return `${foreign.path} belongs to ${owner}, as after a start with sudo. This gives your files back to you: sudo chown -R "$USER" "${home}"`;
}

function liveOwner(path: string): LockOwner | undefined {
  const owner = readOwner(path);
  return owner !== undefined && processAlive(owner) && !isCopied(path, owner.place) ? owner : undefined;
}

function readOwner(path: string): LockOwner | undefined {
  try {
    const owner: unknown = JSON.parse(readFileSync(path, 'utf8'));
    return isOwner(owner) ? owner : undefined;
  } catch (error) {
    if (errorCode(error) === 'ENOENT' || error instanceof SyntaxError) return undefined;
    throw error;
  }
}

const isOwner = (value: unknown): value is LockOwner => isRecord(value) && typeof value['pid'] === 'number';

/** Runs `task` while holding the lock; waits up to `waitMs` for it, then throws `DirectoryLockedError`. */
export async function withDirectoryLock<T>(
  directory: string,
  task: () => Promise<T>,
  { waitMs = 30_000, pollMs = 10, details }: { waitMs?: number; pollMs?: number; details?: Record<string, unknown> } = {},
): Promise<T> {
  const deadline = performance.now() + waitMs;
  let lock: DirectoryLock;
  for (;;) {
    try {
      lock = await acquireDirectoryLock(directory, details);
      break;
    } catch (error) {
      if (!(error instanceof DirectoryLockedError) || performance.now() >= deadline) throw error;
      await delay(pollMs);
    }
  }
  try {
    return await task();
  } finally {
    await lock.release();
  }
}
