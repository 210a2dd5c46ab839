// A repository's own settings can name programs that git runs while it only looks around. Agents write them; the owner's global ones,
// such as the filters for large files, are his.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { readForeignText } from '@corvask/base/read-text.ts';

/** What takes the place of such a setting, so that nothing is run and git goes on. Names come without capitals, but for their middle. */
const harmless: [name: RegExp, value: string][] = [
  [/^filter\..*\.(clean|smudge|process)$/s, ''],
  [/^filter\..*\.required$/s, 'false'],
  [/^merge\..*\.driver$/s, 'false'], // the owner decides
  [/^submodule\..*\.ignore$/s, 'dirty'],
  [/^remote\..*\.uploadpack$/s, 'git-upload-pack'],
  [/^remote\..*\.(vcs|proxy)$/s, ''],
  [/^credential\..*helper$/s, ''],
  [/^core\.sshcommand$/, 'ssh'],
  [/^core\.(askpass|gitproxy|alternaterefscommand)$/, ''],
];
const mostBytes = 1 << 20;
/** Words of which at least one stands in a file that has one of those settings, or leads to another file. */
const telling = /filter|driver|ignore|uploadpack|vcs|proxy|helper|sshcommand|askpass|alternaterefs|include|worktreeconfig/i;

/** Whether git has to be asked for the settings of the repository at the top of `directory`. */
export function mayNamePrograms(directory: string): boolean {
  try {
    const isElsewhere = existsSync(join(directory, '.git/commondir'));
    return isElsewhere || telling.test(readForeignText(join(directory, '.git/config'), mostBytes));
  } catch {
    return true; // a directory without it may be a repository all the same
  }
}

export const listSettings = ['config', '--list', '--show-scope', '--name-only', '--includes', '-z'];

/** The environment in which git runs none of the programs that the repository names, from what git lists. */
export function withoutPrograms(list: string): Record<string, string> {
  const parts = list.split('\0');
  const own = new Set(parts.filter((_, index) => index % 2 === 1 && ['local', 'worktree'].includes(parts[index - 1] ?? '')));
  const settings = Array.from(own).flatMap((name) => harmless.filter(([pattern]) => pattern.test(name)).map(([, value]) => [name, value]));
  const entries = settings.flatMap(([name = '', value = ''], index) => [
    [`GIT_CONFIG_KEY_${index}`, name],
    [`GIT_CONFIG_VALUE_${index}`, value],
  ]);
  return { GIT_CONFIG_COUNT: String(settings.length), ...Object.fromEntries(entries) };
}
