export const dayMs = 86_400_000;

export const isoDay = (ms: number): string => new Date(ms).toISOString().slice(0, 10);

/** The day that lies this many calendar months back. */
export function monthsAgo(months: number, now: number): string {
  const date = new Date(now);
  date.setUTCMonth(date.getUTCMonth() - months);
  return isoDay(date.getTime());
}

/** Sorts dates that are written from the year on, whatever language the machine speaks. */
export const textOrder = (a: string, b: string): number => (a < b ? -1 : Number(a > b));
