// Statistics of the newest values of a series, oldest first. Sums are taken of what lies above the first value, so that equal
// values have exactly their own mean, no deviation and no slope: otherwise the last bit of a sum decides.

type Values = readonly number[];

/** Throws unless there are as many values as the function needs. */
export function requireValues(name: string, needed: number, { length }: Values): void {
  if (length < needed) throw new Error(`${name} requires at least ${needed} data points, got ${length}`);
}

function requireOne(name: string, { length }: Values): void {
  if (length === 0) throw new Error(`${name} requires at least 1 data point`);
}

/** The mean of the values from `start` up to `end`, without it. */
export function meanOf(values: Values, start: number, end: number): number {
  const first = values[start]!;
  let above = 0;
  for (let i = start; i < end; i += 1) above += values[i]! - first;
  return first + above / (end - start);
}

/** The mean from `start` on, and the standard deviation of just these values. */
export function spreadOf(values: Values, start: number): { mean: number; deviation: number } {
  const mean = meanOf(values, start, values.length);
  let squares = 0;
  for (let i = start; i < values.length; i += 1) squares += (values[i]! - mean) ** 2;
  return { mean, deviation: Math.sqrt(squares / (values.length - start)) };
}

const windowStart = ({ length }: Values, period: number): number => Math.max(0, length - period);

function extreme(values: Values, start: number, pick: (a: number, b: number) => number): number {
  let found = values[start]!;
  for (let i = start + 1; i < values.length; i += 1) found = pick(found, values[i]!);
  return found;
}

export function SMA(values: Values, period: number): number {
  requireValues('SMA', period, values);
  return meanOf(values, values.length - period, values.length);
}

/** Begins with the mean of the oldest values, so it depends on how far the series reaches back. */
export function EMA(values: Values, period: number): number {
  requireValues('EMA', period, values);
  const factor = 2 / (period + 1);
  let ema = meanOf(values, 0, period);
  for (let i = period; i < values.length; i += 1) ema += (values[i]! - ema) * factor;
  return ema;
}

export function STDEV(values: Values): number {
  requireOne('STDEV', values);
  return spreadOf(values, 0).deviation;
}

export function MAX(values: Values): number {
  requireOne('MAX', values);
  return extreme(values, 0, Math.max);
}

export function MIN(values: Values): number {
  requireOne('MIN', values);
  return extreme(values, 0, Math.min);
}

export const SUM = (values: Values): number => values.reduce((sum, value) => sum + value, 0);

export function AVERAGE(values: Values): number {
  requireOne('AVERAGE', values);
  return meanOf(values, 0, values.length);
}

export function MEDIAN(values: Values): number {
  requireOne('MEDIAN', values);
  const sorted = Float64Array.from(values).toSorted();
  const half = sorted.length >> 1;
  return sorted.length % 2 === 1 ? sorted[half]! : (sorted[half - 1]! + sorted[half]!) / 2;
}

/** The change over the last `period` values in percent; 0 when it began at 0. */
export function ROC(values: Values, period: number): number {
  requireValues('ROC', period + 1, values);
  const prior = values[values.length - 1 - period]!;
  return prior === 0 ? 0 : ((values.at(-1)! - prior) / prior) * 100;
}

/** Over all values without a period. */
export function ZSCORE(values: Values, period?: number): number {
  requireOne('ZSCORE', values);
  const { mean, deviation } = spreadOf(values, period ? windowStart(values, period) : 0);
  return deviation === 0 ? 0 : (values.at(-1)! - mean) / deviation;
}

/** By how much the best line through the last values rises from one to the next. */
export function SLOPE(values: Values, period: number): number {
  const start = windowStart(values, period);
  const count = values.length - start;
  if (count < 2) throw new Error(`SLOPE requires at least 2 data points, got ${count}`);
  const first = values[start]!;
  const middle = (count - 1) / 2;
  let along = 0;
  for (let x = 0; x < count; x += 1) along += (x - middle) * (values[start + x]! - first);
  return along / ((count * (count * count - 1)) / 12);
}

/** The two series meet at their newest ends, whatever their dates. */
export function CORRELATION(a: Values, b: Values): number {
  const count = Math.min(a.length, b.length);
  if (count < 2) throw new Error(`CORRELATION requires at least 2 aligned points, got ${count}`);
  const [startA, startB] = [a.length - count, b.length - count];
  const [meanA, meanB] = [meanOf(a, startA, a.length), meanOf(b, startB, b.length)];
  let [both, squaresA, squaresB] = [0, 0, 0];
  for (let i = 0; i < count; i += 1) {
    const fromA = a[startA + i]! - meanA;
    const fromB = b[startB + i]! - meanB;
    both += fromA * fromB;
    squaresA += fromA * fromA;
    squaresB += fromB * fromB;
  }
  const spread = Math.sqrt(squaresA * squaresB);
  return spread === 0 ? 0 : both / spread;
}

/** Of `period` values, without the newest `skipped`: to ask whether today is a record, leave today out. */
export function HIGHEST(values: Values, period: number, skipped = 0): number {
  const past = values.slice(0, values.length - skipped);
  requireOne('HIGHEST', past);
  return extreme(past, windowStart(past, period), Math.max);
}

export function LOWEST(values: Values, period: number, skipped = 0): number {
  const past = values.slice(0, values.length - skipped);
  requireOne('LOWEST', past);
  return extreme(past, windowStart(past, period), Math.min);
}

/**
 * The mean of the last `period` values at each place, NaN where there are fewer. Each is the end of one block of values and the
 * beginning of the next, summed apart: nothing is ever taken off a sum, which would leave traces of values long gone.
 */
export function movingMeans(values: Values, period: number): Float64Array {
  const means = new Float64Array(values.length).fill(NaN);
  for (let block = 0; block + period <= values.length; block += period) {
    const next = block + period;
    let end = 0;
    for (let from = next - 1; from >= block; from -= 1) {
      end += values[from]!;
      means[from + period - 1] = end / period;
    }
    let beginning = 0;
    for (let to = next; to < Math.min(next + period - 1, values.length); to += 1) {
      beginning += values[to]!;
      means[to]! += beginning / period;
    }
  }
  return means;
}
