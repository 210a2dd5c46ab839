// What a script works with. Fetched series and their columns live only while it runs; everything else can be its answer.
import type { BarSeries } from '../../market-data/bars/bar.ts';
import { CalcError } from './calc-error.ts';

export type PlainValue = number | string | PlainValue[] | { [name: string]: PlainValue };
export type Value = PlainValue | Series | Column;

export class Series {
  readonly bars: BarSeries['bars'];
  constructor({ bars }: BarSeries) {
    this.bars = bars;
  }
}

export const seriesColumns = ['open', 'high', 'low', 'close', 'volume'] as const;

/** One field of every bar, oldest first. */
export class Column {
  readonly values: readonly number[];
  constructor({ bars }: Series, field: (typeof seriesColumns)[number]) {
    this.values = bars.map((bar) => bar[field] ?? 0);
  }
}

export function asNumber(value: Value, context: string, line: number): number {
  if (typeof value === 'number') return value;
  const kind =
    value instanceof Column ? 'series column' : value instanceof Series ? 'series' : typeof value === 'string' ? 'string' : 'record';
  throw new CalcError('type', `Expected a number for ${context}, got a ${kind}`, { line });
}

export function asText(value: Value, context: string, line: number): string {
  if (typeof value === 'string') return value;
  throw new CalcError('type', `${context} must be a string`, { line });
}

export const isPlain = (value: Value): value is PlainValue => !(value instanceof Series || value instanceof Column);
