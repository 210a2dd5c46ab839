import { readdir, readFile, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import type { IssueRecord } from '../issues/issue-document.ts';
import { ScheduleMarkerStore } from './schedule-markers.ts';
import { nextIssueRun } from './scheduled-issue.ts';

async function markersOf(content: unknown, runs: Record<string, number> = {}) {
  const home = await tempHome(content === undefined ? {} : { 'state/markers.json': content });
  const { logger, taken } = recordedLogger();
  const latestRun = (_: string, issueId: string) => (runs[issueId] === undefined ? undefined : { startedAt: runs[issueId] });
  const open = () => ScheduleMarkerStore.load({ path: home.path('state/markers.json'), latestRun, log: logger });
  const markers = await open();
  const marks = (...ids: string[]) => ids.map((id) => markers.marks('w', id));
  return Object.assign(home, { markers, marks, open, taken });
}

test('markers are kept, of older files too, and each write holds them all', async () => {
  const stored = { 'w a': 5, 'w b': { fired: 6, held: 'x' }, 'w c': { held: 7 }, 'w d': {}, 'w e': 'x' };
  await using home = await markersOf({ markers: stored });
  expect(home.marks('a', 'b', 'c', 'd', 'e')).toEqual([{ fired: 5 }, { fired: 6 }, { held: 7 }, {}, {}]);
  await Promise.all([
    home.markers.setFired('w', 'c', 8),
    home.markers.skipRunsUntil('w', 'a', 9),
    home.markers.prune((key) => key !== 'w b'),
  ]);
  const written = await readFile(home.path('state/markers.json'), 'utf8');
  const savedAt = expect.closeTo(Date.now(), -5);
  expect(JSON.parse(written)).toEqual({ version: 2, savedAt, markers: { 'w a': { fired: 5, held: 9 }, 'w c': { fired: 8 } } });
  expect((await home.open()).marks('w', 'a')).toEqual({ fired: 5, held: 9 });
});

test('what the list of runs shows counts as run, though the markers are older', async () => {
  const stored = { 'w a': 5, 'w b': 5, 'w c': { held: 7 }, 'w e': { fired: 5, since: 6 }, 'w f': { fired: 99, since: 6 } };
  await using home = await markersOf({ markers: stored }, { a: 9, b: 3, c: 6, e: 8, f: 8 });
  expect(home.marks('a', 'b', 'c', 'd')).toEqual([{ fired: 9 }, { fired: 5 }, { fired: 6, held: 7 }, {}]);
  expect(home.marks('e', 'f')).toEqual([{ fired: 8 }, { fired: 99, since: 8 }]);
});

test.for(['{"markers":{"w a"', '', '[]'])('without a readable file (%s) every Issue has its newest run', async (content) => {
  await using home = await markersOf(content, { a: 9, b: 7 });
  expect(home.marks('a', 'b')).toEqual([{ fired: 9 }, { fired: 7 }]);
  expect((await readdir(home.path('state'))).toSorted()).toEqual([expect.stringMatching(/^markers\.json\.unreadable-/)]);
  expect(home.taken()).toMatchObject([{ level: 'warn', msg: 'store.set_aside' }]);
});

test('when a backup has replaced the markers and the list of runs, the copy elsewhere still has the newest run', async () => {
  await using home = await markersOf({ markers: { 'w a': 5 } });
  const open = () =>
    ScheduleMarkerStore.load({
      path: home.path('state/markers.json'),
      copyPath: home.path('data/markers.json'),
      latestRun: () => undefined,
      log: recordedLogger().logger,
    });
  const markers = await open();
  const older = await readFile(home.path('state/markers.json'));
  await markers.setFired('w', 'a', 8);
  await markers.skipRunsUntil('w', 'b', 9);
  await writeFile(home.path('state/markers.json'), older);
  const restored = await open();
  expect([restored.marks('w', 'a'), restored.marks('w', 'b')]).toEqual([{ fired: 8 }, { held: 9 }]);
});

const HOUR = 3_600_000;
const now = Date.now();

test.for([
  ['of now', { savedAt: now, markers: { 'w a': 5 } }, []],
  ['of an older release', { markers: { 'w a': 5 } }, []],
  ['of a backup', { savedAt: now - 12 * HOUR, markers: { 'w a': now - 24 * HOUR } }, ['a', 'never run']],
  ['that are lost', '{"markers":{"w a"', ['a', 'never run']],
] as const)('with markers %s, what was due by now may have run: %o', async ([, content, skipped]) => {
  await using home = await markersOf(content);
  const skips = (dueAt: number, ...ids: string[]) => ids.filter((id) => home.markers.skipIfUnsure('w', { id, title: id }, dueAt));
  expect(skips(now + HOUR, 'a')).toEqual([]);
  expect(skips(now - HOUR, 'a', 'never run')).toEqual(skipped);
  await home.markers.prune(() => true);
  expect(skips(now - HOUR, 'made since')).toEqual([]);
  const told = home.taken().flatMap(({ msg, message }) => (msg === 'schedule.may_have_run' ? [message] : []));
  expect(told).toEqual(skipped.length > 0 ? [expect.stringContaining('not made up for: “a”, “never run”.')] : []);
  if (skipped.length > 0) expect((await home.open()).marks('w', 'a')).toEqual({ fired: expect.closeTo(now, -5) });
});

test('what may have run is still unsure when Brivora was stopped before the first scan', async () => {
  await using home = await markersOf({ savedAt: now - 12 * HOUR, markers: {} });
  await home.markers.flush();
  expect((await home.open()).skipIfUnsure('w', { id: 'a', title: 'a' }, now - HOUR)).toBe(true);
});

test('an Issue keeps its newest run when copying has written the umlauts of its name in another form', async () => {
  const [composed, split] = ['täglich'.normalize('NFC'), 'täglich'.normalize('NFD')];
  await using home = await markersOf({ markers: { [`w ${split}`]: 5 } });
  expect(home.marks(composed, split)).toEqual([{ fired: 5 }, { fired: 5 }]);
});

test('an Issue whose file was away has its newest run', async () => {
  await using home = await markersOf({ markers: { 'w a': 9, 'w b': 5 } }, { a: 8 });
  await home.markers.prune(() => false);
  expect(home.marks('a', 'b')).toEqual([{ fired: 8 }, {}]);
});

test('a first start has no markers and says nothing; a failed write is told', async () => {
  await using home = await markersOf(undefined);
  expect([home.marks('a'), home.taken()]).toEqual([[{}], []]);
  const blocked = await ScheduleMarkerStore.load({
    path: home.path('markers.json'),
    latestRun: () => undefined,
    log: recordedLogger().logger,
  });
  await blocked.setFired('w', 'a', 5);
  const { logger, taken } = recordedLogger();
  const lost = await ScheduleMarkerStore.load({
    path: home.path('markers.json/x.json'),
    latestRun: () => undefined,
    log: logger,
  });
  await lost.setFired('w', 'a', 5);
  expect(lost.marks('w', 'a')).toEqual({ fired: 5 });
  expect(taken().at(-1)).toMatchObject({ level: 'warn', msg: 'schedule_marker.flush_failed' });
});

// Of two clocks that are half a day apart, one shows another date than that of this computer.
test.for([0, 12])('a purchase that waits is moved to an earlier hour of its own day, where clocks are %i hours ahead', async (ahead) => {
  await using home = await markersOf(undefined);
  const plan = (hour: number) => {
    const when = { kind: 'cron', cron: `0 ${hour} * * *`, timezone: `Etc/GMT-${ahead}` } as const;
    return { id: 'a', title: 'a', status: 'todo', priority: 'none', assignee: '@new-each-run', what: '', when } satisfies IssueRecord;
  };
  const due = Date.UTC(2030, 0, 8, 15 - ahead);
  const scan = (hour: number, time: number) =>
    home.markers.follow('w', plan(hour), {
      now: time,
      since: () => time - 60_000,
      writtenAt: () => time - 60_000,
      isClosed: false,
      isBack: false,
    });
  scan(15, due - 25 * HOUR);
  await home.markers.setFired('w', 'a', due - 24 * HOUR);
  scan(15, due);
  scan(1, due + HOUR);
  expect(nextIssueRun(plan(1).when, home.markers.momentOf('w', plan(1), due + HOUR))).toBe(due - 14 * HOUR);
});
