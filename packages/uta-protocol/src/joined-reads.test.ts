import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { joinedReads } from './joined-reads.ts';

test('questions of the same time go out as one, and none waits long for another that hangs', async () => {
  const clock = manualClock();
  const asked: string[][] = [];
  const read = joinedReads(async (ids) => {
    asked.push(ids);
    if (ids.includes('hangs')) await new Promise(() => {});
    return new Map(ids.map((id) => [id, `${id}!`]));
  }, clock);
  expect(await Promise.all(['1', '2', '1'].map(read))).toEqual(['1!', '2!', '1!']);
  void read('hangs');
  await clock.advance(1);
  const later = Promise.all([read('3'), read('4')]);
  await clock.advance(500);
  expect(asked).toEqual([['1', '2'], ['hangs']]);
  await clock.advance(600);
  expect(await later).toEqual(['3!', '4!']);
  expect(asked.at(-1)).toEqual(['3', '4']);
});

test('what is announced is waited for, but not for long', async () => {
  const clock = manualClock();
  const asked: string[][] = [];
  const read = joinedReads(async (ids) => {
    asked.push(ids);
    return new Map();
  }, clock);
  const [comes, hangs] = [read.announce(), read.announce()];
  void read('1');
  await clock.advance(900);
  comes();
  void read('2');
  await clock.advance(900);
  expect(asked).toEqual([]);
  await clock.advance(100);
  expect(asked).toEqual([['1', '2']]);
  hangs();
});
