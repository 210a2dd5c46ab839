import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { rm, statfs, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorCode } from './error-code.ts';

/** Some lists are written anew beside the old ones. */
const SPARE_BYTES = 4 * 1024 * 1024;

export const isDiskFull = (error: unknown): boolean => ['ENOSPC', 'EDQUOT'].includes(errorCode(error) ?? '');

/**
 * A file that only takes up room, for what must go on when the disk is full: `use` then deletes it and does its task a second time. The next
 * `reserve` creates it again.
 */
export function diskReserve(root: string) {
  const file = join(root, 'state', 'spare-room');
  return {
    /** Whether there is room for what must go on. */
    isKept: (): boolean => existsSync(file),
    /** Creates the file, unless the disk is nearly full already. */
    async reserve(): Promise<void> {
      if (existsSync(file)) return;
      try {
        const { bavail, bsize } = await statfs(dirname(file));
        // Some file systems store what repeats itself in no room at all.
        if (bavail * bsize > 10 * SPARE_BYTES) await writeFile(file, randomBytes(SPARE_BYTES));
      } catch {
        await rm(file, { force: true });
      }
    },
    /** Does a task a second time, with the room given up, when the disk was full. */
    async use<T>(task: () => Promise<T>): Promise<T> {
      try {
        return await task();
      } catch (error) {
        if (!isDiskFull(error)) throw error;
        await rm(file, { force: true }); // another task may have given it up a moment ago
        return task();
      }
    },
  };
}
