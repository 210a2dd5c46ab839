import { EMA } from './statistics.ts';
import { ATR, MACD, RSI } from './technical.ts';

const length = 5000;
const least = 0.9;

/** The newest value of an indicator beside a loop that does only its arithmetic. */
export default async function benchIndicators(): Promise<void> {
  const close = Array.from({ length }, (_, i) => 100 + Math.sin(i) * 5 + Math.random());
  const high = close.map((value) => value + Math.random());
  const low = close.map((value) => value - Math.random());
  compare(
    'EMA',
    () => EMA(close, 50),
    () => bareEma(close, 50),
  );
  compare(
    'RSI',
    () => RSI(close, 14),
    () => bareRsi(close, 14),
  );
  compare(
    'MACD',
    () => MACD(close).histogram,
    () => bareMacd(close),
  );
  compare(
    'ATR',
    () => ATR(high, low, close, 14),
    () => bareAtr(high, low, close, 14),
  );
}

function bareEma(v: number[], p: number): number {
  let ema = v[0]!;
  for (let i = 1; i < v.length; i += 1) ema = (v[i]! - ema) * (2 / (p + 1)) + ema;
  return ema;
}

function bareRsi(v: number[], p: number): number {
  let gain = 0;
  let loss = 0;
  for (let i = 1; i < v.length; i += 1) {
    const change = v[i]! - v[i - 1]!;
    gain = (gain * (p - 1) + (change > 0 ? change : 0)) / p;
    loss = (loss * (p - 1) + (change < 0 ? -change : 0)) / p;
  }
  return gain / loss;
}

function bareMacd(v: number[]): number {
  let fast = v[0]!;
  let slow = v[0]!;
  let signal = 0;
  for (let i = 1; i < v.length; i += 1) {
    fast = (v[i]! - fast) * (2 / 13) + fast;
    slow = (v[i]! - slow) * (2 / 27) + slow;
    signal = (fast - slow - signal) * (2 / 10) + signal;
  }
  return fast - slow - signal;
}

function bareAtr(high: number[], low: number[], close: number[], p: number): number {
  let atr = 0;
  for (let i = 1; i < close.length; i += 1) {
    const range = Math.max(high[i]! - low[i]!, Math.abs(high[i]! - close[i - 1]!), Math.abs(low[i]! - close[i - 1]!));
    atr = (atr * (p - 1) + range) / p;
  }
  return atr;
}

/** Takes turns, so that whatever else the machine does meets both, and compares the fastest rounds. */
function compare(name: string, ours: () => number, bare: () => number): void {
  const fastest = { ours: Infinity, bare: Infinity };
  let kept = 0;
  for (let round = 0; round < 400; round += 1) {
    for (const [side, run] of [
      ['ours', ours],
      ['bare', bare],
    ] as const) {
      const started = performance.now();
      for (let n = 0; n < 20; n += 1) kept += run();
      fastest[side] = Math.min(fastest[side], performance.now() - started);
    }
  }
  const [rate, bareRate] = [fastest.ours, fastest.bare].map((ms) => (length * 20) / ms / 1000) as [number, number];
  const part = rate / bareRate;
  console.log(
    `  ${name}: ${rate.toFixed(0)} million values a second, a bare loop ${bareRate.toFixed(0)}, ${part.toFixed(2)} of it (at least ${least})`,
  );
  if (Number.isNaN(kept) || part < least) throw new Error(`${name} runs at ${part.toFixed(2)} of a bare loop`);
}
