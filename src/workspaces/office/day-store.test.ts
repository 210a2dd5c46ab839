/*
 * Runs the day store against a temporary home, from opening a day through its commands to the next
 * day. A shared helper opens the day at revision 1 and sends commands as a page would, so the
 * tests can count revisions from there: an applied command adds one, a refused one adds none. The
 * remaining tests cover refusals, malformed review commands, which reject instead of giving a
 * reason, and stored files that break the schema.
 */
import { readFile } from 'node:fs/promises';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { openOfficeDayStore } from './day-store.ts';

const HOUR = 3_600_000;
const timeZone = 'Europe/Berlin';
/**
 * The quotes in the subject have to be escaped inside the duty id, so the comparison with its
 * compact JSON text is tested with escapes too.
 */
const [subjectKey, fingerprint] = ['gold "spot"', 'v1'];
const review = JSON.stringify(['office-duty-v1', 'cadence', 'daily', subjectKey, fingerprint]);

/** A day with the duties "a", "b" and a review, at ten in the morning. */
async function openedDay(slots = ['a', 'b', review]) {
  const home = await tempHome();
  // Months count from zero, so 5 is June. Berlin is then two hours ahead of UTC: 8:00 UTC is ten
  // o'clock there, and the day rolls over at 22:00 UTC.
  const clock = manualClock(Date.UTC(2030, 5, 1, 8));
  const open = () => openOfficeDayStore({ home: home.root, log: recordedLogger().logger, clock, timeZone });
  const day = await open();
  expect(day.observe()).toMatchObject({ dayKey: '2030-06-01', nextRolloverAt: Date.UTC(2030, 5, 1, 22), revision: 0, day: null });
  expect(await day.open({ dayKey: '2030-06-01', slots })).toMatchObject({ applied: true, revision: 1, day: { shift: { id: 1 } } });
  /** As it comes from a page: what is undefined is not there. */
  const execute = (command: object) => day.execute(JSON.parse(JSON.stringify({ dayKey: '2030-06-01', shiftId: 1, ...command })));
  const evidence = { type: 'review-evidence', dutyId: review, subjectKey, fingerprint };
  const reconcile = (presentSlotIds: string[], proposedSlots: string[] = [], unresolvedCount = 0) =>
    execute({ type: 'reconcile-shift', presentSlotIds, proposedSlots, unresolvedCount });
  return { home, clock, open, day, execute, evidence, reconcile, [Symbol.asyncDispose]: () => home[Symbol.asyncDispose]() };
}

test('the owner works through his day, and the next one begins anew', async () => {
  await using at = await openedDay();
  expect(await at.execute({ type: 'defer-duty', dutyId: 'a' })).toMatchObject({
    revision: 2,
    day: { shift: { order: ['b', review, 'a'] } },
  });
  expect(await at.execute(at.evidence)).toMatchObject({
    revision: 3,
    day: { shift: { order: ['b', 'a'] }, evidenceReceipts: [{ subjectKey, fingerprint }] },
  });
  expect(await at.execute(at.evidence)).toMatchObject({ applied: false, reason: 'no-change' });
  // No duty is pending any more, but one unresolved item keeps the shift from being cleared. The
  // same call with a count of zero clears it at revision 5.
  expect(await at.reconcile([], [], 1)).toMatchObject({ day: { shift: { order: [], cleared: false } } });
  expect(await at.reconcile([])).toMatchObject({ revision: 5, day: { shift: { id: 1, cleared: true } } });
  expect(await at.reconcile([], ['a'])).toMatchObject({ applied: false, reason: 'no-change' });
  // Also with the clock set back.
  at.clock.set(-HOUR);
  // The day has already seen "a", so only "c" is admitted, and the shift takes revision 6 as its
  // id. The schema refuses an `updatedAt` before `openedAt`, so the earlier clock must not end up
  // in the record as it is.
  const next = await at.reconcile([], ['a', 'c']);
  expect(next).toMatchObject({ applied: true, revision: 6, day: { shift: { id: 6, slots: ['c'], order: ['c'], cleared: false } } });
  // A second store on the same home has only the file to go by, so this shows that the change was
  // written.
  expect((await at.open()).observe()).toMatchObject({ revision: 6, day: next.day });
  // The helper still sends shift 1, while shift 6 is the current one.
  expect(await at.execute({ type: 'defer-duty', dutyId: 'c' })).toMatchObject({ applied: false, reason: 'stale-shift' });
  // The schema of this command is strict and has no shift id, so the helper's default has to be
  // dropped.
  expect(await at.execute({ type: 'forget-evidence', shiftId: undefined, subjectKey })).toMatchObject({ day: { evidenceReceipts: [] } });

  at.clock.set(15 * HOUR);
  expect(at.day.observe()).toMatchObject({ dayKey: '2030-06-02', day: null });
  // The shift id is outdated as well, but the day is judged first. Revision 7 comes from the
  // forgotten evidence.
  expect(await at.execute({ type: 'defer-duty', dutyId: 'c' })).toMatchObject({ reason: 'stale-day', revision: 7 });
  // Two pages open the new day at once: the first wins, and the second is refused without
  // replacing its duties. The revision goes on from 7 instead of starting again with the day.
  const both = await Promise.all([['a'], ['b']].map((slots) => at.day.open({ dayKey: '2030-06-02', slots })));
  expect(both).toMatchObject([
    { applied: true, revision: 8, day: { seenDutyIds: ['a'] } },
    { applied: false, reason: 'no-change' },
  ]);
});

