/*
 * Pins down how schedules turn into moments: the next run, the time a run was meant for, and the
 * base from which the next one is counted. Nearly all cases turn on `nine`, 09:00 UTC on Tuesday,
 * 1 January 2030, passed in as a number, so the real clock plays no part. Expectations built with
 * `new Date(2030, …)` follow the machine's own zone, so they hold wherever the tests run.
 */
import { expect, test } from 'vitest';
import {
  computeNextRun,
  fireBase,
  isValidScheduleTimezone,
  namedTime,
  nextCronFire,
  resolveScheduleTimezone,
  type IssueWhen,
} from './schedule.ts';

/**
 * Without the Z, `Date.parse` would read a date with a time as local time.
 */
const utc = (text: string) => Date.parse(`${text}Z`);
const nine = utc('2030-01-01T09:00');
const cron = (expression: string, timezone = 'UTC'): IssueWhen => ({ kind: 'cron', cron: expression, timezone });

// A text without an offset means local time, even a bare date, which `Date.parse` alone would take
// as UTC. With one, the offset is subtracted: 10:30:00.5 at +01:30 is 09:00:00.5 UTC, hence `nine
// + 500`. Days and hours that do not exist give null instead of rolling over.
test.for([
  ['2030-01-01T09:00:00Z', nine],
  ['2030-01-01T10:30:00.5+01:30', nine + 500],
  ['2030-01-01 04:00-0500', nine],
  ['2030-01-01T09:00', new Date(2030, 0, 1, 9).getTime()],
  ['2030-01-02', new Date(2030, 0, 2).getTime()],
  ['2030-02-30', null],
  ['2030-01-01T24:30Z', null],
  ['tomorrow 9', null],
  ['after run 5', null],
  ['2030', null],
] as const)('at "%s" is %s', ([at, expected]) => {
  expect(computeNextRun({ kind: 'at', at }, 0)).toBe(expected);
});

// A base equal to the moment already gives null, so the next run is strictly later. 2h15m is 8,100
// seconds; a zero, unknown, empty or far too long period gives null.
test('one moment runs once, a period again and again, and neither without a sense', () => {
  const at: IssueWhen = { kind: 'at', at: '2030-01-01T09:00Z' };
  expect([nine - 1, nine].map((base) => computeNextRun(at, base))).toEqual([nine, null]);
  expect(['2h15m', '0h0m', '4d', '', '9999999999h'].map((every) => computeNextRun({ kind: 'every', every }, nine))).toEqual([
    nine + 8_100_000,
    ...Array.from({ length: 4 }, () => null),
  ]);
});

test.for([
  ['0 9 * * *', nine - 500, nine],
  ['0 9 * * *', nine, nine + 86_400_000],
  [' 5/15  9 * *\tTUE ', nine, nine + 300_000],
  ['0 9 1 * MON', nine, utc('2030-01-07T09:00')], // the day of the month or the weekday
  ['0 0 9 * * *', nine, null],
  ['@daily', nine, null],
  ['61 9 * * *', nine, null],
  ['0 0 30 2 *', nine, null],
] as const)('cron "%s" after %s', ([expression, base, next]) => {
  expect(nextCronFire(expression, base, 'UTC')).toBe(next);
});

// Here the base counts, unlike in `nextCronFire`: the hourly schedule yields `nine` itself. 15:55
// on Friday in New York is 20:55 UTC, found four days back.
test.for<[IssueWhen, number | undefined]>([
  [{ kind: 'at', at: '2029-12-28T20:55Z' }, utc('2029-12-28T20:55')],
  [cron('55 15 * * FRI', 'America/New_York'), utc('2029-12-28T20:55')],
  [cron('0 * * * *'), nine],
  [cron('0 0 30 2 *'), undefined],
  [cron('@daily'), undefined],
  [{ kind: 'every', every: '4h' }, undefined],
])('a run at nine on a Tuesday by %o is meant for %s', ([when, expected]) => {
  expect(namedTime(when, nine)).toBe(expected);
});

