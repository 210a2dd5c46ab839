/*
 * Runs real git in temporary homes to check commits, the log and status views, the limits of a git
 * process, and which configured programs get to run. Most of the tests start from a home whose
 * global settings would spoil a commit or its output if they took effect. That helper only writes
 * files, so the tests call `git init` themselves before they commit. `await using` disposes of the
 * home when a test ends.
 */
import { existsSync } from 'node:fs';
import { appendFile, cp, mkdir, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { commitAll, commitPaths } from './git-commit.ts';
import { gitLog, gitStatus } from './git-views.ts';
import { createGit, GitError } from './git.ts';

/** An owner whose settings sign, hook, ignore and convert what they can, and a process that was started from a hook of another repository. */
async function workspaceOfStrictOwner() {
  // Signing with `/bin/false` or committing without a configured user would fail, `strip` would
  // drop message lines that start with `#`, and `showSignature` and `color` would add text to
  // output that is parsed. The `private` file is ignored by the workspace itself, `.claude/` only
  // by the owner.
  const home = await tempHome({
    ignore: '.claude/\n',
    '.gitconfig': `[commit]
  gpgSign = true
  cleanup = strip
  template = /nowhere
[gpg]
  program = /bin/false
[core]
  hooksPath = HOOKS
  excludesFile = IGNORE
  fsmonitor = "touch FSMONITOR;"
  autocrlf = input
  safecrlf = true
[user]
  useConfigOnly = true
[log]
  showSignature = true
[diff]
  orderFile = /nowhere
[color]
  ui = always
`,
    'ws/notes/a.md': 'a\r\n',
    'ws/.claude/skill.md': 'skill\n',
    'ws/.gitignore': 'private\n',
    'ws/private': 'key\n',
  });
  const config = await readFile(home.path('.gitconfig'), 'utf8');
  // The paths are known only once the home exists, so the capital words hold their places until
  // then.
  const filled = config.replace('HOOKS', home.path('hooks')).replace('IGNORE', home.path('ignore')).replace('FSMONITOR', home.path('ran'));
  await writeFile(home.path('.gitconfig'), filled);
  await mkdir(home.path('hooks'));
  // A commit that ran this hook would fail. It has to be executable, or git would skip it anyway.
  await writeFile(home.path('hooks/pre-commit'), '#!/bin/sh\nexit 1\n', { mode: 0o755 });
  // `GIT_DIR` would send git to another repository, `GIT_GLOB_PATHSPECS` changes how paths are
  // matched, and a German locale could translate the messages that the tests compare.
  const env = { PATH: process.env['PATH'], HOME: home.root, LANG: 'de_DE.UTF-8', GIT_DIR: home.path('foreign'), GIT_GLOB_PATHSPECS: '1' };
  const git = createGit({ env });
  const workspace = home.path('ws');
  // With `-z` git gives names unquoted, so those with quotes or Japanese characters can be
  // compared as they are. The filter drops the empty piece after the last NUL.
  const list = async (...args: string[]) => (await git.run([...args, '-z'], workspace)).split('\0').filter((name) => name !== '');
  return { home, git, workspace, list };
}

test('a commit takes exactly its paths, whatever the owner has set, ignores and has staged', async () => {
  const { home, git, workspace, list } = await workspaceOfStrictOwner();
  await using _ = home;
  await git.run(['init', '-q'], workspace);
  const first = await commitAll(git, workspace, { message: 'chat: mine', name: 'launcher' });
  expect(first).toBe((await git.run(['rev-parse', 'HEAD'], workspace)).trim());
  // The owner's ignore file would leave out `.claude/skill.md`, yet it is committed; the
  // workspace's own `.gitignore` still keeps `private` out.
  expect(await list('ls-files')).toEqual(['.claude/skill.md', '.gitignore', 'notes/a.md']);
  expect(await git.run(['log', '--pretty=%an %cn', '--no-show-signature'], workspace)).toBe('launcher launcher\n');

  // Names that git could misread: an ignored file, a pattern that also matches `1.md`, a leading
  // colon, and two that git quotes in plain output.
  const odd = ['private', '[1]*.md', ':x', '日報.md', 'with "quotes"'];
  for (const name of odd) await writeFile(join(workspace, name), name);
  await writeFile(join(workspace, '1.md'), 'not ours');
  await appendFile(join(workspace, 'notes/a.md'), 'staged by an agent');
  // Staged but not among the paths below, so it must stay out of the commit and still be staged
  // after it.
  await git.run(['add', 'notes/a.md'], workspace);
  await rm(join(workspace, '.claude/skill.md'));
  const message = 'Upgrade\n\n# 2 files\n\nTrailer: 1';
  // `never/was` is neither on the disk nor in the last commit. `stageChanged` leaves it out, since
  // git would refuse a path that matches nothing.
  const second = await commitPaths(git, workspace, [...odd, '.claude/skill.md', 'never/was'], { message });
  expect((await list('diff-tree', '--no-commit-id', '--name-only', '-r', second)).toSorted()).toEqual(
    [...odd, '.claude/skill.md'].toSorted(),
  );
  expect((await git.run(['log', '-1', '--pretty=%B', '--no-show-signature'], workspace)).trim()).toBe(message);
  expect(await gitStatus(git, workspace)).toMatchObject({
    clean: false,
    files: [
      { status: 'M ', path: 'notes/a.md' },
      { status: '??', path: '1.md' },
    ],
  });

  // No path has changed, so the commit is made empty. The staged `notes/a.md` must not slip into
  // it.
  const third = await commitPaths(git, workspace, ['never/was'], { message: 'Nothing\tto do' });
  expect(await list('diff-tree', '--no-commit-id', '--name-only', '-r', third)).toEqual([]);
  const latest = await gitLog(git, workspace, 1);
  // The tab in the subject is also what separates the fields of the log, so `gitLog` has to join
  // the rest of the line again.
  expect(latest.items.map(({ hash, subject }) => [third.startsWith(hash), subject])).toEqual([[true, 'Nothing\tto do']]);
  expect((await gitLog(git, workspace, 10_000)).items).toHaveLength(3);
  // `latest.before` is the newest hash with `-1`, and `older.before` the same hash with `-2`.
  // Skipping two of three commits leaves the first one, and without a further commit there is no
  // `before`.
  const older = await gitLog(git, workspace, 1, latest.before);
  const oldest = await gitLog(git, workspace, 9, older.before);
  expect(oldest).toEqual({ items: [expect.objectContaining({ hash: first.slice(0, 7), subject: 'chat: mine' })] });
  // A limit below 1 counts as 1.
  expect((await gitLog(git, workspace, -1)).items).toHaveLength(1);
  // The `fsmonitor` command would have made this file, so its absence shows that none of the
  // commands above ran it.
  await expect(readFile(home.path('ran'))).rejects.toThrow('ENOENT');
});

test('a commit is made with its paths or not at all, also when this process is killed before git has read them', async () => {
  await using home = await tempHome({ 'ws/a': '1' });
  const [git, workspace] = [createGit({ env: { PATH: process.env['PATH'], HOME: home.root } }), home.path('ws')];
  await git.run(['init', '-q'], workspace);
  const first = await commitAll(git, workspace, { message: '1' });
  await writeFile(join(workspace, 'a'), '2');
  // Empties the input of `git commit` alone, as if this process had died before writing the paths.
  // The staging before it works as usual.
  const run: typeof git.run = (args, directory, options) =>
    git.run(args, directory, { ...options, ...(args.includes('commit') && { input: '' }) });
  await expect(commitPaths({ ...git, run }, workspace, ['a'], { message: '2' })).rejects.toThrow('No paths');
  expect((await git.run(['rev-parse', 'HEAD'], workspace)).trim()).toBe(first);
});

test("a merge of the owner's is neither ended nor swallowed", async () => {
  const { home, git, workspace } = await workspaceOfStrictOwner();
  await using _ = home;
  await git.run(['init', '-q', '-b', 'main'], workspace);
  await commitAll(git, workspace, { message: '1' });
  await git.run(['checkout', '-q', '-b', 'side'], workspace);
  await writeFile(join(workspace, 'side'), '');
  await commitPaths(git, workspace, ['side'], { message: '2' });
  await git.run(['checkout', '-q', 'main'], workspace);
  // `main` has not moved since `side` left it, so without `--no-ff` git would just move the branch
  // forward and no merge would be under way.
  await git.run(['merge', '--no-ff', '--no-commit', 'side'], workspace);
  await writeFile(join(workspace, 'ours'), '');
  await expect(commitPaths(git, workspace, ['ours'], { message: '3' })).rejects.toThrow('partial commit during a merge');
  // `MERGE_HEAD` still names `side`, so the owner can go on with the merge.
  expect(await git.run(['rev-parse', 'MERGE_HEAD'], workspace)).toBe(await git.run(['rev-parse', 'side'], workspace));
});

test('a directory that is no repository is not taken for a part of the one around it', async () => {
  await using home = await tempHome({ 'workspaces/new/file': '' });
  const git = createGit({ env: { PATH: process.env['PATH'], HOME: home.root } });
  // The home is a repository itself, and git by default searches the parent directories for one.
  await git.run(['init', '-q'], home.root);
  // Through the link, the path that is passed in differs from the real one; the search must stop
  // for both.
  await symlink(home.path('workspaces'), home.path('link'));
  for (const directory of [home.path('workspaces/new'), home.path('link/new')]) {
    await expect(commitAll(git, directory, { message: '1' })).rejects.toThrow('git add exited 128: fatal: not a git repository');
    await expect(gitStatus(git, directory)).rejects.toThrow('git status exited 128');
  }
  await mkdir(home.path('empty'));
  await git.run(['init', '-q'], home.path('empty'));
  // A repository without commits makes the log fail instead of giving an empty list.
  await expect(gitLog(git, home.path('empty'), 5)).rejects.toThrow('git log exited 128');
});

/**
 * An alias that starts with `!` is run by the shell, so git can be made to hang, flood its output
 * or exit with a chosen code.
 */
const shell = (script: string) => ['-c', `alias.run=!${script}`, 'run'];

test('git ends with its limits, and says what it had to say until then', async () => {
  await using home = await tempHome();
  const git = createGit({ env: { PATH: process.env['PATH'], HOME: home.root } });
  await expect(git.exec(shell('echo one; sleep 60'), home.root, { timeoutMs: 300 })).rejects.toMatchObject({
    message: 'git run took more than 300 ms',
    stdout: 'one\n',
  });
  // `yes` writes without end, so the output limit has to stop it.
  await expect(git.exec(shell('yes'), home.root, { maxOutputBytes: 1000 })).rejects.toThrow('gave more output than allowed');
  await expect(git.exec(['version'], home.root, { signal: AbortSignal.abort() })).rejects.toThrow('was called off');
  // `exec` hands back an exit code other than 0, where `run` throws.
  expect(await git.exec(shell('cat; exit 3'), home.root, { input: 'in' })).toMatchObject({ stdout: 'in', exitCode: 3 });
  // `git version` ends without reading its input, and this is more than a pipe usually holds. The
  // failed write must not count as a failure of git.
  expect(await git.exec(['version'], home.root, { input: 'x'.repeat(1_000_000) })).toMatchObject({ exitCode: 0 });
  const none = createGit({ env: { BRIVORA_SYSTEM_GIT_PATH: home.path('no-git') } });
  const failure = await none.exec(['version'], home.root).catch((error: unknown) => error);
  expect(failure).toBeInstanceOf(GitError);
  expect(failure).toMatchObject({ code: 'ENOENT' });
});

test('nothing runs that a repository’s own settings name, and the owner’s filters do', async () => {
  const { home, git, workspace } = await workspaceOfStrictOwner();
  await using _ = home;
  // Leaves a file as the trace of having run, and passes the content on as a filter has to.
  const ran = (name: string) => `touch ${home.path(name)}; cat`;
  const own = `[filter "own"]\n  clean = "echo $BRIVORA_RESUME_ID > ${home.path('owner')}; cat"\n`;
  // As the filter for large files does.
  const large = `[filter "large"]\n  clean = "sh -c \\"$(git config lfs.extension.x.clean || echo cat)\\""\n`;
  await appendFile(home.path('.gitconfig'), own + large);
  await git.run(['init', '-q'], workspace);
  await git.run(['init', '-q'], home.path('ws/notes'));
  // The outer `git add` refuses a nested repository that has no commit yet.
  await commitAll(git, home.path('ws/notes'), { message: 'inner', name: 'x' });
  await writeFile(join(workspace, '.gitattributes'), 'a.txt filter=own\nd.bin filter=large\n*.md filter=a=b\n*.csv filter=hid merge=m\n');
  for (const name of ['a.txt', 'b.md', 'c.csv', 'd.bin']) await writeFile(join(workspace, name), 'text');
  await commitAll(git, workspace, { message: 'all', name: 'x' });
  const filters = `[filter "a=b"]\n  clean = "${ran('agent')}"\n  required = true\n`;
  // The name `a=b` would be cut at its equals sign if it were passed with `-c`. `required` makes
  // git fail when a filter does nothing, so switching off the program alone would not be enough.
  // The owner's `large` filter asks git for the extension's program and has to get `cat`.
  await appendFile(
    join(workspace, '.git/config'),
    `[lfs "extension.x"]\n  clean = "${ran('agent')}"\n${filters}[include]\n  path = more\n`,
  );
  // Reached only through the include. Git lists it as `filter.hid.process`, the spelling that the
  // override pattern expects.
  await writeFile(join(workspace, '.git/more'), `[FILTER "hid"]\n  Process = "${ran('agent')}"\n`);
  await appendFile(join(workspace, 'notes/.git/config'), filters.replace('a=b', 'inner'));
  await writeFile(join(workspace, 'notes/.gitattributes'), '* filter=inner\n');
  // `ignore = none` asks git to look for edits inside `notes`, where the nested repository names a
  // filter of its own.
  await writeFile(join(workspace, '.gitmodules'), '[submodule "notes"]\n  path = notes\n  ignore = none\n');
  // The first commit has left this trace already; without it, the last check shows what the later
  // commands ran.
  await rm(home.path('owner'), { force: true });
  // `TEXT` is as long as `text`, so git can't tell the change by size and has to put the content
  // through the filters.
  for (const name of ['a.txt', 'b.md', 'c.csv', 'd.bin', 'notes/a.md']) await writeFile(join(workspace, name), 'TEXT');
  expect((await gitStatus(git, workspace)).files.map(({ path }) => path)).toEqual(expect.arrayContaining(['a.txt', 'b.md', 'c.csv']));
  await commitAll(git, workspace, { message: 'more', name: 'x' });
  // The programs named by the repositories share this one trace, so a single check covers them.
  expect(existsSync(home.path('agent'))).toBe(false);
  expect(await readFile(home.path('owner'), 'utf8')).toBe('none\n'); // whatever it runs counts as an agent's program
});

test.for(['a directory that .git names', 'the workspace itself'])('nothing runs that settings name in %s either', async (place) => {
  const { home, git, workspace } = await workspaceOfStrictOwner();
  await using _ = home;
  const own = join(workspace, '.git');
  await git.run(['init', '-q'], workspace);
  await writeFile(join(workspace, '.gitattributes'), '* filter=hid\n');
  await commitAll(git, workspace, { message: 'all', name: 'x' });
  const filter = `[filter "hid"]\n  clean = "touch ${home.path('agent')}; cat"\n`;
  if (place === 'the workspace itself') {
    // Turns the workspace into its own git directory, so there is no `.git/config` to read and
    // `mayNamePrograms` answers true from its catch.
    for (const name of await readdir(own)) await rename(join(own, name), join(workspace, name));
    await rm(own, { recursive: true });
    // `worktree = .` makes the same directory the working tree too, so that status has files to
    // compare.
    await appendFile(join(workspace, 'config'), `${filter}[core]\n  bare = false\n  worktree = .\n`);
  } else {
    await cp(own, join(workspace, 'common'), { recursive: true });
    await appendFile(join(workspace, 'common/config'), filter);
    // Git now reads the settings from `common`, while `.git/config` says nothing of the filter.
    // The path is relative to `.git`.
    await writeFile(join(own, 'commondir'), '../common');
  }
  await writeFile(join(workspace, 'notes/a.md'), 'changed');
  // Finding the edit proves that git did examine this repository; otherwise the missing trace
  // would prove nothing. The moved or copied git files may be listed beside it.
  expect((await gitStatus(git, workspace)).files).toContainEqual({ status: ' M', path: 'notes/a.md' });
  expect(existsSync(home.path('agent'))).toBe(false);
});
