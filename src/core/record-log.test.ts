/*
 * Runs a record log against real files in temporary folders and checks that reads give the same
 * answers before a write settles, after it, and after a new start. The helpers below open a log of
 * small records and turn its answers into short strings, so that an order can be compared at a
 * glance. Many tests then change the files or the index behind the log's back and open it again.
 * What counts there is that the index follows the files, and that the recorded logger has taken
 * the expected notices or none. Steps are awaited one by one wherever a test needs a known state
 * on the disk.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { appendFile, copyFile, cp, mkdir, readdir, readFile, rename, rm, stat, symlink, truncate, writeFile } from 'node:fs/promises';
import { DatabaseSync } from 'node:sqlite';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { fillWithZeros } from '@corvask/testing/zeros.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { RecordLog, type RecordLogOptions } from './record-log.ts';

/**
 * The smallest record that has everything the log asks for: `id` names it, `at` orders it, and
 * `of` is the one list it stands in besides that of all.
 */
interface Run {
  id: string;
  at: number;
  of: string;
}

/**
 * Looks at the id alone, so `{"id":7}` and `{"key":"c"}` are valid JSON but no records. The `?.`
 * is for a line that holds `null`.
 */
const isRun = (line: unknown): line is Run => typeof (line as Run | null)?.id === 'string';

/**
 * `more` is spread last, so a test can replace any option. Each call has a recorder of its own:
 * `taken` shows only what this one opening and its log have told.
 */
async function openLog(path: string, more: Partial<RecordLogOptions<Run>> = {}) {
  const { logger, taken } = recordedLogger();
  const log = await RecordLog.open<Run>({
    path,
    parse: (line) => (isRun(line) ? line : undefined),
    id: ({ id }) => id,
    at: ({ at }) => at,
    lists: ({ of }) => [of],
    log: logger,
    ...more,
  });
  return { log, taken };
}

const ids = (runs: Iterable<Run>) => Array.from(runs, ({ id }) => id).join('');
/**
 * Lists and counts get their results in different ways, so both are asked, each for all records
 * and for list x. The limit of 9 is above what these tests store.
 */
const idsAndCounts = (log: RecordLog<Run>) => [
  ids(log.newest({ limit: 9 })),
  ids(log.newest({ list: 'x', limit: 9 })),
  log.count(),
  log.count('x'),
];

/**
 * One of the two unwanted records lies within the first page and the other at the very end of the
 * list, where it must not lead to a further, empty page.
 */
const isWanted = ({ id }: Run) => id !== 'i' && id !== 'b';

test('whoever follows `before` through a list gets each wanted record once, and learns where it ends', async () => {
  await using home = await tempHome();
  const { log } = await openLog(home.path('runs.jsonl'));
  // Two records share each time: a and b have 0, c and d have 1. Among equals the later put comes
  // first. Only a and f go to x, so y reads jihgedcb.
  await Promise.all(Array.from('abcdefghij').map((id, at) => log.put({ id, at: Math.floor(at / 2), of: at % 5 === 0 ? 'x' : 'y' })));
  const pages = [log.pageOf({ list: 'y', limit: 3, isWanted })];
  // The first page passes over i, takes jhg and sees that e is wanted too, so it names g. The
  // second takes edc, finds only the unwanted b after it and names nothing, which ends the loop.
  for (let { before } = pages[0]!; before !== undefined; { before } = pages.at(-1)!)
    pages.push(log.pageOf({ list: 'y', before, limit: 3, isWanted }));
  expect(pages.map(({ items }) => ids(items))).toEqual(['jhg', 'edc']);
});

test('a page past any end is empty, and no reason to make the index anew', async () => {
  await using home = await tempHome();
  const { log, taken } = await openLog(home.path('runs.jsonl'));
  await log.put({ id: 'a', at: 1, of: 'x' });
  // For 1e300 the number of records to skip would be far above the largest safe integer; `page`
  // caps it before it asks the index.
  expect([1, 2, 1e300].map((page) => ids(log.page('x', { page }).entries))).toEqual(['a', '', '']);
  expect(taken()).toEqual([]);
});