// In March 02:30 is missing in Berlin, so that run comes at 03:00 summer time, 01:00 UTC. In
// October 02:30 occurs at 00:30 and 01:30 UTC, and only the first counts.
test.for([
  ['2030-03-31', 'the hour that is left out', '2030-03-30T14:00', ['2030-03-31T01:00', '2030-03-31T12:30', '2030-04-01T00:30']],
  ['2030-10-27', 'the hour that comes twice', '2030-10-26T13:00', ['2030-10-27T00:30', '2030-10-27T13:30', '2030-10-28T01:30']],
] as const)('on %s, with %s, each time of the day comes once', ([, , from, expected]) => {
  const times: string[] = [];
  for (let at = utc(from); times.length < 3;) {
    // Each result is the next base. A null becomes NaN, on which `toISOString` throws, so the loop
    // cannot run on.
    at = nextCronFire('30 2,14 * * *', at, 'Europe/Berlin') ?? Number.NaN;
    times.push(new Date(at).toISOString().slice(0, 16));
  }
  expect(times).toEqual(expected);
});

test('time zones are those of the platform, and there always is a local one', () => {
  expect(['local', 'UTC', 'Asia/Tokyo', 'Mars/Base', '', 'Etc/Unknown'].map(isValidScheduleTimezone)).toEqual([
    true,
    true,
    true,
    false,
    false,
    false,
  ]);
  expect(nextCronFire('0 9 * * *', nine, 'Mars/Base')).toBeNull();
  expect(resolveScheduleTimezone('Asia/Tokyo')).toBe('Asia/Tokyo');
  expect(isValidScheduleTimezone(resolveScheduleTimezone())).toBe(true);
});

const [east, nineHere] = ['Pacific/Kiritimati', new Date(2030, 0, 1, 9).getTime()];
/** Nine o'clock on 1 January, first and last on Earth. */
const [farEast, farWest] = [utc('2029-12-31T19:00'), utc('2030-01-01T20:00')];

// `fired` and `held` are marks of earlier moments, `zone` the one `fired` belongs to. With a
// period of 2 s, fired at 5 and held at 5004, the base is 4005, the last beat not after the hold.
test.for([
  ['a period that never ran is due at once', { kind: 'every', every: '4h' }, {}, 0],
  ['it keeps its rhythm over times that do not count', { kind: 'every', every: '2s' }, { fired: 5, held: 5004 }, 4005],
  ['and has none to leave out before its next one', { kind: 'every', every: '2s' }, { fired: 5, held: 1999 }, 5],
  ['a single moment counts for a day', { kind: 'at', at: '2030-01-01' }, { fired: 7 }, nine - 86_400_000],
  ['unless its Issue has run since, or was closed', { kind: 'at', at: '2030-01-01' }, { fired: 7, held: nine - 5 }, nine - 5],
  ['and once, though the clock shows it again', { kind: 'at', at: '2030-01-01T09:00' }, { fired: farEast, zone: east }, nineHere],
  ['but not where it names its zone', { kind: 'at', at: '2030-01-01T09:00Z' }, { fired: farEast, zone: east }, farEast],
  ['a cron schedule of which nothing is known waits', cron('0 9 * * *'), {}, nine],
  ['it goes on from its last run', cron('0 9 * * *'), { fired: 5 }, 5],
  ['or from where a failed start left it', cron('0 9 * * *'), { fired: 5, held: 5 }, 5],
  ['unless it ran since', cron('0 9 * * *'), { fired: 9, held: 5 }, 9],
  ['a held moment stands alone too', cron('0 9 * * *'), { held: 7 }, 7],
  ['nine o’clock comes once on a day that is longer by a journey', cron('0 9 * * *', 'local'), { fired: farEast, zone: east }, nineHere],
  ['and so does each of several times', cron('0 9,15 * * *', 'local'), { fired: farEast + 21_600_000, zone: east }, nineHere + 21_600_000],
  ['but not where the schedule names its zone', cron('0 9 * * *'), { fired: farEast, zone: east }, farEast],
  ['what runs each hour goes on', cron('0 * * * *', 'local'), { fired: farEast, zone: east }, farEast],
  ['a shorter day leaves out none', cron('0 9 * * *', 'local'), { fired: farWest, zone: 'Pacific/Pago_Pago' }, farWest],
] as const)('%s', ([, when, marks, base]) => {
  expect(fireBase(when, marks, nine)).toBe(base);
});
