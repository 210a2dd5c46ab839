import { realpathSync } from 'node:fs';
import { resolve } from 'node:path';

/** Where a path leads, links followed; of one that leads to nothing, its absolute form. */
export function canonicalPath(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return resolve(path);
  }
}
