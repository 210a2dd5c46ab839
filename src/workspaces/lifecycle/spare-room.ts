import { randomBytes } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { errorCode } from '@corvask/base/error-code.ts';
import { isTaken } from './workspace-directories.ts';

/** The lists of workspaces and Sessions are written anew beside the old ones. */
const SPARE_BYTES = 4 * 1024 * 1024;

export const isDiskFull = (error: unknown): boolean => ['ENOSPC', 'EDQUOT'].includes(errorCode(error) ?? '');

/** A file that only takes up room, so that a full disk has some left for whatever makes more. */
export const createSpareRoom = (file: string) => ({
  /** Without enough room there is none to spare. */
  async keep(): Promise<void> {
    if (isTaken(file)) return;
    // Some file systems store what repeats itself in no room at all.
    await writeFile(file, randomBytes(SPARE_BYTES)).catch(() => rm(file, { force: true }));
  },
  /** Does a task a second time, with the room given up, when the disk was full. */
  async use<T>(task: () => Promise<T>): Promise<T> {
    try {
      return await task();
    } catch (error) {
      if (!isDiskFull(error) || !isTaken(file)) throw error;
      await rm(file);
      return task();
    }
  },
});
