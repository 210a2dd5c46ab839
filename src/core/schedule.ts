// When scheduled work is due. Nothing here keeps state or throws: a schedule that cannot be read has no next run.
import { parseDuration } from '@corvask/base/duration.ts';
import { ifPossible } from '@corvask/base/error-code.ts';
import { forgetOldest } from '@corvask/base/forget-oldest.ts';
import { Cron } from 'croner';
import * as z from 'zod';

/** The machine's own time zone, whichever that is at the time. */
export const LOCAL_SCHEDULE_TIMEZONE = 'local';

/** Zones that were found valid before: asking the platform takes as long as reading the schedule's whole file. */
const validZones = new Set([LOCAL_SCHEDULE_TIMEZONE]);

/** Whether a schedule may name this time zone: "local", or one that the platform knows. */
export function isValidScheduleTimezone(zone: string): boolean {
  if (validZones.has(zone)) return true;
  try {
    Intl.DateTimeFormat('en-US', { timeZone: zone });
    validZones.add(zone);
    return true;
  } catch {
    return false;
  }
}

/**
 * An owner who travels takes his schedules along, but Node keeps the time zone of its start until it is told that one has changed.
 * Takes 40 microseconds. A zone that the environment names for this process stays.
 */
export function refreshLocalTimezone(): void {
  localZone = undefined;
  if (process.env['TZ'] !== undefined) return;
  process.env['TZ'] = 'UTC';
  delete process.env['TZ'];
}

/** The platform's answer for that value of TZ: asking takes longer than finding the next run. */
let localZone: { variable: string | undefined; name: string } | undefined;

/** The time zone to reckon in; "UTC" when the machine reports none that the platform knows. */
export function resolveScheduleTimezone(zone?: string): string {
  if (zone !== undefined && zone !== LOCAL_SCHEDULE_TIMEZONE) return zone;
  const variable = process.env['TZ'];
  if (localZone === undefined || localZone.variable !== variable) {
    const local: string | undefined = new Intl.DateTimeFormat('en-US').resolvedOptions().timeZone; // undefined for an unknown TZ
    localZone = { variable, name: local && isValidScheduleTimezone(local) ? local : 'UTC' };
  }
  return localZone.name;
}

const text = z.string().min(1);

export const issueWhenSchema = z.discriminatedUnion('kind', [
  /** Once, at an ISO-8601 date or date-time; without an offset it is local. */
  z.object({ kind: z.literal('at'), at: text }),
  /** Again and again after a duration such as "4h" or "2h15m". */
  z.object({ kind: z.literal('every'), every: text }),
  /** At the times of a five-field cron expression. */
  z.object({
    kind: z.literal('cron'),
    cron: text,
    timezone: z.string().refine(isValidScheduleTimezone, 'timezone must be `local` or a valid IANA timezone').optional(),
    /** Whether a run that failed to start is tried again (by default), or waits for the next calendar time. */
    catchUp: z.boolean().optional(),
  }),
]);
export type IssueWhen = z.infer<typeof issueWhenSchema>;

export const scheduleCatchesUp = (when: IssueWhen): boolean => when.kind !== 'cron' || when.catchUp !== false;

/** The last moment that a date can have. */
const LAST_MOMENT = 8.64e15;

/** The next run after a moment, both in epoch milliseconds; null when there is none. */
export function computeNextRun(when: IssueWhen, base: number): number | null {
  if (when.kind === 'cron') return nextCronFire(when.cron, base, when.timezone);
  if (when.kind === 'every') {
    const next = base + (parseDuration(when.every) ?? Infinity);
    return next <= LAST_MOMENT ? next : null;
  }
  const at = parseInstant(when.at);
  return at !== null && at > base ? at : null;
}

const MAX_NEXT_RUNS = 10_000;
/** By expression and time zone, the run last found: it is the next one for every moment since the one that it was sought from. */
const nextRuns = new Map<string, { from: number; next: number }>();

export function nextCronFire(expression: string, base: number, timezone?: string): number | null {
  if (timezone !== undefined && !isValidScheduleTimezone(timezone)) return null;
  const zone = resolveScheduleTimezone(timezone);
  const key = `${zone} ${expression}`;
  const before = nextRuns.get(key);
  if (before !== undefined && before.from <= base && base < before.next) return before.next;
  const next = findCronFire(expression, base, zone);
  if (next !== null) nextRuns.set(key, { from: base, next });
  forgetOldest(nextRuns, MAX_NEXT_RUNS);
  return next;
}

const findCronFire = (expression: string, base: number, timezone: string): number | null =>
  ifPossible(() => parseCron(expression, timezone).nextRun(new Date(base)))?.getTime() ?? null;

function parseCron(expression: string, timezone: string): Cron {
  const fields = expression.trim().split(/\s+/);
  if (fields.length !== 5) throw new Error('A cron expression has five fields');
  return new Cron(fields.join(' '), {
    mode: '5-part',
    sloppyRanges: true, // "5/15"
    fixedTimeRule: 'no-wildcard', // a time that daylight saving skips or repeats comes once
    timezone,
  });
}

/** Whether the next run after a moment comes within three hours. Such work may leave out a time, and no purchase comes so often. */
export const isFrequent = (when: IssueWhen, time: number): boolean => (computeNextRun(when, time) ?? Infinity) - time < 3 * 3_600_000;

