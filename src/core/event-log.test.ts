import { mkdir, readFile, rm } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { createEventLog } from './event-log.ts';

const seqs = (entries: readonly { seq: number }[]) => entries.map(({ seq }) => seq);
const stored = (...numbers: number[]) =>
  numbers.map((seq) => `${JSON.stringify({ seq, ts: seq, type: seq % 2 ? 'odd' : 'even', payload: {} })}\n`).join('');

test('numbers go on from the highest one, below what a crash or a stranger left', async () => {
  await using home = await tempHome({ 'log/e.jsonl': `${stored(1, 2, 7, 3)}null\n{"type":"odd"}\n\n{"seq":8,"ts":1,"ty` });
  const log = await createEventLog({ logPath: home.path('log/e.jsonl') });
  expect([log.lastSeq(), seqs(log.recent())]).toEqual([7, [1, 2, 7, 3]]);
  await log.append('odd', { text: 'ü\n' }, { causedBy: 0 });
  const again = await createEventLog({ logPath: home.path('log/e.jsonl'), bufferSize: 1 });
  expect(again.recent()).toEqual([{ seq: 8, ts: expect.any(Number), type: 'odd', payload: { text: 'ü\n' }, causedBy: 0 }]);
});

test('reads filter in file order, pages count from the newest entry', async () => {
  await using home = await tempHome({ 'e.jsonl': stored(1, 2, 3, 4, 5, 6, 7, 8, 9, 10) });
  const log = await createEventLog({ logPath: home.path('e.jsonl'), bufferSize: 4 });
  expect(seqs(await log.read({ afterSeq: 5, limit: 2 }))).toEqual([6, 7]);
  expect(seqs(await log.read({ type: 'odd' }))).toEqual([1, 3, 5, 7, 9]);
  expect(seqs(log.recent({ afterSeq: 3, limit: 2 }))).toEqual([7, 8]);
  const page = async (number: number) => seqs((await log.query({ page: number, pageSize: 3 })).entries);
  expect(await Promise.all([0, 1, 2, 4, 5].map(page))).toEqual([[10, 9, 8], [10, 9, 8], [7, 6, 5], [1], []]);
  expect(await log.query({ page: 2, pageSize: 4, type: 'even' })).toMatchObject({ entries: [{ seq: 2 }], total: 5, totalPages: 2 });
});

test('appends at once are numbered, written and heard in the order of the calls', async () => {
  await using home = await tempHome();
  const log = await createEventLog({ logPath: home.path('new/e.jsonl') });
  const heard: string[] = [];
  log.subscribeType('b', ({ seq }) => heard.push(`b${seq}`));
  log.subscribe(() => {
    throw new Error('deaf');
  });
  const stop = log.subscribe(({ seq }) => heard.push(`all${seq}`));
  await Promise.all([log.append('a', 1), log.append('b', 2), log.append('a', 3)]);
  stop();
  stop();
  await log.append('b', 4);
  expect(heard).toEqual(['all1', 'all2', 'b2', 'all3', 'b4']);
  expect(seqs(await log.read())).toEqual([1, 2, 3, 4]);
  await log.close();
  expect([log.recent(), log.lastSeq()]).toEqual([[], 4]);
  expect((await log.append('b', 5)).seq).toBe(5);
  expect(heard).toHaveLength(5);
});

test('an append that fails reaches its caller, nobody hears of it, and its number is not used again', async () => {
  await using home = await tempHome();
  const path = home.path('e.jsonl');
  const log = await createEventLog({ logPath: path });
  await mkdir(path);
  await expect(log.append('a', 1)).rejects.toThrow('EISDIR');
  expect(log.recent()).toEqual([]);
  await rm(path, { recursive: true });
  expect((await log.append('a', 1)).seq).toBe(2);
  expect(await readFile(path, 'utf8')).toMatch(/^\{"seq":2,"ts":\d+,"type":"a","payload":1\}\n$/);
});
