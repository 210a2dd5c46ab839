/*
 * Decides whether a checkout's own data folder deserves a notice, and prints that notice as
 * warnings. Building the lines is kept apart from printing them, so the text can be had without
 * any output. Nothing is moved or changed on disk.
 */
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { defaultUserDataHome } from './paths.ts';

/** What to tell somebody who starts a checkout that still holds its own data, which is no longer used. */
export function legacyDataNoticeLines({
  cwd = process.cwd(),
  env,
  home,
}: {
  cwd?: string;
  env: NodeJS.ProcessEnv;
  home: string;
}): string[] {
  const data = resolve(cwd, 'data');
  // All three must hold for a notice: no home set by the variable, a config folder in the
  // checkout, and none yet in the home. Once the home has its own, the notice stops.
  if (env['BRIVORA_HOME'] || !existsSync(resolve(data, 'config')) || existsSync(resolve(home, 'data/config'))) return [];
  return [
    `Found an existing data/ store in this checkout (${data}).`,
    `Brivora now keeps user data in ${defaultUserDataHome}/data — shared across checkouts and the desktop app.`,
    `To adopt this checkout's data:  mv "${data}" "${defaultUserDataHome}/data"`,
    'Continuing with a fresh store. (Pin the old behavior with BRIVORA_HOME="$PWD".)',
  ];
}

export function printLegacyDataNotice(prefix: string, given: { env: NodeJS.ProcessEnv; home: string }): boolean {
  const lines = legacyDataNoticeLines(given);
  for (const line of lines) console.warn(`${prefix} ${line}`);
  return lines.length > 0;
}