test('records are found by id and in their lists, whatever has become of them and of the index', async () => {
  await using home = await tempHome();
  const path = home.path('runs.jsonl');
  const { log } = await openLog(path, { portionBytes: 60 });
  // The puts are not awaited yet, so the next check is answered from memory. The same check after
  // `Promise.all` is answered from the index.
  const puts = ['a', 'b', 'c', 'd'].map((id, at) => log.put({ id, at, of: at % 2 === 0 ? 'x' : 'y' }));
  expect(idsAndCounts(log)).toEqual(['dcba', 'ca', 4, 2]); // at once
  await Promise.all(puts);
  expect(idsAndCounts(log)).toEqual(['dcba', 'ca', 4, 2]);
  // The four lines of 27 bytes make 108, which is above the portion size of 60, so this put begins
  // the second portion. The removal and e still fit there, as it holds 27 and then 43 bytes before
  // them.
  await log.put({ id: 'a', at: 9, of: 'y' });
  expect(await log.remove('d')).toBe(true);
  expect(await log.remove('d')).toBe(false);
  await log.put({ id: 'e', at: 5, of: 'x' });
  const now = ['aecb', 'ec', 4, 2];
  expect(idsAndCounts(log)).toEqual(now);
  expect([log.get('a'), log.get('d')]).toEqual([{ id: 'a', at: 9, of: 'y' }, undefined]);
  expect(ids(log.newest({ before: 'e', limit: 1 }))).toBe('c');
  expect(ids(log.newest({ list: 'x', before: 'e', limit: 5 }))).toBe('c');
  expect(ids(log.each())).toBe('aecb');
  expect([log.ids(), log.ids('x')].map((list) => list.join(''))).toEqual(['aecb', 'ec']);
  const files = (await readdir(home.root)).filter((name) => name.endsWith('.jsonl'));
  expect(files.toSorted()).toEqual(['runs.2.jsonl', 'runs.jsonl']);
  // The line of d is in the first portion and its removal in the second: indexing the removal also
  // erases the text in the earlier file.
  expect(await readFile(path, 'utf8')).not.toContain('"d"');
  await log.close();

  expect(idsAndCounts((await openLog(path)).log)).toEqual(now);
  // Three more starts follow: with an intact index, with one that is no database, and with none at
  // all. Only the unusable one is worth a notice.
  await writeFile(home.path('runs.index'), 'nonsense'.repeat(1000));
  await rm(home.path('runs.index-wal'), { force: true });
  const damaged = await openLog(path);
  expect(idsAndCounts(damaged.log)).toEqual(now);
  expect(damaged.taken()).toHaveLength(1);
  await rm(home.path('runs.index'));
  expect(idsAndCounts((await openLog(path)).log)).toEqual(now);
});

test('a list has an end while records go back in it, as after a clock that was ahead', async () => {
  await using home = await tempHome();
  const { log } = await openLog(home.path('runs.jsonl'));
  for (const [id, at] of [
    ['a', 8],
    ['b', 9],
    ['c', 9],
  ] as const)
    await log.put({ id, at, of: 'x' });
  // Until these settle, the index still has b at 9 while memory has it at 2. The place of `before`
  // must come from memory: from 9, the list after b would give a again, and a reader of pages
  // would go in circles.
  const puts = [log.put({ id: 'd', at: 1, of: 'x' }), log.put({ id: 'b', at: 2, of: 'x' })];
  const rest = () => ['c', 'a', 'b', 'd'].map((before) => ids(log.newest({ list: 'x', before, limit: 9 })));
  expect(rest()).toEqual(['abd', 'bd', 'd', '']);
  await Promise.all(puts);
  expect(rest()).toEqual(['abd', 'bd', 'd', '']);
  await log.close();
});

test.for([
  ['a line that a crash has cut short', (path: string) => appendFile(path, '{"id":"c","at":3'), 'dba'],
  ['lines of others', (path: string) => appendFile(path, '{"id":"c","at":3,"of":"x"}\n?\n[]\n{"id":7}'), 'dcba'],
  ['another file', (path: string) => writeFile(path, '{"id":"z","at":1,"of":"a much longer one"}\n{"id":"y","at":2,"of":"x"}\n'), 'dyz'],
  ['a shorter file', (path: string) => truncate(path, 27), 'da'],
] as const)('%s is seen at the next start and beside a running process', async ([, change, expected]) => {
  // While the log runs, the same object goes on after the change; otherwise it is closed first and
  // a new one has to notice. Each round has a folder of its own.
  for (const isRunning of [true, false]) {
    await using home = await tempHome();
    const path = home.path('runs.jsonl');
    let { log } = await openLog(path);
    await log.put({ id: 'a', at: 1, of: 'x' });
    await log.put({ id: 'b', at: 2, of: 'x' });
    if (!isRunning) await log.close();
    await change(path);
    if (!isRunning) ({ log } = await openLog(path));
    await log.put({ id: 'd', at: 4, of: 'x' });
    log.newest({ limit: 9 }); // may find that something is wrong
    // The read before may only have queued a new indexing. This put waits in the same queue, so
    // the index is right once it settles, and d still counts once, as the last line of an id is
    // the one that counts.
    await log.put({ id: 'd', at: 4, of: 'x' });
    expect(ids(log.newest({ limit: 9 }))).toBe(expected);
  }
});

