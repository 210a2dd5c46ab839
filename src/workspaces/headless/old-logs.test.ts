import { readdir, utimes } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { removeOldLogs } from './old-logs.ts';

test('what agents printed goes after three months, what they said stays', async () => {
  await using home = await tempHome({ 'a.stdout.log': '', 'a.stderr.log': '', 'a.structured.json': {}, 'b.stdout.log': '' });
  const now = Date.now();
  const longAgo = new Date(now - 91 * 86_400_000);
  for (const name of ['a.stdout.log', 'a.stderr.log', 'a.structured.json']) await utimes(home.path(name), longAgo, longAgo);
  expect(await removeOldLogs(home.root, now)).toBe(2);
  expect((await readdir(home.root)).toSorted()).toEqual(['a.structured.json', 'b.stdout.log']);
  expect(await removeOldLogs(home.path('none'), now)).toBe(0);
});
