import { opendir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '@corvask/base/error-code.ts';
import { turn } from '@corvask/base/turns.ts';

/** Raw output only helps to find faults. What an agent has said and done is kept for good, in other files. */
const KEPT_MS = 90 * 86_400_000;

/** Removes what agents had printed long ago. Gives the number of files. */
export async function removeOldLogs(directory: string, now: number): Promise<number> {
  let removed = 0;
  try {
    for await (const { name } of await opendir(directory)) {
      await turn();
      if (!/\.(stdout|stderr)\.log$/.test(name)) continue;
      const path = join(directory, name);
      if (now - (await stat(path)).mtimeMs <= KEPT_MS) continue;
      await rm(path, { force: true });
      removed += 1;
    }
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
  return removed;
}