// Each log has five lines of 27 bytes but four records, since a is put twice. Cut to 60 bytes, it
// keeps a and b whole, so 2 are lost. Without its last line all four ids remain, and only the 135
// bytes that the index remembers show that a change is gone.
test.for<[what: string, change: (path: string) => Promise<unknown>, notice: string | undefined]>([
  ['deleted', (path) => rm(path), '4 records are missing'],
  ['emptied', (path) => truncate(path, 0), '4 records are missing'],
  ['filled with zeros', async (path) => fillWithZeros(path, 0), '4 records are missing'],
  ['cut', (path) => truncate(path, 60), '2 records are missing'],
  ['damaged in the middle', async (path) => fillWithZeros(path, 30, 40), '2 records are missing'],
  ['damaged in one line', async (path) => fillWithZeros(path, 30, 3), '1 record is missing'],
  [
    'without the last change of a record',
    async (path) => truncate(path, (await readFile(path, 'utf8')).lastIndexOf('{')),
    'the latest changes',
  ],
  ['with zeros in its last change', async (path) => fillWithZeros(path, -10), 'the latest changes'],
  ['with a line of a newer release', (path) => appendFile(path, '{"key":"c"}\n'), undefined],
  ['with a line that a kill has cut short', (path) => appendFile(path, '{"id":"e","at'), undefined],
])('the owner is told of lost records: a log %s', async ([, change, notice]) => {
  await using home = await tempHome();
  const path = home.path('runs.jsonl');
  const { log } = await openLog(path);
  for (const [at, id] of ['a', 'b', 'c', 'd', 'a'].entries()) await log.put({ id, at, of: 'x' });
  // Closed before the change, so that the index on the disk knows what the log had.
  await log.close();
  await change(path);
  const notices = [];
  for (let start = 1; start <= 2; start += 1) {
    const next = await openLog(path);
    next.log.newest({ limit: 9 });
    await next.log.put({ id: 'z', at: 9, of: 'x' });
    await next.log.close();
    await rm(home.path('runs.index')); // all is read anew at the second start
    notices.push(...next.taken().filter(({ msg }) => msg === 'record_log.damaged'));
  }
  // Without an expected notice, `notice && …` is undefined, and so must be the first one. The
  // number is left open below, because damaged lines that stay in the file are counted again at
  // the second start.
  expect(notices[0]?.['message']).toEqual(notice && expect.stringContaining(notice));
  expect(notices.length > 0).toBe(notice !== undefined);
});

test('a copy that was made beside a running process has all records at once, and a dated copy of the file is no portion', async () => {
  await using home = await tempHome();
  const [path, copy] = [home.path('runs.jsonl'), home.path('copy/runs.jsonl')];
  await mkdir(home.path('copy'));
  const { log } = await openLog(path);
  const putMany = (from: number) => Promise.all(Array.from({ length: 3000 }, (_, at) => log.put({ id: `${from}-${at}`, at, of: 'x' })));
  await putMany(0);
  // The index is copied after the first 3000 records, its write-ahead log and the records only
  // after 24000. The copy is thus torn, as one made file by file beside a writer can be.
  await copyFile(home.path('runs.index'), home.path('copy/runs.index'));
  for (let from = 1; from < 8; from += 1) await putMany(from);
  const torn = ['runs.index', 'runs.index-wal', 'runs.jsonl'];
  for (const name of torn.slice(1)) await copyFile(home.path(name), home.path('copy', name));
  await cp(home.path('copy'), home.path('backup'), { recursive: true });
  await copyFile(path, home.path('copy/runs.20261225.jsonl'));
  // These 3000 are in none of the copies, so they must be gone after the backup has been put back:
  // 24000, not 27000.
  await putMany(9);
  await log.close();
  for (const name of torn) await copyFile(home.path('backup', name), home.path(name)); // into the very files of the original
  for (const place of [copy, path]) {
    const { log: copied } = await openLog(place);
    expect([copied.count(), copied.count('x'), copied.newest({ limit: 99_999 }).length]).toEqual([24000, 24000, 24000]);
  }
});

