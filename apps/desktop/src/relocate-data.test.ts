/*
 * Moves a real temporary store once by rename within a disk and once by copy across disks, then
 * checks that a second old store leaves the filled home alone.
 */
import { readdir, readFile, stat, symlink } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { relocateLegacyData } from './relocate-data.ts';

const otherDisk = '/dev/shm';
const deviceOf = (path: string) =>
  stat(path).then(
    ({ dev }) => dev,
    () => undefined,
  );

test.for(['the same', 'another'])('older data moves once, to %s disk', async (where, { skip }) => {
  await using old = await tempHome({ 'data/config/a.json': 'old', 'sealing.key': 'key', 'profile.txt': '' });
  await symlink('config/a.json', old.path('data/link'));
  // Without `/dev/shm`, or with it on the old store's device, the copy across disks would not be
  // exercised.
  if (where === 'another' && [undefined, await deviceOf(old.root)].includes(await deviceOf(otherDisk))) skip();
  // The home starts with the leftover of an interrupted copy, which must be gone afterwards.
  await using home = await tempHome({ '.data.relocating/half': '' }, where === 'another' ? otherDisk : undefined);
  expect(await relocateLegacyData(old.root, home.root)).toBe('moved');
  // Reading through the link shows that it stayed relative: an absolute one would still name the
  // old `data`, which is gone.
  expect(await readFile(home.path('data/link'), 'utf8')).toBe('old');
  expect(await readdir(home.root)).toEqual(['data', 'sealing.key']);
  expect(await readdir(old.root)).toEqual([
    'DATA-MOVED.txt',
    ...(where === 'another' ? ['data.relocated'] : []),
    'profile.txt',
    'sealing.key',
  ]);

  await using older = await tempHome({ 'data/config/a.json': 'older' });
  expect(await relocateLegacyData(older.root, home.root)).toBe('skipped');
  expect(await readFile(home.path('data/config/a.json'), 'utf8')).toBe('old');
});
