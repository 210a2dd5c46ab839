import { readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import * as z from 'zod';

const packageSchema = z.object({ version: z.string() });
let current: string | undefined;

/**
 * The version of the running release; "0.0.0" when no package file tells it. Unlike everything
 * else here it finds its file by itself: many parts ask for it, and the answer never changes.
 */
export function getCurrentVersion(): string {
  current ??=
    readPackageJson([process.env['BRIVORA_APP_HOME'] || undefined, process.cwd(), resolve(import.meta.dirname, '../..')]) ?? '0.0.0';
  return current;
}

function readPackageJson(directories: (string | undefined)[]): string | undefined {
  for (const directory of directories) {
    if (directory === undefined) continue;
    try {
      return packageSchema.parse(JSON.parse(readFileSync(join(directory, 'package.json'), 'utf8'))).version;
    } catch {
      // the next place may have one
    }
  }
  return undefined;
}
