// Calendar days in UTC, written YYYY-MM-DD.
export const dayMs = 86_400_000;

/** The day of a moment, or of a text that begins with one. */
export const dayOf = (date: string | number): string => (typeof date === 'string' ? date : new Date(date).toISOString()).slice(0, 10);

/** Whether the text is exactly a day of the calendar; a 30 February is none. */
export function isDay(text: string): boolean {
  const time = /^\d{4}-\d\d-\d\d$/.test(text) ? Date.parse(text) : NaN;
  return !Number.isNaN(time) && dayOf(time) === text;
}

/** Days since 1970; NaN for what is no day. */
export const dayNumber = (day: string): number => (isDay(day) ? Date.parse(day) / dayMs : NaN);

export const addDays = (day: string, days: number): string => dayOf((dayNumber(day) + days) * dayMs);

/** The day that lies this many calendar months back. */
export function monthsAgo(months: number, now: number): string {
  const date = new Date(now);
  date.setUTCMonth(date.getUTCMonth() - months);
  return dayOf(date.getTime());
}

/** Sorts dates that are written from the year on, whatever language the machine speaks. */
export const dateOrder = (a: string, b: string): number => (a < b ? -1 : Number(a > b));

/** How many days from Monday to Friday lie after `from`, up to and with `to`. Holidays count. */
export function tradingDaysBetween(from: string, to: string): number {
  const [first, last] = [weekdaysUpTo(dayNumber(from)), weekdaysUpTo(dayNumber(to))];
  return last > first ? last - first : 0;
}

/** The 1 January 1970 was a Thursday. */
const daysSinceMonday = (day: number): number => (((day + 3) % 7) + 7) % 7;
const weekdaysUpTo = (day: number): number => Math.floor((day + 3) / 7) * 5 + Math.min(daysSinceMonday(day) + 1, 5);

export const fridayFrom = (day: string): string => addDays(day, (11 - daysSinceMonday(dayNumber(day))) % 7);
