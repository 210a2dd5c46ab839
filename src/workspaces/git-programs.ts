// A repository's own settings can name programs that git runs while it only looks around. Agents write them; the owner's global ones,
// such as the filters for large files, are his.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { readForeignText } from '@corvask/base/read-text.ts';

/** The values that make git go on without running a program. Git lists the first and last part of a name in lower case. */
const programSettingOverrides: [name: RegExp, value: string][] = [
  [/^filter\..*\.(clean|smudge|process)$/s, ''],
  [/^filter\..*\.required$/s, 'false'],
  [/^merge\..*\.driver$/s, 'false'], // the owner decides
  [/^submodule\..*\.ignore$/s, 'dirty'],
  [/^remote\..*\.uploadpack$/s, 'git-upload-pack'],
  [/^remote\..*\.(vcs|proxy)$/s, ''],
  [/^credential\..*helper$/s, ''],
  [/^core\.sshcommand$/, 'ssh'],
  // The owner's filter for large files has programs of its own.
  [/^lfs\.extension\..*\.(clean|smudge)$/s, 'cat'],
  [/^lfs\.customtransfer\..*\.path$/s, 'false'],
  [/^lfs\.(.*\.)?standalonetransferagent$/s, ''],
  [/^core\.(askpass|gitproxy|alternaterefscommand)$/, ''],
];
const MAX_CONFIG_BYTES = 1 << 20;
/** A settings file that matches none of these words neither names a program nor includes another file. */
const programSettingWords = /filter|driver|ignore|uploadpack|vcs|proxy|helper|sshcommand|askpass|alternaterefs|lfs|include|worktreeconfig/i;

/** Whether git has to be asked for the settings of the repository at the top of `directory`. */
export function mayNamePrograms(directory: string): boolean {
  try {
    const isElsewhere = existsSync(join(directory, '.git/commondir'));
    return isElsewhere || programSettingWords.test(readForeignText(join(directory, '.git/config'), MAX_CONFIG_BYTES));
  } catch {
    return true; // a directory without it may be a repository all the same
  }
}

export const listSettingsArgs = ['config', '--list', '--show-scope', '--name-only', '--includes', '-z'];

/** The environment in which git runs none of the programs that the repository names, from what git lists. */
export function environmentWithoutPrograms(list: string): Record<string, string> {
  const parts = list.split('\0');
  const repositorySettings = new Set(parts.filter((_, index) => index % 2 === 1 && ['local', 'worktree'].includes(parts[index - 1] ?? '')));
  const settings = Array.from(repositorySettings).flatMap((name) =>
    programSettingOverrides.filter(([pattern]) => pattern.test(name)).map(([, value]) => [name, value]),
  );
  const entries = settings.flatMap(([name = '', value = ''], index) => [
    [`GIT_CONFIG_KEY_${index}`, name],
    [`GIT_CONFIG_VALUE_${index}`, value],
  ]);
  return { GIT_CONFIG_COUNT: String(settings.length), ...Object.fromEntries(entries) };
}
