import { mkdtemp, mkdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

/** A directory of its own for one test, removed at the end of its scope: `await using home = await tempHome()`. */
export async function tempHome(files: Record<string, unknown> = {}, parent = tmpdir()) {
  const root = await mkdtemp(join(parent, 'brivora-test-'));
  const path = (...segments: string[]) => join(root, ...segments);
  for (const [name, content] of Object.entries(files)) {
    await mkdir(dirname(path(name)), { recursive: true });
    await writeFile(path(name), typeof content === 'string' ? content : JSON.stringify(content, null, 2));
  }
  // What a program that was just killed had started may still write there.
  return { root, path, [Symbol.asyncDispose]: () => rm(root, { recursive: true, force: true, maxRetries: 10 }) };
}
