import { readdir, stat } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { SCROLLBACK_CAP_BYTES, ScrollbackStore } from './scrollback-store.ts';

test('keeps the newest output of a shell for its owner alone', async () => {
  await using home = await tempHome();
  const { logger, taken } = recordedLogger();
  const store = new ScrollbackStore({ stateDirectory: home.root, log: logger });
  const output = Buffer.alloc(3 * SCROLLBACK_CAP_BYTES, 'old');
  output.write('newest', output.length - 6);
  await store.dump('ws', 'one', Buffer.from('before'));
  expect(await store.dump('ws', 'one', output)).toBe('ws/one.bin');
  expect(await store.read('ws/one.bin')).toEqual(output.subarray(-SCROLLBACK_CAP_BYTES));
  expect(taken().at(-1)).toMatchObject({ original: output.length, written: SCROLLBACK_CAP_BYTES });
  const modes = await Promise.all(
    ['scrollback', 'scrollback/ws', 'scrollback/ws/one.bin'].map(async (path) => (await stat(home.path(path))).mode),
  );
  if (process.platform !== 'win32') expect(modes.map((mode) => (mode & 0o777).toString(8))).toEqual(['700', '700', '600']);

  await store.remove('ws/one.bin');
  await store.remove('ws/one.bin');
  expect(await store.read('ws/one.bin')).toBeUndefined();
  expect(taken()).toEqual([]);
});

test('a name that is none reaches no other file', async () => {
  await using home = await tempHome({ 'secret.bin': 'secret' });
  const { logger, taken } = recordedLogger();
  const store = new ScrollbackStore({ stateDirectory: home.root, log: logger });
  for (const wsId of ['one', 'two']) await store.dump(wsId, 's', Buffer.from(wsId));
  for (const wsId of ['', '.', '..', 'one/../two', 'missing', 'one']) await store.removeAllFor(wsId);
  for (const rel of ['../secret.bin', '/secret.bin', 'two', '']) {
    expect(await store.read(rel)).toBeUndefined();
    await store.remove(rel);
  }
  await expect(store.dump('..', 'secret', Buffer.of())).rejects.toThrow('No scrollback');
  expect(await readdir(home.root, { recursive: true })).toEqual(expect.arrayContaining(['secret.bin', 'scrollback/two/s.bin']));
  expect(await readdir(home.path('scrollback'))).toEqual(['two']);
  expect(taken().filter(({ level }) => level === 'warn')).toHaveLength(12);
});
