import type { ListPage } from '../core/record-log.ts';
import type { Git } from './git.ts';

const LIMITS = { timeoutMs: 5000, maxOutputBytes: 4 * 1024 * 1024, errorLength: 200 };

export interface GitLogEntry {
  /** Abbreviated. */
  hash: string;
  /** As git words it: "2 hours ago". */
  relTime: string;
  /** ISO-8601. */
  authorTime: string;
  subject: string;
}

/**
 * The latest commits, newest first; at most 500. The list goes on at `before`: the commit that was the latest one, and how many were
 * listed since then. No single commit can tell the place, since others may have been made beside it.
 */
export async function gitLog(git: Git, workspace: string, limit: number, before?: string): Promise<ListPage<GitLogEntry>> {
  const count = Math.min(500, Math.max(1, Math.trunc(limit) || 1));
  const [, from = 'HEAD', skipped = '0'] = /^([0-9a-f]{4,64})-(\d{1,9})$/.exec(before ?? '') ?? [];
  const args = ['log', '--no-show-signature', '--pretty=format:%h%x09%ar%x09%aI%x09%s', `--skip=${skipped}`, '-n', String(count + 1)];
  const lines = (await git.run([...args, from, '--'], workspace, LIMITS)).split('\n').filter((line) => line !== '');
  const items = lines.slice(0, count).map((line) => {
    const [hash = '', relTime = '', authorTime = '', ...subject] = line.split('\t');
    return { hash, relTime, authorTime, subject: subject.join('\t') };
  });
  const latest = from === 'HEAD' ? items[0]?.hash : from;
  return { items, ...(lines.length > count && { before: `${latest}-${Number(skipped) + count}` }) };
}

export interface GitStatus {
  /** Null when no branch is checked out, or when git does not tell. */
  branch: string | null;
  clean: boolean;
  /** A renamed file has both names in its path: "old -> new". */
  files: { status: string; path: string }[];
}

export async function gitStatus(git: Git, workspace: string): Promise<GitStatus> {
  const [branch, status] = await Promise.all([
    git.run(['branch', '--show-current'], workspace, LIMITS).catch(() => ''),
    git.run(['status', '--porcelain=v1', '--untracked-files=normal'], workspace, LIMITS),
  ]);
  const files = status
    .split('\n')
    .filter((line) => line !== '')
    .map((line) => ({ status: line.slice(0, 2), path: line.slice(3) }));
  return { branch: branch.trim() || null, clean: files.length === 0, files };
}
