import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { createSymbolIndex } from './symbol-index.ts';

const file = 'data/cache/equity/symbols.json';
const clock = manualClock();
const hours = (count: number) => new Date(clock.now() + count * 3_600_000).toISOString();
const cache = (cachedAt: string, symbol = 'OLD') => ({
  cachedAt,
  sources: ['sec'],
  count: 1,
  entries: [{ symbol, name: 'Old Co', source: 'sec' }],
});
const listing = [{ symbol: 'NEW', name: null }, { symbol: 'NEW', name: 'Twice' }, { symbol: '' }];

test.for<[name: string, stored: unknown, rows: Record<string, unknown>[] | undefined, symbols: string[], said: string]>([
  ['a cache of a day', cache(hours(-24)), listing, ['OLD'], 'equity: loaded 1 symbols from cache (sec)'],
  ['an older one', cache(hours(-24.01)), listing, ['NEW'], 'equity: fetched 1 symbols from API (sec)'],
  ['one from the future', cache(hours(1)), listing, ['NEW'], 'equity: fetched 1 symbols from API (sec)'],
  ['an old one without a network', cache(hours(-48)), undefined, ['OLD'], `equity: using expired cache (${hours(-48)}), 1 symbols`],
  ['an old one and an empty answer', cache(hours(-48)), [], ['OLD'], `equity: using expired cache (${hours(-48)}), 1 symbols`],
  ['a broken one', { ...cache(hours(0)), entries: [{ symbol: 3 }] }, listing, ['NEW'], 'equity: fetched 1 symbols from API (sec)'],
  ['nothing at all', undefined, undefined, [], 'equity: no symbol data available, starting with empty index'],
])('%s', async ([, stored, rows, symbols, said]) => {
  await using home = await tempHome(stored === undefined ? {} : { [file]: stored });
  const lines: string[] = [];
  const log = { info: (line: string) => lines.push(line), warn: (line: string) => lines.push(line) };
  const search = async () => rows ?? Promise.reject(new Error('no network'));
  const index = createSymbolIndex({ home: home.root, equityClient: { search }, log, clock });
  await index.load();
  expect((await index.search('old|new')).map(({ symbol }) => symbol)).toEqual(symbols);
  expect(lines.at(-1)).toBe(said);
  if (symbols[0] === 'NEW') {
    const entries = [{ symbol: 'NEW', name: '', source: 'sec' }];
    expect(JSON.parse(await readFile(home.path(file), 'utf8'))).toEqual({ cachedAt: hours(0), sources: ['sec'], count: 1, entries });
  }
});

test('after a start without a network the listing comes with a later search', async () => {
  await using home = await tempHome();
  const own = manualClock();
  let isOffline = true;
  const search = async () => (isOffline ? Promise.reject(new Error('no network')) : (listing as Record<string, unknown>[]));
  const log = { info: () => undefined, warn: () => undefined };
  const index = createSymbolIndex({ home: home.root, equityClient: { search }, log, clock: own });
  await index.load();
  isOffline = false;
  expect(await index.search('new')).toEqual([]);
  await own.advance(10_000);
  expect(await index.search('new')).toHaveLength(1);
});

test('an expired listing can be searched while the new one comes', async () => {
  await using home = await tempHome({ [file]: cache(hours(-48)) });
  const { promise, resolve } = Promise.withResolvers<object[]>();
  const asked = Promise.withResolvers<void>();
  const search = async () => {
    asked.resolve();
    return (await promise) as Record<string, unknown>[];
  };
  const log = { info: () => undefined, warn: () => undefined };
  const index = createSymbolIndex({ home: home.root, equityClient: { search }, log, clock });
  const loaded = index.load();
  await asked.promise;
  expect(await index.search('old co')).toHaveLength(1);
  resolve(listing);
  await loaded;
  expect(await index.search('old co')).toEqual([]);
});
