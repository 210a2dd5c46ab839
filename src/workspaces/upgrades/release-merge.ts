// Carries what has changed between the release that a workspace has and another one into the workspace's own files.
import { readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { committerEnv, type Git, type GitOptions } from '../git.ts';
import { hiddenPaths } from '../git-commit.ts';
import { readWorkspaceBytes } from '../workspace-files.ts';
import { blockedParent, entryAt, GIT_LIMITS, removeWithEmptyParents } from './managed-files.ts';

export interface ReleaseMerge {
  /** The workspace's files afterwards, as a tree of git. */
  tree: string;
  /** Files that both sides have changed, or one has changed and the other deleted. */
  conflictedPaths: string[];
  /** The workspace's history has a newer release than its files: somebody has taken it back. */
  wasTakenBack: boolean;
}

export function createReleaseMerges(git: Git) {
  const run = (dir: string, args: readonly string[], options: GitOptions = {}) => git.run(args, dir, { ...GIT_LIMITS, ...options });
  const changedPaths = async (dir: string, ...which: readonly string[]) =>
    pathsIn(await run(dir, ['diff', '--name-only', '--no-renames', '-z', ...which]));

  /**
   * The release from which on the changes count. That is the installed one, unless its successor was merged by hand. The history alone can't
   * tell: it also holds releases that were taken back, and nothing of a repository whose history was written anew.
   */
  async function findBase(dir: string, installed: string, release: string): Promise<Pick<ReleaseMerge, 'wasTakenBack'> & { base: string }> {
    const shared = (await git.exec(['merge-base', 'HEAD', release], dir, GIT_LIMITS)).stdout.trim();
    const { exitCode } = await git.exec(['merge-base', '--is-ancestor', installed, shared], dir, GIT_LIMITS);
    if (shared === installed || exitCode !== 0) return { base: installed, wasTakenBack: false };
    const [brought, changedHere] = await Promise.all([changedPaths(dir, installed, shared), changedPaths(dir, installed, 'HEAD')]);
    const wasTakenBack = brought.some((path) => !changedHere.includes(path));
    return { base: wasTakenBack ? installed : shared, wasTakenBack };
  }

  return {
    async merge(dir: string, installed: string, release: string): Promise<ReleaseMerge> {
      const { base, wasTakenBack } = await findBase(dir, installed, release);
      // Git itself looks for the common base of two commits. These have no other than the one that counts.
      const env = { GIT_AUTHOR_DATE: FIXED_DATE, GIT_COMMITTER_DATE: FIXED_DATE };
      const sides = await Promise.all(
        ['HEAD', release].map((commit) => run(dir, ['commit-tree', '-p', base, '-m', 'side of a merge', `${commit}^{tree}`], { env })),
      );
      const args = ['merge-tree', '--write-tree', '--name-only', '--no-messages', '-z', ...sides.map((side) => side.trim())];
      const { exitCode, stdout, stderr } = await git.exec(args, dir, GIT_LIMITS);
      if (exitCode > 1) {
        const isTooOld = stderr.includes('usage: git merge-tree');
        throw new Error(
          isTooOld ? 'Moving to another release needs git 2.38 or newer.' : `git merge-tree exited ${exitCode}: ${stderr.slice(0, 800)}`,
        );
      }
      const [tree = '', ...conflicted] = stdout.split('\0');
      return { tree, conflictedPaths: pathsIn(conflicted.join('\0')), wasTakenBack };
    },

    changedPaths,

    /** What merging the tree would overwrite and no commit has. Files that the system keeps in a workspace only count when they would be. */
    async uncommittedPaths(dir: string, tree: string, more: readonly string[]): Promise<string[]> {
      const [staged, edited, brought, added] = await Promise.all([
        changedPaths(dir, '--cached'),
        changedPaths(dir),
        changedPaths(dir, 'HEAD', tree),
        changedPaths(dir, '--diff-filter=A', 'HEAD', tree),
      ]);
      const merged = new Set([...brought, ...more]);
      const obstructing = new Set(added.flatMap((path) => obstructingPath(dir, path) ?? []));
      const untracked = obstructing.size === 0 ? '' : await run(dir, ['ls-files', '--others', '-z', '--', ...obstructing]);
      const inTheWay = [
        ...staged,
        ...edited.filter((path) => !path.startsWith('.nerith/') || merged.has(path)),
        ...(await hiddenEdits(dir, merged)),
        ...pathsIn(untracked),
      ];
      return [...new Set(inTheWay)].toSorted();
    },

    /** A commit of the tree with one of its files replaced, whose parents are the workspace's last commit and the release. */
    async commit(dir: string, tree: string, file: { path: string; content: string }, release: string, message: string): Promise<string> {
      const blob = (await run(dir, ['hash-object', '-w', '--stdin'], { input: file.content })).trim();
      const files = await withFile(dir, tree, file.path.split('/'), blob);
      const env = committerEnv('Brivora');
      return (await run(dir, ['commit-tree', '-p', 'HEAD', '-p', release, '-m', message, files], { env })).trim();
    },

    /**
     * Takes a merge that was cut off back out of the files, and leaves everything that was edited, staged or added since. `merge --abort`
     * would drop what is staged, and refuse because of an edited file.
     */
    async undo(dir: string, tree: string): Promise<void> {
      const changes = await run(dir, ['diff', '--raw', '--no-abbrev', '--no-renames', '-z', 'HEAD', tree]);
      const brought = Array.from(changes.matchAll(/:\d+ \d+ (\w+) (\w+) (\w)\0([^\0]+)\0/g), ([, before, after, status, path = '']) => ({
        path,
        before,
        after,
        status,
        entry: entryAt(join(dir, path)),
      }));
      const files = brought.filter(({ entry }) => entry?.isFile()).map(({ path }) => path);
      const input = files.map((path) => `"${path.replaceAll(/["\\]/g, '\\$&').replaceAll('\n', '\\n')}"\n`).join('');
      const hashes = (await run(dir, ['hash-object', '--stdin-paths'], { input })).split('\n');
      const blobs = new Map(files.map((path, index) => [path, hashes[index]]));
      const merged: { path: string; isNew: boolean }[] = [];
      for (const { path, before, after, status, entry } of brought) {
        const blob = blobs.get(path);
        const isWhole = entry === undefined || blob === after;
        const mayBeCut = status !== 'D' && blob !== before;
        if (isWhole || (mayBeCut && (await isBeginning(dir, path, `${tree}:${path}`)))) merged.push({ path, isNew: status === 'A' });
      }
      // First of all what makes room: the disk may be full.
      for (const { path } of merged.filter(({ isNew }) => isNew)) await removeWithEmptyParents(dir, path);
      await run(dir, ['reset', '--quiet']); // ends the merge, and touches no file
      const former = merged.flatMap(({ path, isNew }) => (isNew ? [] : path)).join('\0');
      if (former !== '') await run(dir, ['restore', '--pathspec-from-file=-', '--pathspec-file-nul'], { input: former });
    },
  };

  /** Git would refuse to merge these files, and nobody would see why. */
  async function hiddenEdits(dir: string, merged: ReadonlySet<string>): Promise<string[]> {
    const edited: string[] = [];
    for (const path of await hiddenPaths(git, dir, GIT_LIMITS)) {
      if (!merged.has(path) || !entryAt(join(dir, path))?.isFile()) continue;
      const [now, committed] = await Promise.all([run(dir, ['hash-object', '--', path]), run(dir, ['rev-parse', `HEAD:${path}`])]);
      if (now !== committed) edited.push(path);
    }
    return edited;
  }

  async function withFile(dir: string, tree: string | undefined, [name = '', ...below]: string[], blob: string): Promise<string> {
    // Byte by byte, since a name needs not be UTF-8.
    const listed = tree === undefined ? '' : (await git.exec(['ls-tree', '-z', tree], dir, GIT_LIMITS)).bytes.toString('latin1');
    const entries = listed.split('\0').filter((entry) => entry !== '');
    const current = entries.find((entry) => entry.endsWith(`\t${name}`));
    const [, directory] = /^040000 tree (\w+)/.exec(current ?? '') ?? [];
    const entry = below.length === 0 ? `100644 blob ${blob}` : `040000 tree ${await withFile(dir, directory, below, blob)}`;
    const all = [...entries.filter((other) => other !== current), `${entry}\t${name}`];
    return (await run(dir, ['mktree', '-z'], { input: Buffer.from(all.map((line) => `${line}\0`).join(''), 'latin1') })).trim();
  }

  /** Git was killed, or the disk was full, while it wrote this file or link. */
  async function isBeginning(dir: string, path: string, object: string): Promise<boolean> {
    const entry = entryAt(join(dir, path));
    const { bytes } = await git.exec(['cat-file', '--filters', object], dir, GIT_LIMITS);
    if (entry?.isSymbolicLink()) return (await readlink(join(dir, path))) === bytes.toString();
    if (!entry?.isFile() || entry.size > bytes.length) return false;
    return (await readWorkspaceBytes(dir, path))?.equals(bytes.subarray(0, entry.size)) === true;
  }
}

/** So that looking at the same merge again makes no further objects. */
const FIXED_DATE = '2000-01-01T00:00:00Z';

const pathsIn = (listed: string): string[] =>
  listed
    .split('\0')
    .filter((path) => path !== '')
    .toSorted();

/** The path that is in the way of a new file: its own, or that of a file or link in the place of one of its directories. */
const obstructingPath = (workspace: string, path: string): string | undefined =>
  blockedParent(workspace, path) ?? (entryAt(join(workspace, path)) && path);
