// Technical indicators of price and volume series, oldest first. Each gives the newest value. Series that are read together
// are read position by position.
import { meanOf, requireValues, spreadOf } from './statistics.ts';

type Values = readonly number[];

const sameLength = (...series: Values[]): boolean => series.every(({ length }) => length === series[0]?.length);
const typicalPrice = (high: Values, low: Values, close: Values, i: number): number => (high[i]! + low[i]! + close[i]!) / 3;
/** From 0 to 100; 100 when there is nothing on the other side, also when nothing moved at all. */
const strength = (up: number, down: number): number => (down === 0 ? 100 : 100 - 100 / (1 + up / down));

/** The average as of the value at `i`: begins as the mean of the first `period` values, and follows later ones slowly. */
const runningAverage = (average: number, value: number, i: number, period: number): number =>
  i <= period ? average + value / period : (average * (period - 1) + value) / period;

export function RSI(values: Values, period = 14): number {
  requireValues('RSI', period + 1, values);
  let [gain, loss] = [0, 0];
  for (let i = 1; i < values.length; i += 1) {
    const change = values[i]! - values[i - 1]!;
    gain = runningAverage(gain, Math.max(change, 0), i, period);
    loss = runningAverage(loss, Math.max(-change, 0), i, period);
  }
  return strength(gain, loss);
}

export function BBANDS(values: Values, period = 20, width = 2): { upper: number; middle: number; lower: number } {
  requireValues('BBANDS', period, values);
  const { mean, deviation } = spreadOf(values, values.length - period);
  return { upper: mean + deviation * width, middle: mean, lower: mean - deviation * width };
}

/** `signal` smooths the difference of the two averages, taken at each value from the first that both reach. */
export function MACD(values: Values, fast = 12, slow = 26, signal = 9): { macd: number; signal: number; histogram: number } {
  requireValues('MACD', slow + signal, values);
  if (fast > slow) throw new Error(`EMA requires at least ${fast} data points, got ${slow}`);
  const [fastFactor, slowFactor, signalFactor] = [2 / (fast + 1), 2 / (slow + 1), 2 / (signal + 1)];
  let fastAverage = meanOf(values, 0, fast);
  let slowAverage = meanOf(values, 0, slow);
  for (let i = fast; i < slow; i += 1) fastAverage += (values[i]! - fastAverage) * fastFactor;
  const first = fastAverage - slowAverage;
  let [macd, smoothed] = [first, first];
  for (let i = slow; i < values.length; i += 1) {
    const value = values[i]!;
    fastAverage += (value - fastAverage) * fastFactor;
    slowAverage += (value - slowAverage) * slowFactor;
    macd = fastAverage - slowAverage;
    smoothed += i < slow + signal - 1 ? (macd - first) / signal : (macd - smoothed) * signalFactor;
  }
  return { macd, signal: smoothed, histogram: macd - smoothed };
}

export function ATR(high: Values, low: Values, close: Values, period = 14): number {
  if (!sameLength(high, low, close) || close.length < period + 1) {
    throw new Error(`ATR requires at least ${period + 1} data points for all arrays`);
  }
  let atr = 0;
  for (let i = 1; i < close.length; i += 1) {
    const before = close[i - 1]!;
    const range = Math.max(high[i]! - low[i]!, Math.abs(high[i]! - before), Math.abs(low[i]! - before));
    atr = runningAverage(atr, range, i, period);
  }
  return atr;
}

/** The newest volume in parts of the average before it. */
export function RVOL(volume: Values, period = 20): number {
  requireValues('RVOL', period + 1, volume);
  const usual = meanOf(volume, volume.length - 1 - period, volume.length - 1);
  if (usual === 0) throw new Error('RVOL requires a non-zero average baseline volume');
  return volume.at(-1)! / usual;
}

export function OBV(close: Values, volume: Values): number {
  if (!sameLength(close, volume) || close.length < 2) {
    throw new Error(`OBV requires closes and volumes of equal length (>= 2), got ${close.length} and ${volume.length}`);
  }
  let balance = 0;
  for (let i = 1; i < close.length; i += 1) balance += Math.sign(close[i]! - close[i - 1]!) * volume[i]!;
  return balance;
}

export function MFI(high: Values, low: Values, close: Values, volume: Values, period = 14): number {
  if (!sameLength(high, low, close, volume) || close.length < period + 1) {
    throw new Error(`MFI requires at least ${period + 1} data points for all arrays`);
  }
  let [up, down] = [0, 0];
  for (let i = close.length - period; i < close.length; i += 1) {
    const typical = typicalPrice(high, low, close, i);
    const before = typicalPrice(high, low, close, i - 1);
    if (typical > before) up += typical * volume[i]!;
    if (typical < before) down += typical * volume[i]!;
  }
  return strength(up, down);
}

/** Over all bars given, not from the start of a day. */
export function VWAP(high: Values, low: Values, close: Values, volume: Values): number {
  if (!sameLength(high, low, close, volume) || close.length === 0) {
    throw new Error('VWAP requires high/low/close/volume arrays of equal length (>= 1)');
  }
  let [traded, total] = [0, 0];
  for (let i = 0; i < close.length; i += 1) {
    traded += typicalPrice(high, low, close, i) * volume[i]!;
    total += volume[i]!;
  }
  if (total === 0) throw new Error('VWAP requires non-zero total volume');
  return traded / total;
}
