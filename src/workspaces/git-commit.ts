import { existsSync } from 'node:fs';
import { lstat, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { CodedError } from '@corvask/base/error-code.ts';
import { committerEnv, GitError, type Git, type GitOptions } from './git.ts';

type Limits = Pick<GitOptions, 'timeoutMs'>;

interface Commit extends Limits {
  message: string;
  /** The author; the system by default. */
  name?: string;
}

/** Commits a new workspace as it stands, save what its own ignore files leave out. Gives the commit's full hash. */
export async function commitAll(git: Git, workspace: string, commit: Commit): Promise<string> {
  await git.run(['-c', 'core.excludesFile=/dev/null', 'add', '.'], workspace, { errorLength: 500 });
  return record(git, workspace, ['--allow-empty'], commit);
}

/**
 * Commits these files as they are on the disk now, gone ones as removed, and nothing else: what the owner or an agent has staged stays
 * staged, and ignore files don't matter. The commit is made even when nothing has changed, and refused during a merge.
 * Gives its full hash.
 */
export async function commitPaths(git: Git, workspace: string, paths: readonly string[], commit: Commit): Promise<string> {
  const changed = await stageChanged(git, workspace, paths, commit);
  if (changed.length === 0) return record(git, workspace, ['--only', '--allow-empty'], commit);
  // Without --allow-empty, git refuses when this process is killed before git has the paths. An empty commit would pass for the whole one.
  return record(git, workspace, ['--only', '--pathspec-from-file=-', '--pathspec-file-nul'], commit, changed.join('\0'));
}

/** Stages these files as they are on the disk now, also ignored and gone ones, and gives those that differ from the last commit. */
async function stageChanged(git: Git, workspace: string, paths: readonly string[], { timeoutMs }: Limits): Promise<string[]> {
  const input = paths.map((path) => `${path}\0`).join('');
  await git.run(['update-index', '--replace', '--add', '--remove', '-z', '--stdin'], workspace, { timeoutMs, input });
  const staged = new Set((await git.run(['diff', '--cached', '--name-only', '--no-renames', '-z'], workspace, { timeoutMs })).split('\0'));
  return paths.filter((path) => staged.has(path));
}

/** Takes these files out of the index again, where it differs from the last commit. The files themselves stay as they are. */
export async function unstagePaths(git: Git, workspace: string, paths: readonly string[], limits: Limits): Promise<void> {
  if (paths.length === 0) return; // git would take all
  await git.run(['reset', '-q', '--pathspec-from-file=-', '--pathspec-file-nul'], workspace, { ...limits, input: paths.join('\0') });
}

/** Tracked files that git was told to pass over: it neither shows their edits nor commits them. */
export async function hiddenPaths(git: Git, workspace: string, limits: GitOptions): Promise<string[]> {
  const listed = (await git.run(['ls-files', '-v', '-z'], workspace, limits)).split('\0');
  return listed.filter((line) => /^[a-zS] /.test(line)).map((line) => line.slice(2));
}

/** Commits what these files hold that is in no commit yet, before they are replaced: so the history has every version. */
export async function commitUnsaved(git: Git, workspace: string, paths: readonly string[], commit: Commit): Promise<void> {
  const limits = { timeoutMs: commit.timeoutMs };
  const hidden = (await hiddenPaths(git, workspace, limits)).filter((path) => paths.includes(path));
  for (const flag of hidden.length === 0 ? [] : ['--no-assume-unchanged', '--no-skip-worktree']) {
    await git.run(['update-index', flag, '-z', '--stdin'], workspace, { ...limits, input: hidden.join('\0') });
  }
  const unsaved = await stageChanged(git, workspace, paths, commit);
  if (unsaved.length > 0) await commitPaths(git, workspace, unsaved, commit);
}

/** The latest of the last 50 commits whose message has that text. `range` may leave out older ones: "<hash>..HEAD". */
export async function findCommit(git: Git, workspace: string, text: string, limits: Limits, range = 'HEAD'): Promise<string | undefined> {
  const args = ['log', '--no-show-signature', '-50', '--pretty=tformat:%H %B%x00', '--end-of-options', range];
  const { stdout } = await git.exec(args, workspace, limits);
  const commit = stdout.split('\0').find((entry) => entry.includes(text));
  return commit?.trim().split(' ', 1)[0];
}

async function record(
  git: Git,
  workspace: string,
  options: readonly string[],
  { message, name = 'Brivora', timeoutMs }: Commit,
  input = '',
): Promise<string> {
  // The answer names the commit itself; an agent may have made another one by the time we asked for the newest.
  const args = ['-c', 'core.abbrev=40', 'commit', '--cleanup=whitespace', '--no-status', '-m', message, ...options];
  const answer = await git.run(args, workspace, { env: committerEnv(name), input, errorLength: 500, timeoutMs });
  const hash = /^\[.*? ([0-9a-f]{40,64})\] /.exec(answer)?.[1];
  if (hash === undefined) throw new Error(`git commit gave no hash: ${answer.slice(0, 200)}`);
  return hash;
}

/** How long any git command of ours lives at most; the owner of an older lock has been killed. */
const STALE_LOCK_MS = 15_000;

/** Another git has locked the workspace, perhaps until the owner has written the message of a commit. */
class GitAtWorkError extends CodedError<'busy'> {
  override name = 'GitAtWorkError';
  constructor(lock: string) {
    super('busy', `Another git command is at work in this workspace. Try again once it has ended; if there is none, delete ${lock}`);
  }
}

/**
 * Changes of workspaces by git that a journal describes. A git that is killed leaves locks, which make every later commit fail; those of
 * a git at work must stay, or its commit takes back what it was to record.
 */
export function createJournaledChanges(git: Git) {
  /** Workspaces in which none of our own gits was killed since the last change began: a lock there belongs to another program. */
  const unlocked = new Set<string>();
  return {
    /**
     * Runs a change, which writes its journal first, and gives its commit. Whatever comes of it, `settle` ends it as the next start would:
     * it undoes a change without a commit, and may find one whose answer was lost. It never fails: what it can't note now, the next start does.
     */
    async run(
      workspace: string,
      change: () => Promise<string>,
      settle: (commit: string | undefined) => Promise<string | undefined>,
    ): Promise<string> {
      const lock = join(workspace, '.git/index.lock');
      if (existsSync(lock)) throw new GitAtWorkError(lock);
      unlocked.add(workspace);
      let commit: string | undefined;
      let failure: unknown;
      try {
        commit = await change();
      } catch (error) {
        if (error instanceof GitError && error.exitCode === undefined) unlocked.delete(workspace);
        failure = error;
      }
      const settled = await settle(commit);
      commit ??= settled;
      if (commit === undefined) throw failure;
      return commit;
    },

    /** To be called before a change is finished or undone whose journal is still there. */
    async clearStaleLocks(workspace: string): Promise<void> {
      if (!unlocked.has(workspace)) await clearLocks(git, workspace);
    },
  };
}

/** Waits for a young lock to go by itself. */
async function clearLocks(git: Git, workspace: string): Promise<void> {
  const head = (await git.exec(['symbolic-ref', '-q', 'HEAD'], workspace, { timeoutMs: STALE_LOCK_MS })).stdout.trim();
  for (const name of ['index', 'HEAD', ...(head === '' ? [] : [head])]) {
    const lock = join(workspace, '.git', `${name}.lock`);
    const patience = performance.now() + STALE_LOCK_MS; // the time of the lock may lie in the future
    for (let lockFile = await lstatOrNone(lock); lockFile !== undefined; lockFile = await lstatOrNone(lock)) {
      if (Date.now() - lockFile.mtimeMs >= STALE_LOCK_MS || performance.now() >= patience) await rm(lock, { force: true });
      else await delay(100);
    }
  }
}

const lstatOrNone = (path: string) => lstat(path).catch(() => undefined);
