import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import * as statistics from './statistics.ts';
import * as technical from './technical.ts';

const { AVERAGE, CORRELATION, EMA, HIGHEST, LOWEST, MAX, MEDIAN, MIN, ROC, SLOPE, SMA, STDEV, SUM, ZSCORE } = statistics;
const { ATR, BBANDS, MACD, MFI, OBV, RSI, RVOL, VWAP } = technical;

// The definitions as a textbook has them: each value anew from the whole series, in the plainest words.
type Series = readonly number[];
const sum = (values: Series) => values.reduce((total, value) => total + value, 0);
const mean = (values: Series) => sum(values) / values.length;
const deviation = (values: Series) => Math.sqrt(mean(values.map((value) => (value - mean(values)) ** 2)));
const emas = (values: Series, period: number) =>
  values
    .slice(period)
    .reduce((all, value) => [...all, value * (2 / (period + 1)) + all.at(-1)! * (1 - 2 / (period + 1))], [mean(values.slice(0, period))]);
const wilder = (values: Series, period: number) =>
  values.slice(period).reduce((average, value) => (average * (period - 1) + value) / period, mean(values.slice(0, period)));
const changes = (values: Series) => values.slice(1).map((value, i) => value - values[i]!);
const balance = (up: number, down: number) => (down === 0 ? 100 : 100 - 100 / (1 + up / down));
const typical = ({ high, low, close }: Bars) => close.map((value, i) => (high[i]! + low[i]! + value) / 3);
const strength = (values: Series, period: number) => {
  const [gains, losses] = [1, -1].map((sign) =>
    wilder(
      changes(values).map((change) => Math.max(sign * change, 0)),
      period,
    ),
  );
  return balance(gains!, losses!);
};
const macdOf = (values: Series, fast: number, slow: number, signal: number) => {
  const history = emas(values, slow).map((average, i) => emas(values, fast)[slow - fast + i]! - average);
  const [macd, smoothed] = [history.at(-1)!, emas(history, signal).at(-1)!];
  return { macd, signal: smoothed, histogram: macd - smoothed };
};
const trueRanges = ({ high, low, close }: Bars) =>
  close.slice(1).map((_, i) => Math.max(high[i + 1]! - low[i + 1]!, Math.abs(high[i + 1]! - close[i]!), Math.abs(low[i + 1]! - close[i]!)));
const moneyFlow = (bars: Bars, period: number) => {
  const flow = (sign: number) =>
    sum(
      changes(typical(bars))
        .map((change, i) => (Math.sign(change) === sign ? typical(bars)[i + 1]! * bars.volume[i + 1]! : 0))
        .slice(-period),
    );
  return balance(flow(1), flow(-1));
};

interface Bars {
  high: number[];
  low: number[];
  close: number[];
  volume: number[];
}

/** Random walks of all sizes; some stand still for a while, or always. */
const walks = fc
  .record({
    price: fc.constantFrom(1e-8, 0.1, 42, 1e6),
    swing: fc.constantFrom(0, 0.001, 0.3),
    steps: fc.array(fc.tuple(fc.constantFrom(-1, 0, 0, 1), fc.double({ min: 0, max: 1, noNaN: true }), fc.integer({ min: 1, max: 1e9 })), {
      minLength: 12,
      maxLength: 60,
    }),
  })
  .map(({ price, swing, steps }): Bars => {
    const bars: Bars = { high: [], low: [], close: [], volume: [] };
    let close = price;
    for (const [direction, size, volume] of steps) {
      close *= 1 + direction * size * swing;
      bars.high.push(close * (1 + size * swing));
      bars.low.push(close * (1 - size * swing));
      bars.close.push(close);
      bars.volume.push(volume);
    }
    return bars;
  });