// Opening a FIFO in the usual way waits for the other end, so a start that tried it could hang.
// Windows has no such command.
test.skipIf(process.platform === 'win32').for(['mkdir', 'mkfifo'])(
  'what %s has put in the place of the file is left alone',
  async (command) => {
    await using home = await tempHome();
    const path = home.path('runs.jsonl');
    execFileSync(command, [path]);
    for (const id of ['a', 'b']) {
      const { log, taken } = await openLog(path);
      expect(taken()).toMatchObject([{ msg: 'record_log.not_readable' }]);
      await log.put({ id, at: 1, of: 'x' });
      // The records go to the next portion, as the first cannot be used. The second start finds a
      // there and gives the notice again.
      expect(ids(log.newest({ limit: 9 }))).toBe(id === 'a' ? 'a' : 'ba');
      await log.close();
    }
  },
);

test('a portion that comes late changes nothing that later ones say', async () => {
  await using home = await tempHome();
  const path = home.path('runs.jsonl');
  // With one byte as the limit, each put begins a new portion: `at` 1 is in the first file and
  // `at` 2 in the second. Read last, the returned first file would bring back the old value, so
  // the index has to be cleared and read in order.
  const { log } = await openLog(path, { portionBytes: 1 });
  for (const at of [1, 2]) await log.put({ id: 'a', at, of: 'x' });
  await log.close();
  await rename(path, home.path('elsewhere'));
  await (await openLog(path)).log.close();
  await rename(home.path('elsewhere'), path);
  expect((await openLog(path)).log.get('a')).toMatchObject({ at: 2 });
});

test('a kill takes and doubles nothing while the index goes to the disk late', async () => {
  await using home = await tempHome();
  const path = home.path('runs.jsonl');
  const { log } = await openLog(path, { indexesLate: true });
  await log.put({ id: 'a', at: 0, of: 'x' });
  await log.close();
  // A process of its own, as SIGKILL leaves no chance to close anything. Ids repeat after 120
  // records, so r1 to r10 are written twice. With a, that makes 121. The 60 odd ones stand in x,
  // which a has left for y.
  const killed = `
    const { RecordLog } = await import(${JSON.stringify(new URL('record-log.ts', import.meta.url))});
    const log = await RecordLog.open({
      path: ${JSON.stringify(path)}, parse: (line) => line, id: ({ id }) => id, at: ({ at }) => at, lists: ({ of }) => [of], indexesLate: true,
    });
    for (let at = 1; at <= 130; at += 1) await log.put({ id: 'r' + (at % 120), at, of: at % 2 ? 'x' : 'y' });
    await log.put({ id: 'a', at: 200, of: 'y' });
    if (log.count() !== 121 || log.count('x') !== 60) throw new Error('not found at once');
    process.kill(process.pid, 'SIGKILL');`;
  const { stderr } = spawnSync(process.execPath, ['--input-type=module', '-e', killed], { encoding: 'utf8' });
  // The kill ends the process without a usual exit code, so an empty stderr is the sign that
  // nothing was thrown before it.
  expect(stderr).toBe('');
  expect((await stat(home.path('runs.index-wal'))).size).toBeLessThan(300_000); // some 2 MB with a commit for each
  const { log: next, taken } = await openLog(path, { indexesLate: true });
  expect([next.count(), next.count('x'), next.ids().length, next.get('a')?.at]).toEqual([121, 60, 121, 200]);
  expect(taken()).toEqual([]);
  await next.close();
});

test('an index that cannot be written is made in memory', async () => {
  await using home = await tempHome();
  const path = home.path('runs.jsonl');
  const { log } = await openLog(path);
  await log.put({ id: 'a', at: 1, of: 'x' });
  await log.close();
  // Gives the next start something to index. Without it, no write would be tried and the lock
  // below would not matter.
  await appendFile(path, '{"id":"b","at":2,"of":"x"}\n');
  using other = new DatabaseSync(home.path('runs.index'));
  // Takes the write lock of the database at once and keeps it until the connection is disposed of.
  other.exec('BEGIN IMMEDIATE');
  expect(idsAndCounts((await openLog(path)).log)).toEqual(['ba', 'ba', 2, 2]);
});

test('what the disk refuses counts all the same, and goes out with the next record', async () => {
  await using home = await tempHome();
  const path = home.path('runs.jsonl');
  // Every write to this device fails for lack of space, as on a full disk.
  await symlink('/dev/full', path);
  const { log } = await openLog(path);
  await expect(log.put({ id: 'a', at: 1, of: 'x' })).rejects.toThrow('the disk is full');
  expect(log.get('a')).toMatchObject({ at: 1 });
  // Removes the link, not the device. The next put creates a plain file at the path and first
  // appends a, which was kept for this.
  await rm(path);
  await log.put({ id: 'b', at: 2, of: 'x' });
  expect(ids(log.newest({ limit: 9 }))).toBe('ba');
  // A second log has only the files to go by, so this shows that both records were written.
  expect(ids((await openLog(path)).log.newest({ limit: 9 }))).toBe('ba');
});
