// Older installations kept the owner's data beside the window's own profile. It moves into the home once.
import { constants, copyFile, cp, mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileExists, syncTree } from '@corvask/base/atomic-file.ts';
import { errorCode } from '@corvask/base/error-code.ts';
import { movePath } from '@corvask/base/move-path.ts';

/** Can be interrupted and run again: the old store stays complete until the new one is. */
export async function relocateLegacyData(legacyRoot: string, newRoot: string): Promise<'moved' | 'skipped'> {
  const legacy = join(legacyRoot, 'data');
  const target = join(newRoot, 'data');
  if (!(await fileExists(legacy)) || (await fileExists(target))) return 'skipped'; // a target may hold newer state
  const copy = join(newRoot, '.data.relocating');
  await mkdir(newRoot, { recursive: true, mode: 0o700 });
  await rm(copy, { recursive: true, force: true });
  // Sealed data needs the key file beside it, which moves as well.
  await copyFile(join(legacyRoot, 'sealing.key'), join(newRoot, 'sealing.key'), constants.COPYFILE_EXCL).catch((error: unknown) => {
    if (!['ENOENT', 'EEXIST'].includes(errorCode(error) ?? '')) throw error;
  });
  try {
    await movePath(legacy, target);
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw error;
    await cp(legacy, copy, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true });
    await syncTree(copy);
    await movePath(copy, target);
    // From here on the new store counts. The old one is kept, if need be under its old name.
    await movePath(legacy, join(legacyRoot, 'data.relocated')).catch(() => undefined);
  }
  const notice = `Brivora user data moved to ${target} on ${new Date().toISOString()}\n`;
  await writeFile(join(legacyRoot, 'DATA-MOVED.txt'), notice).catch(() => undefined); // the move is complete without this notice
  return 'moved';
}