const cases: Record<string, [ours: (bars: Bars) => unknown, definition: (bars: Bars) => unknown]> = {
  SMA: [({ close }) => SMA(close, 5), ({ close }) => mean(close.slice(-5))],
  EMA: [({ close }) => EMA(close, 5), ({ close }) => emas(close, 5).at(-1)],
  AVERAGE: [({ close }) => AVERAGE(close), ({ close }) => mean(close)],
  SUM: [({ close }) => SUM(close), ({ close }) => sum(close)],
  MEDIAN: [
    ({ close }) => MEDIAN(close),
    ({ close }) => mean(close.toSorted((a, b) => a - b).slice((close.length - 1) >> 1, (close.length >> 1) + 1)),
  ],
  MAX: [({ close }) => [MAX(close), MIN(close)], ({ close }) => [Math.max(...close), Math.min(...close)]],
  HIGHEST: [({ close }) => [HIGHEST(close, 4), LOWEST(close, 99)], ({ close }) => [Math.max(...close.slice(-4)), Math.min(...close)]],
  ROC: [({ close }) => ROC(close, 11), ({ close }) => (close.at(-1)! / close.at(-12)!) * 100 - 100],
  RSI: [({ close }) => RSI(close, 5), ({ close }) => strength(close, 5)],
  MACD: [({ close }) => MACD(close, 3, 6, 4), ({ close }) => macdOf(close, 3, 6, 4)],
  ATR: [({ high, low, close }) => ATR(high, low, close, 5), (bars) => wilder(trueRanges(bars), 5)],
  RVOL: [({ volume }) => RVOL(volume, 5), ({ volume }) => volume.at(-1)! / mean(volume.slice(-6, -1))],
  OBV: [
    ({ close, volume }) => OBV(close, volume),
    ({ close, volume }) => sum(changes(close).map((change, i) => Math.sign(change) * volume[i + 1]!)),
  ],
  MFI: [({ high, low, close, volume }) => MFI(high, low, close, volume, 5), (bars) => moneyFlow(bars, 5)],
  VWAP: [
    ({ high, low, close, volume }) => VWAP(high, low, close, volume),
    (bars) => sum(typical(bars).map((price, i) => price * bars.volume[i]!)) / sum(bars.volume),
  ],
  BBANDS: [
    ({ close }) => BBANDS(close, 5, 3),
    ({ close }) => {
      const [middle, width] = [mean(close.slice(-5)), 3 * deviation(close.slice(-5))];
      return { upper: middle + width, middle, lower: middle - width };
    },
  ],
};

const percentages = new Set(['ROC', 'RSI', 'MFI']);

/** What comes from prices may differ by what rounding makes of the largest price. */
function expectClose(ours: unknown, definition: unknown, scale: number): void {
  if (typeof definition === 'number') {
    const allowed = Math.max(scale, Math.abs(definition)) * 1e-9;
    expect(Math.abs((ours as number) - definition)).toBeLessThanOrEqual(allowed);
  } else {
    for (const [key, value] of Object.entries(definition as object)) expectClose((ours as Record<string, unknown>)[key], value, scale);
  }
}

test.for(Object.keys(cases))('%s is what its definition says', async (name) => {
  const [ours, definition] = cases[name]!;
  const scaleOf = ({ close }: Bars) => (percentages.has(name) ? 100 : Math.max(...close));
  await fc.assert(fc.property(walks, (bars) => expectClose(ours(bars), definition(bars), scaleOf(bars))));
});

test('the shape of a series is the same whatever a unit is worth', async () => {
  const shapes = fc.array(fc.tuple(fc.integer({ min: -9, max: 9 }), fc.integer({ min: -2, max: 2 })), { minLength: 5, maxLength: 40 });
  await fc.assert(
    fc.property(shapes, fc.constantFrom(1e-8, 0.1, 1e6), fc.integer({ min: 2, max: 50 }), (pairs, unit, period) => {
      const [a, b] = [pairs.map(([value]) => value), pairs.map(([, value]) => value)];
      const [scaledA, scaledB] = [a, b].map((values) => values.map((value) => (20 + value) * unit)) as [number[], number[]];
      const last = a.slice(-period);
      const covariance = mean(a.map((value, i) => (value - mean(a)) * (b[i]! - mean(b))));
      const xs = last.map((_, x) => x);
      const rise = mean(last.map((value, x) => (x - mean(xs)) * (value - mean(last)))) / deviation(xs) ** 2;
      expectClose(STDEV(scaledA) / unit, deviation(a), 20);
      expectClose(ZSCORE(scaledA), deviation(a) && (a.at(-1)! - mean(a)) / deviation(a), 1);
      expectClose(ZSCORE(scaledA, period), deviation(last) && (last.at(-1)! - mean(last)) / deviation(last), 1);
      expectClose(SLOPE(scaledA, period) / unit, rise, 20);
      expectClose(CORRELATION(scaledA, scaledB), deviation(a) && deviation(b) && covariance / deviation(a) / deviation(b), 1);
    }),
  );
});

