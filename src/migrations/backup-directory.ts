import { copyFile, mkdir } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';

/** A directory under data/_backup that is named after this moment and what it is for. It is not made yet. */
export const backupDirectory = (home: string, label: string): string =>
  resolve(home, 'data/_backup', `${new Date().toISOString().replace(/[:.]/g, '-')}-${label}`);

/** Keeps a copy of a file, readable to the owner alone. */
export async function backUp(path: string, copy: string): Promise<void> {
  await mkdir(dirname(copy), { recursive: true, mode: 0o700 });
  await copyFile(path, copy);
}
