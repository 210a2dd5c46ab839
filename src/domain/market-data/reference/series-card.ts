import type { Row } from '@corvask/mercalto/provider.ts';
import { finiteOrNull } from '../../analysis/rounding.ts';

export interface SeriesPoint {
  date: string;
  value: number;
}

/** One economic series as boards show it, the oldest point first. */
export interface SeriesCard {
  id: string;
  label: string;
  unit: SeriesUnit;
  points: SeriesPoint[];
  latest: number | null;
  latestDate: string | null;
  change: number | null;
}

export type SeriesUnit = 'percent' | 'count' | 'usd' | 'index';

/** The card shows the last `maxPoints` of the points. */
export function seriesCard(id: string, label: string, unit: SeriesUnit, allPoints: readonly SeriesPoint[], maxPoints: number): SeriesCard {
  const points = allPoints.slice(-maxPoints);
  const last = points.at(-1);
  const previous = points.at(-2);
  return {
    id,
    label,
    unit,
    points,
    latest: last?.value ?? null,
    latestDate: last?.date ?? null,
    change: last === undefined || previous === undefined ? null : last.value - previous.value,
  };
}

/** The points that a field of the rows has, each multiplied by `scale`. */
export const pointsOf = (rows: readonly Row[], field: string, scale = 1): SeriesPoint[] =>
  rows.flatMap((row) => {
    const value = finiteOrNull(row[field]);
    return value === null ? [] : [{ date: textOf(row['date']), value: value * scale }];
  });

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
