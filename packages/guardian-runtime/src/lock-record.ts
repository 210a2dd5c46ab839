// Who a lock directory belongs to, for those who only look. Older releases wrote `owner.json`; others may run another release.
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isCopied } from '@corvask/base/directory-lock.ts';
import { errorCode } from '@corvask/base/error-code.ts';
import { isRecord, membersOf } from '@corvask/base/is-record.ts';
import { loadJsonFile } from '@corvask/base/json-file.ts';
import { bootId as thisBoot, processAlive } from '@corvask/base/process-identity.ts';
import { isSameComputer, thisComputer } from './this-computer.ts';

interface LockRecord {
  pid: number;
  launcher: string;
  /** ISO-8601. */
  acquiredAt: string | null;
  /** A holder on another machine counts as alive, since that can't be checked from here. */
  isActive: boolean;
  /** That other machine, and when it last touched its lock. */
  elsewhere?: { host: string; seenAt: Date };
  /** Left behind by a supervisor that was killed: the next one of the home stops it. */
  isOrphan: boolean;
}

/** What is wrong with a record, with its path. */
export class LockRecordError extends Error {
  override name = 'LockRecordError';
}

export interface LockRecordOptions {
  hostname?: string;
  isProcessAlive?: (pid: number) => boolean;
}

/** Undefined for a free lock. */
export async function readLockRecord(
  directory: string,
  { hostname, isProcessAlive }: LockRecordOptions = {},
): Promise<LockRecord | undefined> {
  const names = await readdir(directory).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return [];
    throw new LockRecordError(`Runtime owner metadata is unreadable at ${directory}`, { cause: error });
  });
  const name = names.find((candidate) => /^owner(?:-[0-9a-f]+)?\.json$/.test(candidate));
  if (name === undefined) return undefined;
  const path = join(directory, name);
  const stored = await loadJsonFile(path).catch((cause: unknown) => {
    throw new LockRecordError(`Runtime owner metadata is unreadable at ${path}`, { cause });
  });
  if (stored === undefined) return undefined; // given back meanwhile
  const record = isRecord(stored) && isRecord(stored['details']) ? { ...stored['details'], ...stored } : stored;
  const { pid, launcher, hostname: host, computerId, acquiredAt, startedAt, bootId, place } = membersOf(record);
  if (typeof pid !== 'number' || !Number.isInteger(pid) || typeof launcher !== 'string') {
    throw new LockRecordError(`Runtime owner metadata is invalid at ${path}`);
  }
  const isHere =
    typeof host !== 'string' ||
    isSameComputer(
      { hostname: host, ...(typeof computerId === 'string' && { computerId }) },
      { ...thisComputer(), ...(hostname && { hostname }) },
    ) ||
    (bootId !== '' && bootId === thisBoot()); // a container has a new name each time, and some laptops one for each network
  const isAlive = () =>
    isProcessAlive?.(pid) ??
    processAlive({ pid, ...(typeof startedAt === 'number' && { startedAt }), ...(typeof bootId === 'string' && { bootId }) });
  const isActive = !isHere || (isAlive() && !isCopied(path, typeof place === 'string' ? place : undefined));
  const since = typeof acquiredAt === 'string' ? acquiredAt : null;
  return {
    pid,
    launcher,
    acquiredAt: since,
    isActive,
    isOrphan: isActive && isHere && isOrphanedServer(record),
    ...(!isHere && { elsewhere: { host, seenAt: (await stat(path)).mtime } }),
  };
}

/** What to ask the owner: only he knows whether the home has moved or lies on both computers. */
export const elsewhereWarning = ({ host, seenAt }: NonNullable<LockRecord['elsewhere']>): string =>
  `It was open on "${host}", whose last sign of life is of ${seenAt.toLocaleString('en-GB', { dateStyle: 'medium', timeStyle: 'short' })}. ` +
  'If it is open there now, both would trade.';

/** Whether the supervisor of a server has died, by the `details` in the server's lock. */
export function isOrphanedServer(details: unknown): boolean {
  const { guardianPid: pid, guardianStartedAt: startedAt } = membersOf(details);
  return typeof pid === 'number' && !processAlive({ pid, startedAt: typeof startedAt === 'number' ? startedAt : undefined });
}
