import { renameSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { errorCode } from './error-code.ts';

const patienceMs = 2000;

/**
 * Gives a file or a directory another name in one step. `onlyIf` is asked right before; when it says false, nothing is moved and false
 * comes back. Windows refuses for some milliseconds while a virus scanner or an indexer looks at the file: there it is tried again.
 */
export async function movePath(path: string, name: string, onlyIf: () => boolean = () => true): Promise<boolean> {
  const deadline = performance.now() + patienceMs;
  for (let pause = 5; ; pause = Math.min(pause * 2, 200)) {
    if (!onlyIf()) return false;
    try {
      renameSync(path, name);
      return true;
    } catch (error) {
      const mayPass = process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(errorCode(error) ?? '');
      if (!mayPass || performance.now() > deadline) throw error;
    }
    await delay(pause);
  }
}
