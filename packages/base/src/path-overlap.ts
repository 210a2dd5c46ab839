// Two homes must not share files: no home may lie in another, whatever their paths are called.
import { realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { errorCode } from './error-code.ts';
import { isInside } from './inside-directory.ts';

/** How two physical paths lie to each other. */
export function pathRelation(first: string, second: string, platform: string = process.platform): 'same' | 'overlapping' | 'separate' {
  const [one, other] = platform === 'win32' ? [first.toLowerCase(), second.toLowerCase()] : [first, second];
  if (one === other) return 'same';
  return isInside(one, other) || isInside(other, one) ? 'overlapping' : 'separate';
}

/** Where a path really leads, also when its last parts are still to be made. */
export async function physicalPath(path: string): Promise<string> {
  const absolute = resolve(path);
  for (let existing = absolute, missing = ''; ; missing = join(basename(existing), missing), existing = dirname(existing)) {
    try {
      return join(await realpath(existing), missing);
    } catch (error) {
      if (errorCode(error) !== 'ENOENT' || existing === dirname(existing)) return absolute;
    }
  }
}