/** The moment that the schedule names for a run that begins at `startsAt`. What runs every so often has one only if it was due before, at `dueAt`. */
export function namedTime(when: IssueWhen, startsAt: number, dueAt?: number): number | undefined {
  if (when.kind === 'every') {
    const period = parseDuration(when.every);
    // The first run is due since the beginning of time.
    return period && dueAt && dueAt > period ? dueAt + Math.floor((startsAt - dueAt) / period) * period : undefined;
  }
  if (when.kind === 'at') return parseInstant(when.at) ?? undefined;
  const timezone = resolveScheduleTimezone(when.timezone);
  return ifPossible(() => parseCron(when.cron, timezone).previousRuns(1, new Date(startsAt + 1)))?.[0]?.getTime();
}

const instant = /^(\d{4})-(\d\d)-(\d\d)(?:[T ](\d\d):(\d\d)(?::(\d\d)(?:\.(\d+))?)?(?:(Z)|([+-])(\d\d):?(\d\d)?)?)?$/i;

const isLocalInstant = (value: string): boolean => {
  const parts = instant.exec(value.trim());
  return parts !== null && parts[8] === undefined && parts[9] === undefined;
};

/** `Date.parse` would find a date in nearly any text: "tomorrow 9" is one in 2001, and 30 February one in March. */
function parseInstant(value: string): number | null {
  const parts = instant.exec(value.trim());
  if (parts === null) return null;
  const number = (group: number) => Number(parts[group] ?? 0);
  const [year, month, day, hour, minute, second] = [1, 2, 3, 4, 5, 6].map(number) as [number, number, number, number, number, number];
  const fraction = Math.trunc(Number(`0.${parts[7] ?? 0}`) * 1000);
  const utc = new Date(Date.UTC(year, month - 1, day, hour, minute, second, fraction));
  const inCalendar = utc.getUTCFullYear() === year && utc.getUTCMonth() === month - 1 && utc.getUTCDate() === day;
  if (!inCalendar || hour > 23 || minute > 59 || second > 59 || number(10) > 23 || number(11) > 59) return null;
  if (isLocalInstant(value)) {
    return new Date(year, month - 1, day, hour, minute, second, fraction).getTime();
  }
  const offset = (number(10) * 60 + number(11)) * 60_000;
  return utc.getTime() - (parts[9] === '-' ? -offset : offset);
}

/** What is known of the runs of one schedule, in epoch milliseconds. */
export interface ScheduleMarks {
  /** The scan that last started a run. */
  fired?: number | null | undefined;
  /** The machine's time zone then. */
  zone?: string | undefined;
  /** No time up to this one counts: the schedule was made, changed or switched on then, or has given up a run that failed to start. */
  held?: number | null | undefined;
  /** Instead of both, while they lie in the future because the machine's clock was wrong then, or is now. */
  since?: number | undefined;
}

/** A single moment counts for so long, whatever kept it from being seen: what was to be bought then may be wrong for long after that. */
const MAX_LATE_MS = 86_400_000;

/**
 * The moment after which the next run is sought. What runs every so often begins at once, and then keeps its rhythm over the times that
 * don't count; a cron schedule of which nothing is known waits for its next time.
 */
export function fireBase(when: IssueWhen, marks: ScheduleMarks, now: number): number {
  const { fired, held, since } = marks;
  if (when.kind !== 'every') {
    const last = since ?? Math.max(lastTimeHad(when, marks), held ?? 0);
    return when.kind === 'at' ? Math.max(last, now - MAX_LATE_MS) : last || now;
  }
  if (since !== undefined) return since;
  const period = parseDuration(when.every);
  if (typeof fired !== 'number' || period === null) return fired ?? 0;
  return fired + Math.floor(Math.max(0, (held ?? fired) - fired) / period) * period;
}

/** Whether a schedule for a single moment has run, or counts as run. */
export const hasRunOnce = (when: IssueWhen, marks: ScheduleMarks): boolean =>
  when.kind === 'at' && (parseInstant(when.at) ?? Infinity) <= lastTimeHad(when, marks);

/**
 * On a journey to the west, the clock shows again what it has shown on that day: what buys at nine and at three has done so by then. What runs
 * every so many hours goes on.
 */
function lastTimeHad(when: IssueWhen, { fired, zone }: ScheduleMarks): number {
  const here = resolveScheduleTimezone();
  if (!fired || zone === undefined || zone === here || !isByLocalClock(when)) return fired ?? 0;
  return fired + Math.max(0, clockTime(fired, zone) - clockTime(fired, here));
}

function isByLocalClock(when: IssueWhen): boolean {
  if (when.kind !== 'cron') return when.kind === 'at' && isLocalInstant(when.at);
  const { cron, timezone = LOCAL_SCHEDULE_TIMEZONE } = when;
  const hours = cron.trim().split(/\s+/)[1] ?? '';
  return timezone === LOCAL_SCHEDULE_TIMEZONE && !/[*/]/.test(hours);
}

/** What calendar and clock show there, as the moment at which they show it in UTC. */
const clockTime = (time: number, timeZone: string): number => Date.parse(`${new Date(time).toLocaleString('sv-SE', { timeZone })}Z`);
