// The ways in which providers write days, months and quarters.

const twoDigits = (number: number | string): string => String(number).padStart(2, '0');
const months = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'];
const monthsIn = new Map([
  ['', 1],
  ['M', 1],
  ['Q', 3],
  ['S', 6],
  ['A', 12],
]);

/** The first day of "2025", "2025-10", "2025-M10", "2025-Q3" or "2025-S2"; undefined for anything else, such as a thirteenth month. */
export function firstDayOf(period: string): string | undefined {
  const [, year, kind = '', number = '1', day = '01'] = /^(\d{4})(?:-([MQSA]?)(\d\d?))?(?:-(\d\d))?$/.exec(period) ?? [];
  const month = (Number(number) - 1) * (monthsIn.get(kind) ?? 0) + 1;
  return year === undefined || month < 1 || month > 12 ? undefined : `${year}-${twoDigits(month)}-${day}`;
}

export const quarterOf = (day: string): string => `${day.slice(0, 4)}-Q${Math.ceil(Number(day.slice(5, 7)) / 3)}`;

/** A day whose month is given by its English name, or by the beginning of it. */
export function dayWithMonthName(year: string, month: string, day: string): string | undefined {
  const number = months.indexOf(month.slice(0, 3).toLowerCase()) + 1;
  return number === 0 ? undefined : `${year}-${twoDigits(number)}-${twoDigits(day)}`;
}

export const dayMs = 86_400_000;

/** The day of a moment in UTC. */
export const dayOf = (ms: number): string => new Date(ms).toISOString().slice(0, 10);
export const daysBefore = (now: number, days: number): string => dayOf(now - days * dayMs);
/** The begin of the Monday before a moment. */
export const mondayOf = (ms: number): number => ms - ((new Date(ms).getUTCDay() + 6) % 7) * dayMs;

/** How long the bars last that are shorter than a day. */
export const intervalMs: Readonly<Partial<Record<string, number>>> = {
  '1m': 60_000,
  '5m': 300_000,
  '15m': 900_000,
  '30m': 1_800_000,
  '1h': 3_600_000,
};
