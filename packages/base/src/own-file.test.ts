import { readdir, readFile, rename, rm, utimes, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { OwnFile } from './own-file.ts';

test('what somebody else has put in the place of a file is kept, and told once', async () => {
  await using home = await tempHome({ 'a.json': 'as it was read' });
  const told: string[] = [];
  const file = new OwnFile(home.path('a.json'), (message) => told.push(message));
  await file.replace('one');
  await file.replace('two');
  expect([told, await readdir(home.root)]).toEqual([[], ['a.json']]);
  await writeFile(home.path('a.json'), 'of another computer');
  await file.replace('three');
  await file.replace('four');
  const [kept = ''] = (await readdir(home.root)).filter((name) => name !== 'a.json');
  expect([await readFile(home.path('a.json'), 'utf8'), await readFile(home.path(kept), 'utf8')]).toEqual(['four', 'of another computer']);
  expect(told).toEqual([expect.stringContaining(kept)]);
  await rm(home.path('a.json'));
  await file.replace('five');
  expect(told).toHaveLength(1);
});

test('a file that its disk has given another number is the same one', async () => {
  await using home = await tempHome({ 'a.json': 'one', copy: 'one' });
  for (const name of ['a.json', 'copy']) await utimes(home.path(name), 1, 1);
  const file = new OwnFile(home.path('a.json'), (message) => expect.unreachable(message));
  await rename(home.path('copy'), home.path('a.json'));
  await file.replace('two');
  expect(await readdir(home.root)).toEqual(['a.json']);
});
