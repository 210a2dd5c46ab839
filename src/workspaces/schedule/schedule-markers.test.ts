import { readdir, readFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { ScheduleMarkerStore, type ScheduleMarkerOptions } from './schedule-markers.ts';

type Run = ScheduleMarkerOptions['runs'][number];
const run = (issueId: string, status: Run['status'], startedAt: number, interruptionReason?: string): Run => ({
  trigger: { kind: 'issue', workspaceId: 'w', issueId },
  status,
  startedAt,
  interruptionReason,
});

async function markersOf(content: unknown, runs: Run[] = []) {
  const home = await tempHome(content === undefined ? {} : { 'state/markers.json': content });
  const { logger, taken } = recordedLogger();
  const open = () => ScheduleMarkerStore.load({ path: home.path('state/markers.json'), runs, log: logger });
  const markers = await open();
  const marks = (...ids: string[]) => ids.map((id) => markers.marks('w', id));
  return Object.assign(home, { markers, marks, open, taken });
}

test('markers are kept, of older files too, and each write holds them all', async () => {
  const stored = { 'w a': 5, 'w b': { fired: 6, held: 'x' }, 'w c': { held: 7 }, 'w d': {}, 'w e': 'x' };
  await using home = await markersOf({ markers: stored });
  expect(home.marks('a', 'b', 'c', 'd', 'e')).toEqual([{ fired: 5 }, { fired: 6 }, { held: 7 }, {}, {}]);
  await Promise.all([home.markers.set('w', 'c', 8), home.markers.hold('w', 'a', 9), home.markers.prune((key) => key !== 'w b')]);
  const written = await readFile(home.path('state/markers.json'), 'utf8');
  expect(written).toBe(JSON.stringify({ version: 2, markers: { 'w a': { fired: 5, held: 9 }, 'w c': { fired: 8 } } }, null, 2));
  expect((await home.open()).marks('w', 'a')).toEqual({ fired: 5, held: 9 });
});

test('a run that the last stop cut off has been one', async () => {
  const runs = [
    run('a', 'interrupted', 9),
    run('a', 'interrupted', 8),
    run('b', 'done', 9),
    run('b', 'interrupted', 8),
    run('c', 'interrupted', 9, 'by the owner'),
    run('d', 'interrupted', 3),
    run('e', 'interrupted', 6), // by hand, while the time at 7 was missed
  ];
  await using home = await markersOf({ markers: { 'w a': 5, 'w b': 5, 'w c': 5, 'w d': 5, 'w e': { held: 7 } } }, runs);
  const fired = [9, 5, 5, 5].map((at) => ({ fired: at }));
  expect(home.marks('a', 'b', 'c', 'd', 'e')).toEqual([...fired, { fired: 6, held: 7 }]);
});

test.for(['{"markers":{"w a"', '', '[]'])('without a readable file (%s) every Issue has its newest run', async (content) => {
  await using home = await markersOf(content, [run('a', 'done', 9), run('a', 'done', 8), run('b', 'failed', 7)]);
  expect(home.marks('a', 'b')).toEqual([{ fired: 9 }, { fired: 7 }]);
  expect((await readdir(home.path('state'))).toSorted()).toEqual(['markers.json', expect.stringMatching(/^markers\.json\.unreadable-/)]);
  expect(home.taken()).toMatchObject([{ level: 'warn', msg: 'schedule_marker.read_failed' }]);
});

test('a first start has no markers and says nothing; a failed write is told', async () => {
  await using home = await markersOf(undefined, [run('a', 'done', 9)]);
  expect([home.marks('a'), home.taken()]).toEqual([[{}], []]);
  const blocked = await ScheduleMarkerStore.load({ path: home.path('markers.json'), runs: [], log: recordedLogger().logger });
  await blocked.set('w', 'a', 5);
  const { logger, taken } = recordedLogger();
  const lost = await ScheduleMarkerStore.load({ path: home.path('markers.json/x.json'), runs: [], log: logger });
  await lost.set('w', 'a', 5);
  expect(lost.marks('w', 'a')).toEqual({ fired: 5 });
  expect(taken().at(-1)).toMatchObject({ level: 'warn', msg: 'schedule_marker.flush_failed' });
});
