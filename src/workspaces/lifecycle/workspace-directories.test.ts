import { execFileSync } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { chmod, mkdir, mkdtemp, readdir, readlink, symlink, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { moveDirectory, removeDirectory } from './workspace-directories.ts';

const OTHER_DRIVE = '/dev/shm';
const twoDrives = existsSync(OTHER_DRIVE) && statSync(OTHER_DRIVE).dev !== statSync('/tmp').dev;

test.skipIf(!twoDrives)('a workspace arrives whole on another drive, links, times and modes included', async () => {
  await using home = await tempHome({ 'ws/AGENTS.md': 'text', 'ws/run.sh': '', 'ws/kept/readonly': '' });
  const elsewhere = await mkdtemp(join(OTHER_DRIVE, 'brivora-test-'));
  try {
    await symlink('AGENTS.md', home.path('ws/CLAUDE.md'));
    await symlink('nowhere', home.path('ws/dangling'));
    await utimes(home.path('ws/AGENTS.md'), 1e9, 1e9);
    await chmod(home.path('ws/run.sh'), 0o755);
    await chmod(home.path('ws/kept'), 0o555);
    execFileSync('mkfifo', [home.path('ws/pipe')]);

    const destination = join(elsewhere, 'departed/ws');
    await moveDirectory(home.path('ws'), destination);
    expect(await readdir(home.root)).toEqual([]);
    expect(await readdir(join(elsewhere, 'departed'))).toEqual(['ws']);
    expect((await readdir(destination, { recursive: true })).toSorted()).toEqual([
      'AGENTS.md',
      'CLAUDE.md',
      'dangling',
      'kept',
      'kept/readonly',
      'run.sh',
    ]);
    expect(await readlink(join(destination, 'CLAUDE.md'))).toBe('AGENTS.md');
    expect(statSync(join(destination, 'AGENTS.md')).mtimeMs).toBe(1e12);
    expect(statSync(join(destination, 'run.sh')).mode & 0o777).toBe(0o755);

    await mkdir(home.path('ws'));
    await expect(moveDirectory(home.path('ws'), destination)).rejects.toThrow();
    expect(await readdir(home.root)).toEqual(['ws']);
    expect(await readdir(join(elsewhere, 'departed'))).toEqual(['ws']);
  } finally {
    await removeDirectory(elsewhere);
  }
});

test('a directory goes with all that its owner may not write to', async () => {
  await using home = await tempHome(Object.fromEntries(Array.from({ length: 40 }, (_, index) => [`ws/${index}/deep/file`, ''])));
  for (const name of await readdir(home.path('ws'))) {
    await chmod(home.path('ws', name, 'deep'), 0o555);
    await chmod(home.path('ws', name), 0o555);
  }
  await removeDirectory(home.path('ws'));
  await removeDirectory(home.path('ws'));
  expect(await readdir(home.root)).toEqual([]);
});
