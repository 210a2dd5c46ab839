// What a script works with. Fetched series and their columns live only while it runs; everything else can be its answer.
import type { BarSeries } from '../../market-data/bars/bar.ts';
import { dayNumber } from '../../market-data/bars/day.ts';
import { CalcError } from './calc-error.ts';

export type PlainValue = number | string | PlainValue[] | { [name: string]: PlainValue };
export type Value = PlainValue | Series | Column;

export class Series {
  readonly bars: BarSeries['bars'];
  readonly #isWeekly: boolean;
  constructor({ bars, meta }: BarSeries) {
    this.bars = bars;
    this.#isWeekly = meta.interval === '1w';
  }

  /** When each bar was, comparable with those of other sources: not all of them date a week by its Monday. */
  moments(): number[] {
    return this.bars.map(({ date }) => (this.#isWeekly ? Math.floor((dayNumber(date.slice(0, 10)) + 3) / 7) : Date.parse(date)));
  }
}

export const SERIES_COLUMNS = ['open', 'high', 'low', 'close', 'volume'] as const;

/** One field of every bar, oldest first. */
export class Column {
  readonly values: readonly number[];
  readonly #series: Series;
  constructor(series: Series, field: (typeof SERIES_COLUMNS)[number]) {
    this.#series = series;
    this.values = series.bars.map((bar) => bar[field] ?? 0);
  }

  /** The values of both columns at the moments that both have: a coin trades on days on which a share does not. */
  pairedWith(other: Column): [number[], number[]] {
    if (this.#series === other.#series) return [[...this.values], [...other.values]];
    const places = new Map(other.#series.moments().map((moment, place) => [moment, place]));
    const pairs = this.#series.moments().flatMap((moment, place) => {
      const found = places.get(moment);
      return found === undefined ? [] : [[this.values[place]!, other.values[found]!] as const];
    });
    return [pairs.map(([own]) => own), pairs.map(([, theirs]) => theirs)];
  }
}

export function asNum(value: Value, context: string, line: number): number {
  if (typeof value === 'number') return value;
  const kind =
    value instanceof Column ? 'series column' : value instanceof Series ? 'series' : typeof value === 'string' ? 'string' : 'record';
  throw new CalcError('type', `Expected a number for ${context}, got a ${kind}`, { line });
}

export function asStr(value: Value, context: string, line: number): string {
  if (typeof value === 'string') return value;
  throw new CalcError('type', `${context} must be a string`, { line });
}

export const isPlain = (value: Value): value is PlainValue => !(value instanceof Series || value instanceof Column);
