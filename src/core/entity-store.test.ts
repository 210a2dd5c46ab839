import { readFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { createEntityStore, type TrackedEntity } from './entity-store.ts';

const file = 'data/entities/entities.jsonl';
const vst = { name: 'stock-vst', description: 'Vistra, Texas power producer', type: 'asset' as const };
const names = (entities: TrackedEntity[]) => entities.map(({ name }) => name);

const lineOf = (name: string) => JSON.stringify({ ...vst, name, createdAt: 5 });

test('an entity keeps its place and its age through every change, and lines of later releases stay', async () => {
  const later = '{"name":"no-type","description":"x","createdAt":1}';
  await using home = await tempHome({ [file]: [later, lineOf('stock-vst'), later].join('\n') });
  const store = createEntityStore({ home: home.root, log: recordedLogger().logger, now: () => 9 });
  const changed = await store.upsert({ name: ' Stock-VST ', description: ' Vistra ', type: 'topic' });
  expect(changed).toEqual({ name: 'Stock-VST', description: 'Vistra', type: 'topic', createdAt: 5 });
  await Promise.all(['a', 'b'].map((name) => store.upsert({ ...vst, name })));
  const stored = [changed, ...['a', 'b'].map((name) => ({ ...vst, name, createdAt: 9 }))].map((entity) => JSON.stringify(entity));
  expect((await readFile(home.path(file), 'utf8')).split('\n')).toEqual([later, stored[0], later, stored[1], stored[2], '']);
  expect(names(await store.list())).toEqual(['a', 'b', 'Stock-VST']);
});

const cut = lineOf('cut').slice(0, 30);

test.for([
  ['at its end', `${lineOf('a')}\n${cut}`, ['a']],
  ['in the middle', `${lineOf('a')}\n${cut}\n${lineOf('b')}\n`, ['a', 'b']],
  ['with the next one in the same line', `${lineOf('a')}\n${cut}${lineOf('b')}\n`, ['a', 'b']],
] as const)('a file cut %s shows the rest, is told once, and keeps the piece', async ([, text, rest]) => {
  await using home = await tempHome({ [file]: text });
  const start = async () => {
    const { logger, taken } = recordedLogger();
    const store = createEntityStore({ home: home.root, log: logger });
    const listed = names(await store.list());
    await store.list();
    return { store, listed, notices: taken().filter(({ msg }) => msg === 'entity_store.damaged') };
  };
  const { store, listed, notices } = await start();
  expect([listed, notices]).toEqual([rest, [expect.objectContaining({ message: expect.stringContaining('is missing. A backup') })]]);
  await store.upsert({ ...vst, name: 'new' });
  expect(await start()).toMatchObject({ listed: ['new', ...rest], notices: [] });
  expect(await readFile(home.path(file), 'utf8')).toContain(JSON.stringify(cut));
});

test('a directory in the place of the file is kept aside, and the owner is told', async () => {
  await using home = await tempHome({ [`${file}/x`]: '' });
  const { logger, taken } = recordedLogger();
  const store = createEntityStore({ home: home.root, log: logger });
  expect(await store.list()).toEqual([]);
  expect(JSON.stringify(taken())).toContain('entities.jsonl.unreadable-');
  await store.upsert(vst);
  expect(names(await store.list())).toEqual([vst.name]);
});

test('entities are found by name whatever its case, and by any part of their texts', async () => {
  await using home = await tempHome();
  const store = createEntityStore({ home: home.root, log: recordedLogger().logger });
  expect([await store.list(), await store.get('x')]).toEqual([[], undefined]);
  await store.upsert(vst);
  await store.upsert({ name: 'ai-power', description: 'Who feeds the data centres: VST, CCJ', type: 'topic' });
  expect((await store.get(' STOCK-vst '))?.name).toBe('stock-vst');
  expect([await store.search(' VST'), await store.search('texas'), await store.search('')].map((found) => found.length)).toEqual([2, 1, 2]);
});

test.for([
  [{ name: ' ' }, 'name is required'],
  [{ name: 'stock\tvst' }, 'name must contain no spaces'],
  [{ description: ' ' }, 'description is required'],
  [{ description: 'x'.repeat(2001) }, 'description has more than 2000 characters'],
] as const)('%o is refused', async ([fields, message]) => {
  await using home = await tempHome();
  const store = createEntityStore({ home: home.root, log: recordedLogger().logger });
  await expect(store.upsert({ ...vst, ...fields })).rejects.toThrow(`EntityStore.upsert: ${message}`);
});
