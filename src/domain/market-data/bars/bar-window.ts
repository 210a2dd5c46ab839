import { barAssetClasses, BAR_INTERVALS, maxBars, type BarAssetClass, type BarInterval, type BarWindow } from './bar.ts';
import { addDays, isDay } from './day.ts';

/** A request that has been checked; `asOf` has become its end. */
export interface CheckedWindow {
  interval: BarInterval;
  count?: number | undefined;
  start?: string | undefined;
  end?: string | undefined;
}

export function toBarInterval(text: string): BarInterval {
  const interval = BAR_INTERVALS.find((known) => known === text);
  if (interval === undefined) throw new Error(`Unsupported bar interval: ${text}`);
  return interval;
}

export function toAssetClass(text: string): BarAssetClass {
  const assetClass = barAssetClasses.find((known) => known === text);
  if (assetClass === undefined) throw new Error(`Unsupported asset class: ${text}`);
  return assetClass;
}

export function checkWindow({ count, start, end, asOf }: BarWindow, interval: BarInterval): CheckedWindow {
  if (count !== undefined && !(Number.isInteger(count) && count >= 1 && count <= maxBars)) {
    throw new Error(`count must be an integer between 1 and ${maxBars}`);
  }
  for (const [key, day] of Object.entries({ start, end, asOf })) {
    if (day !== undefined && !isDay(day)) throw new Error(`${key} must be a valid YYYY-MM-DD date`);
  }
  if (end !== undefined && asOf !== undefined && end !== asOf) throw new Error('end and asOf must agree');
  const last = end ?? asOf;
  if (start !== undefined && last !== undefined && start > last) throw new Error('start must not follow end');
  return { interval, count, start, end: last };
}

/** Calendar days that a bar takes on average, nights and weekends included, and how far back a request without a count goes. */
const spans: Record<BarInterval, { daysPerBar: number; defaultDays: number }> = {
  '1m': { daysPerBar: 0.05, defaultDays: 30 },
  '5m': { daysPerBar: 0.25, defaultDays: 150 },
  '15m': { daysPerBar: 0.75, defaultDays: 450 },
  '30m': { daysPerBar: 1.5, defaultDays: 900 },
  '1h': { daysPerBar: 0.2, defaultDays: 90 },
  '4h': { daysPerBar: 0.8, defaultDays: 360 },
  '1d': { daysPerBar: 1.6, defaultDays: 730 },
  '1w': { daysPerBar: 7.5, defaultDays: 1825 },
};

export const daysFor = (bars: number, interval: BarInterval): number => Math.ceil(bars * spans[interval].daysPerBar - 1e-9);

/** The first day to ask a source for. */
export function startDateFor({ interval, count, start, end }: CheckedWindow, today: string): string {
  if (start !== undefined) return start;
  return addDays(end ?? today, -(count === undefined ? spans[interval].defaultDays : Math.max(7, daysFor(count, interval) + 5)));
}
