import { lstat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { inQueue } from '@corvask/base/write-queue.ts';
import { readWorkspaceFile, writeWorkspaceFile } from './workspace-files.ts';

const excludePath = '.git/info/exclude';

/** The temporary files of killed writers, which may have the whole content of a file. */
export const UNFINISHED_FILES = '.*.*-*.tmp';

/**
 * Keeps files out of the workspace's git history without touching a file that git tracks. Gives the lines that were not there
 * yet. Does nothing without a repository.
 */
export async function excludeFromGit(cwd: string, lines: readonly string[]): Promise<string[]> {
  let added: string[] = [];
  await editExcludes(cwd, (text) => {
    const present = text.split(/\r?\n/);
    added = lines.filter((line) => !present.includes(line));
    const separator = text === '' || text.endsWith('\n') ? '' : '\n';
    return added.length === 0 ? text : `${text}${separator}${added.join('\n')}\n`;
  });
  return added;
}

/** Takes such lines out again. */
export const includeInGit = (cwd: string, lines: readonly string[]): Promise<void> =>
  editExcludes(cwd, (text) => {
    const present = text.split(/(?<=\n)/);
    return present.filter((line) => !lines.includes(line.replace(/\r?\n$/, ''))).join('');
  });

const editExcludes = (cwd: string, edit: (text: string) => string): Promise<void> =>
  inQueue(`git-exclude:${resolve(cwd)}`, async () => {
    const git = await lstat(join(cwd, '.git')).catch(() => undefined);
    if (!git?.isDirectory()) return;
    const before = (await readWorkspaceFile(cwd, excludePath)) ?? '';
    const after = edit(before);
    if (after !== before) await writeWorkspaceFile(cwd, excludePath, after);
  });
