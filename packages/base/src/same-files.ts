import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { readdir, readlink } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { pipeline } from 'node:stream/promises';

/** Whether an installed release still has every file of the same one that has just come, byte for byte, but for those in `leftOut`. */
export async function hasFilesOf(fresh: string, installed: string, leftOut: readonly string[] = []): Promise<boolean> {
  for (const entry of await readdir(fresh, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    const name = relative(fresh, path);
    if (entry.isDirectory() || leftOut.includes(name)) continue;
    const contentOf = entry.isSymbolicLink() ? readlink : digestOf;
    if ((await contentOf(path)) !== (await contentOf(join(installed, name)).catch(() => undefined))) return false;
  }
  return true;
}

async function digestOf(path: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(path), hash);
  return hash.digest('hex');
}