// Each row starts from a fresh day and may override the helper's day key and shift id. The
// reconcile row lists the duties in another order and proposes "c": the stored order stands, and a
// shift with pending duties takes in no new ones.
test.for<[reason: string, command: object]>([
  ['stale-day', { type: 'defer-duty', dayKey: '2030-05-31', dutyId: 'a' }],
  ['stale-shift', { type: 'defer-duty', shiftId: 2, dutyId: 'a' }],
  ['duty-not-pending', { type: 'defer-duty', dutyId: 'c' }],
  ['no-change', { type: 'defer-duty', dutyId: 'b' }],
  ['shift-not-complete', { type: 'start-next-shift', slots: ['c'] }],
  ['duty-not-pending', { type: 'review-evidence', dutyId: review, subjectKey, fingerprint }],
  ['no-change', { type: 'reconcile-shift', presentSlotIds: ['b', 'a'], proposedSlots: ['c'], unresolvedCount: 0 }],
  ['no-change', { type: 'forget-evidence', shiftId: undefined, subjectKey }],
])('"%s" leaves the day as it is: %j', async ([reason, command]) => {
  await using at = await openedDay(['a', 'b']);
  expect(await at.execute(command)).toMatchObject({ applied: false, reason, revision: 1, day: { shift: { order: ['a', 'b'] } } });
});

test('only the exact duty of a piece of evidence is done with its review', async () => {
  await using at = await openedDay();
  const parts = ['office-duty-v1', 'cadence', 'daily', subjectKey, fingerprint];
  // The first id parses to the right parts but has a blank after a comma, so it isn't the compact
  // text. The brackets stay below the length limit of 65,536, so it is the key check that has to
  // turn them down.
  for (const dutyId of [
    review.replace(',', ', '),
    JSON.stringify([...parts, 'x']),
    JSON.stringify(parts.toReversed()),
    'a',
    '['.repeat(60_000),
  ]) {
    await expect(at.execute({ ...at.evidence, dutyId })).rejects.toThrow('exact cadence duty key');
  }
  await expect(at.execute({ ...at.evidence, fingerprint: 'v2' })).rejects.toThrow('exact cadence duty key');
});

/**
 * Valid together with `storedDay` at revision 1, so each row below that builds on them breaks a
 * single rule.
 */
const shift = { id: 1, openedAt: 1, slots: ['a'], order: ['a'], cleared: false };
const storedDay = { dayKey: '2030-06-01', timeZone, openedAt: 1, updatedAt: 1, shift, seenDutyIds: ['a'], evidenceReceipts: [] };

test.for<[what: string, content: unknown]>([
  ['no JSON', '{'],
  ['a revision before its shift', { version: 1, revision: 0, day: storedDay }],
  ['a cleared shift with pending duties', { version: 1, revision: 1, day: { ...storedDay, shift: { ...shift, cleared: true } } }],
  ['a duty that was never admitted', { version: 1, revision: 1, day: { ...storedDay, seenDutyIds: [] } }],
  ['an unknown time zone', { version: 1, revision: 1, day: { ...storedDay, timeZone: 'Mars/Olympus' } }],
])('a file with %s is kept aside, and a new day can begin', async ([, content]) => {
  await using home = await tempHome({ 'data/office/day.json': content });
  const before = await readFile(home.path('data/office/day.json'), 'utf8');
  const { logger, taken } = recordedLogger();
  const day = await openOfficeDayStore({ home: home.root, log: logger, timeZone });
  // No clock was passed in, so the day key is asked of the store instead of being fixed.
  expect(await day.open({ dayKey: day.observe().dayKey, slots: ['a'] })).toMatchObject({ applied: true });
  // The path of the kept file is known only from the first logged message. Without a match it is
  // empty, and the read below fails the test.
  const kept = /kept as (.*)\.\n/.exec(String(taken()[0]?.['message']))?.[1] ?? '';
  expect(await readFile(kept, 'utf8')).toBe(before);
});
