/*
 * Takes an older JSON list over into a RecordLog twice, first onto a full disk and then onto a
 * working one. Both starts use the same paths, so the second shows that the failed one left the
 * old file in place.
 */
import { readdir, rm, symlink } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { importOlderList } from './older-list.ts';
import { RecordLog } from './record-log.ts';

interface Row {
  id: string;
}
const rowOf = (row: unknown) => (typeof (row as Row | null)?.id === 'string' ? (row as Row) : undefined);

test('a list that the disk has no room for stays, and the next start takes it; the owner hears of rows that are of no use', async () => {
  await using home = await tempHome({ 'runs.json': { version: 1, runs: [{ id: 'a' }, { nonsense: 1 }, { id: 'b' }] } });
  const path = home.path('runs.jsonl');
  const { logger: log, taken } = recordedLogger();
  const start = async () => {
    const into = await RecordLog.open<Row>({ path, parse: rowOf, id: ({ id }) => id, at: () => 0, log });
    await importOlderList({ path: home.path('runs.json'), key: 'runs', convert: rowOf, into, log });
    await into.close();
    return into;
  };
  // On Linux, writes to this device fail for lack of space. The import then fails before setAside,
  // which comes last.
  await symlink('/dev/full', path);
  await start();
  expect(taken()).toMatchObject([{ msg: 'list_takeover.put_off', message: expect.stringContaining('the disk is full') }]);
  expect(await readdir(home.root)).toContain('runs.json');
  await rm(path);
  await start();
  // The row without an id converts to undefined, so the list is set aside with a message to the
  // owner.
  expect(taken().at(-1)).toMatchObject({ msg: 'list_takeover.set_aside' });
  const log2 = await RecordLog.open<Row>({ path, parse: rowOf, id: ({ id }) => id, at: () => 0, log });
  expect(log2.newest({ limit: 9 }).map(({ id }) => id)).toEqual(['b', 'a']);
  await log2.close();
});
