import { realpathSync } from 'node:fs';
import { resolve } from 'node:path';

/** The path with its links resolved, or only made absolute where there is nothing. */
export function canonicalPath(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return resolve(path);
  }
}