test('where nothing moves, no last bit makes a deviation', async () => {
  await fc.assert(
    fc.property(fc.double({ min: 1e-12, max: 1e12, noNaN: true }), fc.integer({ min: 35, max: 300 }), (price, length) => {
      const flat = Array.from({ length }, () => price);
      const none = { macd: 0, signal: 0, histogram: 0 };
      expect([STDEV(flat), ZSCORE(flat), ZSCORE(flat, 20), SLOPE(flat, 20), CORRELATION(flat, flat), MACD(flat)]).toEqual([
        0,
        0,
        0,
        0,
        0,
        none,
      ]);
      expect([SMA(flat, 20), EMA(flat, 20), AVERAGE(flat), BBANDS(flat)]).toEqual([
        price,
        price,
        price,
        { upper: price, middle: price, lower: price },
      ]);
      expect(RSI(flat)).toBe(100);
    }),
  );
});

test.for<[call: string, result: () => unknown, expected: unknown]>([
  ['EMA of as many values as its period', () => EMA([1, 2, 6], 3), 3],
  ['RSI of what only rises', () => RSI([1, 2, 3, 4], 3), 100],
  ['ROC from 0', () => ROC([0, 5], 1), 0],
  ['MEDIAN of an even count', () => MEDIAN([1, 3, 2, 4]), 2.5],
  ['SUM of nothing', () => SUM([]), 0],
  ['OBV', () => OBV([10, 11, 11, 9], [5, 6, 7, 8]), -2],
])('%s', ([, result, expected]) => expect(result()).toBe(expected));

test.for<[message: string, call: () => unknown]>([
  ['SMA requires at least 5 data points, got 2', () => SMA([1, 2], 5)],
  ['EMA requires at least 5 data points, got 2', () => EMA([1, 2], 5)],
  ['ROC requires at least 3 data points, got 2', () => ROC([1, 2], 2)],
  ['RSI requires at least 15 data points, got 2', () => RSI([1, 2])],
  ['BBANDS requires at least 20 data points, got 2', () => BBANDS([1, 2])],
  ['MACD requires at least 35 data points, got 2', () => MACD([1, 2])],
  ['EMA requires at least 3 data points, got 2', () => MACD([1, 2, 3, 4], 3, 2, 1)],
  ['STDEV requires at least 1 data point', () => STDEV([])],
  ['MAX requires at least 1 data point', () => MAX([])],
  ['LOWEST requires at least 1 data point', () => LOWEST([], 3)],
  ['SLOPE requires at least 2 data points, got 1', () => SLOPE([1, 2], 1)],
  ['CORRELATION requires at least 2 aligned points, got 1', () => CORRELATION([1, 2], [1])],
  ['ATR requires at least 2 data points for all arrays', () => ATR([1, 2], [1, 2, 3], [1, 2, 3], 1)],
  ['MFI requires at least 2 data points for all arrays', () => MFI([1, 2], [1, 2], [1, 2], [1, 2, 3], 1)],
  ['OBV requires closes and volumes of equal length (>= 2), got 2 and 1', () => OBV([1, 2], [1])],
  ['VWAP requires high/low/close/volume arrays of equal length (>= 1)', () => VWAP([], [], [], [])],
  ['VWAP requires non-zero total volume', () => VWAP([1], [1], [1], [0])],
  ['RVOL requires a non-zero average baseline volume', () => RVOL([0, 0, 5], 2)],
])('%s', ([message, call]) => expect(call).toThrow(new Error(message)));
