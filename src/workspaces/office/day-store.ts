import { join } from 'node:path';
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { jsonText } from '@corvask/base/json-file.ts';
import { OwnFile } from '@corvask/base/own-file.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import { foreignChangeListener, readStored } from '#src/core/stored-file.ts';
import { nextCronFire, resolveScheduleTimezone } from '#src/core/schedule.ts';
import { changeOfficeDay, newOfficeDay, type OfficeDayRefusal } from './day-changes.ts';
import { officeDayCommandSchema, officeDayFileSchema, openOfficeDayCommandSchema, type OfficeDay } from './day-record.ts';

export interface OfficeDayStoreOptions {
  home: string;
  log: Pick<StructuredLogger, 'tellOwner'>;
  clock?: Pick<Clock, 'now'>;
  timeZone?: string;
}

export type OfficeDayStore = Awaited<ReturnType<typeof openOfficeDayStore>>;

const dayPath = (home: string): string => join(home, 'data', 'office', 'day.json');

/**
 * The owner's working day; a new one takes the place of the last. Every answer tells the server's time and the state, so that a
 * page that is behind sees it.
 */
export async function openOfficeDayStore({ home, log, clock = systemClock, timeZone }: OfficeDayStoreOptions) {
  const path = dayPath(home);
  const writes = new WriteQueue();
  let file = await readStored(path, (content) => officeDayFileSchema.parse(content), log);
  const storedFile = new OwnFile(path, foreignChangeListener(log));

  const today = (): Calendar => calendarOf(clock.now(), timeZone ?? resolveScheduleTimezone());
  const viewOf = (calendar: Calendar) => ({
    ...calendar,
    revision: file?.revision ?? 0,
    day: file !== undefined && isSameDay(file.day, calendar) ? file.day : null,
  });

  /** Changes today's record, and no other day's. `change` gives the new one, or why there is none. */
  const applyChange = (
    dayKey: string,
    change: (day: OfficeDay | null, calendar: Calendar, revision: number) => OfficeDay | OfficeDayRefusal,
  ) =>
    writes.run(async () => {
      const calendar = today();
      const { revision, day } = viewOf(calendar);
      const next = dayKey === calendar.dayKey ? change(day, calendar, revision + 1) : 'stale-day';
      if (typeof next === 'string') return { ...viewOf(calendar), applied: false as const, reason: next };
      const written = officeDayFileSchema.parse({ version: 1, revision: revision + 1, day: next });
      await storedFile.replace(jsonText(written), { mode: 0o600 });
      file = written;
      return { ...viewOf(calendar), applied: true as const };
    });

  return {
    observe: () => viewOf(today()),

    /** Begins today's day with its first shift. A malformed request, and a day that is full, throw a `ZodError`, here and below. */
    async open(request: unknown) {
      const { dayKey, slots } = openOfficeDayCommandSchema.parse(request);
      return applyChange(dayKey, (day, calendar, revision) =>
        day === null ? newOfficeDay(calendar, slots, { revision, at: calendar.serverNow }) : 'no-change',
      );
    },

    async execute(request: unknown) {
      const command = officeDayCommandSchema.parse(request);
      return applyChange(command.dayKey, (day, { serverNow }, revision) => {
        if (day === null) return 'stale-day';
        // The clock may have been set back meanwhile.
        return changeOfficeDay(day, command, { revision, at: Math.max(serverNow, day.openedAt) });
      });
    },
  };
}

const isSameDay = (day: OfficeDay, { dayKey, timeZone }: Calendar): boolean => day.dayKey === dayKey && day.timeZone === timeZone;

type Calendar = ReturnType<typeof calendarOf>;

function calendarOf(serverNow: number, timeZone: string) {
  const parts = new Intl.DateTimeFormat('en-u-ca-gregory-nu-latn', { timeZone, year: 'numeric', month: '2-digit', day: '2-digit' })
    .formatToParts(serverNow)
    .map(({ type, value }) => [type, value]);
  const { year, month, day } = Object.fromEntries(parts) as Record<'year' | 'month' | 'day', string>;
  const nextRolloverAt = nextCronFire('0 0 * * *', serverNow, timeZone);
  if (nextRolloverAt === null) throw new Error('Office Day could not resolve its next local midnight.');
  return { serverNow, dayKey: `${year}-${month}-${day}`, timeZone, nextRolloverAt };
}
