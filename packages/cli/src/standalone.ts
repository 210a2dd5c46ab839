// Whether the launcher runs as one executable with its resources beside it, instead of as scripts in a release directory.
import { readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { isRecord } from '@corvask/base/is-record.ts';

type Env = Record<string, string | undefined>;

/** The build of such an executable defines this name. */
declare const BRIVORA_STANDALONE: boolean | undefined;
export const isStandaloneExecutable = (): boolean => typeof BRIVORA_STANDALONE !== 'undefined' && BRIVORA_STANDALONE;

export const resolveStandaloneResourceRoot = (env: Env, executable: string): string =>
  resolve(env['BRIVORA_APP_HOME']?.trim() || join(dirname(dirname(executable)), 'share/brivora'));

const nameOfContent = /^[A-Za-z0-9._-]{1,128}$/;

/** Null when nothing names the content; what is damaged is passed over. */
export function resolveStandaloneContentIdentity(
  resourceRoot: string,
  env: Env,
  readText = (path: string) => readFileSync(path, 'utf8'),
): string | null {
  const given = env['BRIVORA_RUNTIME_CONTENT_IDENTITY']?.trim() ?? '';
  if (nameOfContent.test(given)) return given;
  for (const directory of [resolve(resourceRoot, '../..'), resourceRoot]) {
    try {
      const release: unknown = JSON.parse(readText(join(directory, 'release.json')));
      const identity = isRecord(release) ? release['contentIdentity'] : undefined;
      if (typeof identity === 'string' && nameOfContent.test(identity)) return identity;
    } catch {
      // the next place may have one
    }
  }
  return null;
}
