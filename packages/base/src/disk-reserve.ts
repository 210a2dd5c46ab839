import { randomBytes } from 'node:crypto';
import { existsSync, lstatSync, type StatsFs } from 'node:fs';
import { rm, statfs, truncate, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorCode, ifPossible } from './error-code.ts';

const SPARE_BYTES = 4 * 1024 * 1024;
/** What one task gets of it. Some lists are written anew beside the old ones. */
const PART_BYTES = SPARE_BYTES / 8;

/** Infinity where the disk doesn't tell, as some network disks. */
async function freeBytes(directory: string): Promise<number> {
  const { blocks = 0, bavail = 0, bsize = 0 } = await statfs(directory).catch((): Partial<StatsFs> => ({}));
  return blocks > 0 ? bavail * bsize : Infinity;
}

/** Whether hardly anything can be stored there any more. */
export const isNearlyFull = async (directory: string): Promise<boolean> => (await freeBytes(directory)) < SPARE_BYTES;

/** Whether something failed for this reason. */
export const isDiskFull = (error: unknown): boolean => ['ENOSPC', 'EDQUOT'].includes(errorCode(error) ?? '');

/**
 * A file that only takes up room, for what must go on when the disk is full: each `use` gives up a part of it, since whatever has filled the
 * disk fills that as well. The next `reserve` makes it whole again.
 */
export function diskReserve(root: string) {
  const file = join(root, 'state', 'spare-room');
  const sizeLeft = () => ifPossible(() => lstatSync(file).size) ?? 0;
  /** False when there is nothing left to give up. */
  const giveUpPart = async (): Promise<boolean> => {
    const size = sizeLeft();
    if (size > PART_BYTES) await truncate(file, size - PART_BYTES);
    else await rm(file, { force: true });
    return size > 0;
  };
  return {
    /** Whether there is room for what must go on. */
    isKept: (): boolean => existsSync(file),
    /** Creates the file, unless the disk is nearly full already. A home that has never run has no place for it. */
    async reserve(): Promise<void> {
      if (!existsSync(dirname(file)) || sizeLeft() === SPARE_BYTES) return;
      try {
        // Some file systems store what repeats itself in no room at all.
        if ((await freeBytes(dirname(file))) > 10 * SPARE_BYTES) await writeFile(file, randomBytes(SPARE_BYTES));
      } catch {
        await rm(file, { force: true });
      }
    },
    /** Does a task for which there must be room, also for what follows it: the last free bytes may be enough for the task alone. */
    async use<T>(task: () => Promise<T>): Promise<T> {
      if ((await freeBytes(dirname(file))) < PART_BYTES) await giveUpPart();
      for (;;) {
        try {
          return await task();
        } catch (error) {
          if (!isDiskFull(error) || !(await giveUpPart())) throw error;
        }
      }
    },
  };
}
