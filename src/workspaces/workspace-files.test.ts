/*
 * Checks on a real temporary directory that paths and links cannot lead reads, writes, removals or
 * listings out of a workspace, and how files are replaced, refused and listed. Most tests lay out
 * files with `tempHome`, act through the workspace functions, and then look at the disk directly,
 * so that a refused call which still changed something would show. `await using` disposes of the
 * directory when a test ends, also when it fails.
 */
import { execFileSync } from 'node:child_process';
import { chmod, lstat, mkdir, readdir, readFile, stat, symlink, utimes } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { listDir, PathTraversal, resolveInside } from '@corvask/base/inside-directory.ts';
import { readWorkspaceFile, removeWorkspaceFile, writeWorkspaceFile } from './workspace-files.ts';

// A path is judged by where it ends: `sub/../file` stays inside, and `..file` is an ordinary name
// despite its dots. `../w-other/file` catches a check that only compares the prefix `/w`. An
// absolute path is refused even when it points inside.
test.for([
  ['sub/../file', '/w/file'],
  ['..file', '/w/..file'],
  ['', '/w'],
  ['sub/../../file', undefined],
  ['..', undefined],
  ['../w-other/file', undefined],
  ['/w/file', undefined],
] as const)('"%s" in /w is %s', ([path, expected]) => {
  if (expected === undefined) expect(() => resolveInside('/w', path)).toThrow(`refused to escape workspace: ${path}`);
  else expect(resolveInside('/w', path)).toBe(expected);
});

test('links are followed inside the workspace and refused when they lead out of it', async () => {
  await using home = await tempHome({ 'home/.agent/settings': 'mine', 'w/real/settings': 'ours' });
  const workspace = home.path('w');
  await symlink(home.path('home/.agent'), home.path('w/out'));
  await symlink('real', home.path('w/in'));
  // The target doesn't exist, so resolving this link fails with a missing file instead of showing
  // that it leads outside.
  await symlink(home.path('home/nothing-yet'), home.path('w/dangling'));

  expect(await readWorkspaceFile(workspace, 'in/settings')).toBe('ours');
  expect(await readWorkspaceFile(workspace, 'in/none')).toBeUndefined();
  await writeWorkspaceFile(workspace, 'in/deep/new', 'text');
  expect(await readFile(home.path('w/real/deep/new'), 'utf8')).toBe('text');

  await expect(readWorkspaceFile(workspace, 'out/settings')).rejects.toThrow(PathTraversal);
  await expect(listDir(workspace, 'out')).rejects.toThrow(PathTraversal);
  await expect(removeWorkspaceFile(workspace, 'out/settings')).rejects.toThrow(PathTraversal);
  // For `dangling/new` the search for the nearest existing directory climbs to `w`, which is
  // inside, so the refusal comes from a later step. That is why any error is accepted here, not
  // just `PathTraversal`.
  for (const path of ['out/settings', 'out/deep/new', 'dangling/new']) {
    await expect(writeWorkspaceFile(workspace, path, 'changed')).rejects.toThrow();
  }
  // A directory `deep` or `nothing-yet` would show here if a write had made directories before it
  // was refused.
  expect(await readdir(home.path('home'), { recursive: true })).toEqual(['.agent', '.agent/settings']);
  expect(await readFile(home.path('home/.agent/settings'), 'utf8')).toBe('mine');
});

test('a write replaces a link by a file and keeps the mode of a file', async () => {
  await using home = await tempHome({ outside: 'mine', 'w/private': 'old' });
  await symlink(home.path('outside'), home.path('w/link'));
  await writeWorkspaceFile(home.path('w'), 'link', 'new');
  expect((await lstat(home.path('w/link'))).isFile()).toBe(true);
  expect(await readFile(home.path('outside'), 'utf8')).toBe('mine');

  await chmod(home.path('w/private'), 0o640);
  await writeWorkspaceFile(home.path('w'), 'private', 'new');
  expect((await stat(home.path('w/private'))).mode & 0o777).toBe(0o640);
  // A mode in the options wins over the one the file has; without it, 0o640 was kept above.
  await writeWorkspaceFile(home.path('w'), 'private', 'key', { mode: 0o600 });
  expect((await stat(home.path('w/private'))).mode & 0o777).toBe(0o600);
});

test('what is no regular file, or too large, is refused and never waited for', async () => {
  await using home = await tempHome({ 'w/file': 'twelve bytes' });
  const read = (path: string) => readWorkspaceFile(home.path('w'), path, { maxBytes: 11 });
  await expect(read('file')).rejects.toMatchObject({ code: 'file_too_large', bytes: 12 });
  await expect(read('')).rejects.toMatchObject({ code: 'not_a_file' });
  if (process.platform === 'win32') return;
  // Opening a pipe for reading normally blocks until someone writes. Nobody does here, so a read
  // that didn't check the kind of file first would hang.
  execFileSync('mkfifo', [home.path('w/pipe')]);
  await expect(read('pipe')).rejects.toMatchObject({ code: 'not_a_file' });
});

test('a directory with too many entries for a listing begins with those that changed last, and goes on to the end', async () => {
  const names = Array.from({ length: 5003 }, (_, number) => `report-${String(number).padStart(4, '0')}.md`);
  await using home = await tempHome(Object.fromEntries(names.map((name) => [`w/${name}`, ''])));
  for (const [number, name] of names.entries()) await utimes(home.path('w', name), number, number);
  const first = await listDir(home.path('w'));
  // Each file's time is its number, so the newest is 5002. The first page holds 5000 entries, 5002
  // down to 3, and `before` names its last one, from which the next call goes on with 2, 1 and 0.
  expect([first.entries[0]?.name, first.more, first.before]).toEqual(['report-5002.md', 3, 'report-0003.md']);
  const { entries, ...rest } = await listDir(home.path('w'), '', first.before);
  expect([entries.map(({ name }) => name), rest]).toEqual([names.slice(0, 3).toReversed(), { path: '', more: 0 }]);
});

test('a listing names directories first and leaves out unfinished writes', async () => {
  await using home = await tempHome({ 'w/c': 'abc', 'w/a': '', 'w/.c.1-1.tmp': '', 'w/sub/x': '' });
  await mkdir(home.path('w/b'));
  await symlink('c', home.path('w/d'));
  const { path, entries } = await listDir(home.path('w'));
  expect(path).toBe('');
  // The link `d` is listed as itself, without the size of `c` to which it leads.
  expect(entries.map(({ name, kind, sizeBytes }) => [name, kind, sizeBytes])).toEqual([
    ['b', 'dir', null],
    ['sub', 'dir', null],
    ['a', 'file', 0],
    ['c', 'file', 3],
    ['d', 'symlink', null],
  ]);
  expect((await listDir(home.path('w'), './sub/')).path).toBe('sub');
  await expect(listDir(home.path('w'), 'c')).rejects.toThrow('not a directory: c');
});
