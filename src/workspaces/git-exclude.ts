import { lstat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { inQueue } from '@corvask/base/write-queue.ts';
import { readWorkspaceFile, writeWorkspaceFile } from './workspace-files.ts';

const excludePath = '.git/info/exclude';

/** What a killed writer leaves beside a file, with all that the file was to hold. */
export const UNFINISHED_FILES = '.*.*-*.tmp';

/** Keeps files out of the workspace's git history without touching a file that git tracks. Does nothing without a repository. */
export function excludeFromGit(cwd: string, lines: readonly string[]): Promise<void> {
  return inQueue(`git-exclude:${resolve(cwd)}`, async () => {
    const git = await lstat(join(cwd, '.git')).catch(() => undefined);
    if (!git?.isDirectory()) return;
    const text = (await readWorkspaceFile(cwd, excludePath)) ?? '';
    const present = text.split(/\r?\n/);
    const added = lines.filter((line) => !present.includes(line));
    if (added.length === 0) return;
    const separator = text === '' || text.endsWith('\n') ? '' : '\n';
    await writeWorkspaceFile(cwd, excludePath, `${text}${separator}${added.join('\n')}\n`);
  });
}
