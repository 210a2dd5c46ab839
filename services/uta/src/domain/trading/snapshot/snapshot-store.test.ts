import { appendFile, readdir, readFile, rm, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { ownerNotices } from '@corvask/base/owner-notices.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { fillWithZeros } from '@corvask/testing/zeros.ts';
import { expect, test } from 'vitest';
import type { AccountSnapshot } from './account-snapshot.ts';
import { createSnapshotStore } from './snapshot-store.ts';

/** Snapshot number n lies n minutes into the day. */
const timeOf = (number: number) => new Date(Date.UTC(2030, 0, 1, 0, number)).toISOString();
const snapshot = (number: number): AccountSnapshot => ({
  accountId: 'sim',
  timestamp: timeOf(number),
  trigger: 'scheduled',
  account: { baseCurrency: 'USD', netLiquidation: String(number), totalCashValue: '0', unrealizedPnL: '0', realizedPnL: '0' },
  positions: [],
  openOrders: [],
  health: 'healthy',
  headCommit: null,
  pendingCommits: [],
});

/** A store that holds snapshots 0, 1, … in files of 50, and no index yet. */
async function storeWith(count: number) {
  const files: Record<string, string> = {};
  for (let number = 0; number < count; number += 1) {
    const file = `data/trading/sim/snapshots/chunk-000${1 + Math.floor(number / 50)}.jsonl`;
    files[file] = `${files[file] ?? ''}${JSON.stringify(snapshot(number))}\n`;
  }
  const home = await tempHome(files);
  const directory = home.path('data/trading/sim/snapshots');
  const store = createSnapshotStore('sim', home.root);
  return {
    store,
    home: home.root,
    directory,
    index: async () => {
      const { chunks } = JSON.parse(await readFile(join(directory, 'index.json'), 'utf8')) as { chunks: Record<string, unknown>[] };
      return chunks.map(({ file, count: held, startTime, endTime }) => [file, held, startTime, endTime]);
    },
    numbers: async (range?: Parameters<typeof store.readRange>[0]) =>
      (await store.readRange(range)).map(({ account }) => Number(account.netLiquidation)),
    [Symbol.asyncDispose]: () => home[Symbol.asyncDispose](),
  };
}

test('keeps 50 snapshots a file and gives the newest first', async () => {
  await using opened = await storeWith(0);
  await Promise.all(Array.from({ length: 52 }, (_, number) => opened.store.append(snapshot(number))));
  expect(await opened.index()).toEqual([
    ['chunk-0001.jsonl', 50, timeOf(0), timeOf(49)],
    ['chunk-0002.jsonl', 2, timeOf(50), timeOf(51)],
  ]);
  expect(await opened.numbers({ limit: 3 })).toEqual([51, 50, 49]);
  expect(await opened.numbers({ startTime: timeOf(48), endTime: timeOf(51) })).toEqual([51, 50, 49, 48]);
  expect(await opened.numbers({ endTime: timeOf(1) })).toEqual([1, 0]);
  expect(await opened.numbers()).toHaveLength(52);
});

test('deletes single snapshots, and the file with its last one', async () => {
  await using opened = await storeWith(101);
  const { store, directory } = opened;
  expect(await store.deleteByTimestamp(timeOf(500))).toBe(false);
  expect(await store.deleteByTimestamp(timeOf(50))).toBe(true);
  expect(await store.deleteByTimestamp(timeOf(50))).toBe(false);
  expect(await store.deleteByTimestamp(timeOf(100))).toBe(true);
  expect(await opened.index()).toEqual([
    ['chunk-0001.jsonl', 50, timeOf(0), timeOf(49)],
    ['chunk-0002.jsonl', 49, timeOf(51), timeOf(99)],
  ]);
  await rm(join(directory, 'chunk-0001.jsonl'));
  await store.append(snapshot(200));
  await store.append(snapshot(201));
  expect((await opened.index()).map(([file, count]) => [file, count])).toEqual([
    ['chunk-0002.jsonl', 50],
    ['chunk-0003.jsonl', 1],
  ]);
  expect((await readdir(directory)).toSorted()).toEqual(['chunk-0002.jsonl', 'chunk-0003.jsonl', 'index.json']);
});

test.for([
  ['the index is gone', (directory: string) => rm(join(directory, 'index.json'))],
  ['the index is damaged', (directory: string) => writeFile(join(directory, 'index.json'), '{"version":1,"chu')],
  ['an append was cut short', (directory: string) => appendFile(join(directory, 'chunk-0002.jsonl'), '{"accountId":"sim","ti')],
] as const)('loses nothing when %s', async ([, damage]) => {
  await using opened = await storeWith(60);
  await opened.store.deleteByTimestamp(timeOf(59)); // writes the index
  await damage(opened.directory);
  expect(await opened.numbers()).toHaveLength(59);
  await opened.store.append(snapshot(60));
  expect((await opened.numbers()).slice(0, 2)).toEqual([60, 58]);
  expect((await opened.index()).map(([, count]) => count)).toEqual([50, 10]);
  expect(await opened.store.deleteByTimestamp(timeOf(60))).toBe(true);
});

test.for([
  ['cut', (file: string) => truncate(file, 5000)],
  ['filled with zeros', (file: string) => fillWithZeros(file)],
  ['missing', (file: string) => rm(file)],
] as const)('tells the owner once that a file is %s', async ([, damage]) => {
  await using opened = await storeWith(110);
  await opened.store.append(snapshot(110)); // writes the index
  await damage(join(opened.directory, 'chunk-0002.jsonl'));
  await opened.store.append(snapshot(111));
  const notices = ownerNotices(opened.home);
  expect(await notices.list()).toEqual([expect.objectContaining({ text: expect.stringMatching(/account sim .*chunk-0002\.jsonl\./) })]);
  await notices.clear();
  await opened.store.append(snapshot(112));
  expect(await notices.list()).toEqual([]);
});
