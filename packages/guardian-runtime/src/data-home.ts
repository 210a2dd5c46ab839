import { chmodSync, lstatSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { errorCode } from '@corvask/base/error-code.ts';

/**
 * Makes the data home where there is none, closed to other users of the machine. The default home is closed to them also when it was made
 * before. One that its owner has put elsewhere keeps the mode that he gave it.
 */
export function makeDataHome(path: string, defaultHome: string = join(homedir(), '.brivora')): void {
  const home = resolve(path);
  mkdirSync(dirname(home), { recursive: true });
  try {
    mkdirSync(home, { mode: 0o700 });
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
    const found = lstatSync(home);
    const isOpen = found.isDirectory() && found.uid === process.getuid?.() && (found.mode & 0o077) !== 0;
    if (isOpen && home === resolve(defaultHome)) chmodSync(home, 0o700);
  }
}
