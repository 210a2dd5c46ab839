import { existsSync } from 'node:fs';
import { resolve } from 'node:path';

interface Start {
  env: Record<string, string | undefined>;
  home: string;
  cwd?: string;
}

/** What to tell the owner when he starts a checkout that still holds its own data, which is no longer used. */
export function legacyDataNoticeLines({ env, home, cwd = process.cwd() }: Start): string[] {
  const data = resolve(cwd, 'data');
  const used = resolve(home, 'data');
  if (env['BRIVORA_HOME'] || !existsSync(resolve(data, 'config')) || existsSync(resolve(used, 'config'))) return [];
  return [
    `Found an existing data/ store in this checkout (${data}).`,
    `Brivora now keeps user data in ${used} — shared across checkouts and the desktop app.`,
    `To adopt this checkout's data:  mv "${data}" "${used}"`,
    'Continuing with a fresh store. (Pin the old behavior with BRIVORA_HOME="$PWD".)',
  ];
}

/** The first process of a home prints it; the processes that it starts are given the home, and print nothing. */
export function printLegacyDataNotice(prefix: string, start: Start): void {
  for (const line of legacyDataNoticeLines(start)) console.warn(`${prefix} ${line}`);
}
