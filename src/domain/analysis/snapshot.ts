import type { BarMeta, BarRef, BarService, OhlcvBar } from '../market-data/bars/bar.ts';
import { dayOf } from '../market-data/bars/day.ts';
import { MAX, MIN, SMA } from './indicator/statistics.ts';
import { RSI } from './indicator/technical.ts';
import { finiteOrNull, percentAbove, roundPrice, roundTo } from './rounding.ts';

export interface SnapshotOptions {
  /** The day to look from, YYYY-MM-DD; nothing later is known. */
  asOf?: string | undefined;
  interval?: string | undefined;
  /** How many bars the levels are taken from. */
  count?: number | undefined;
  /** How many of them to give. */
  barsOut?: number | undefined;
  /** The clock's time. */
  now: number;
}

/** How an instrument stands, or stood on a day, and whether the data reaches that far. */
export async function getSnapshot(barService: Pick<BarService, 'getBars'>, ref: BarRef, options: SnapshotOptions) {
  const { interval = '1d', count = 90, barsOut = 0, asOf: asked, now } = options;
  const { bars, meta } = await barService.getBars(ref, { interval, count, end: asked, asOf: asked });
  const { asOf = asked ?? dayOf(now), isLatestActual = true, staleTradingDays = 0 } = meta;
  const last = bars.at(-1);
  return {
    symbol: meta.symbol,
    barId: meta.barId,
    source: meta.source,
    barCapability: meta.barCapability,
    ...(meta.currency !== undefined && { currency: meta.currency }),
    interval,
    asOf,
    isLatestActual,
    staleTradingDays,
    ...(last && !isLatestActual && { freshnessWarning: staleWarning(dayOf(last.date), asOf, staleTradingDays) }),
    ...(meta.lastBarMayGrow && { lastBarMayGrow: true }),
    windowBars: bars.length,
    latest: last ? latestPrices(last, bars.at(-2)) : null,
    levels: last ? priceLevels(bars, last.close) : null,
    bars: bars
      .slice(bars.length - Math.min(Math.max(barsOut, 0), bars.length))
      .map(({ date, open, high, low, close, volume }) => ({ date, open, high, low, close, volume })),
  };
}

const staleWarning = (last: string, asOf: string, days: NonNullable<BarMeta['staleTradingDays']>): string =>
  `⚠ Data ends ${last}, but you anchored as-of ${asOf} — ${days} trading day(s) behind. You are NOT seeing the latest print; treat this close as stale, not "current".`;

const price = (value: number): number | null => finiteOrNull(roundPrice(value));
const percent = (value: number, base: number): number | null => finiteOrNull(percentAbove(value, base));

function latestPrices({ date, close, high, low }: OhlcvBar, before: OhlcvBar | undefined) {
  return {
    date,
    close: price(close),
    prevClose: before ? price(before.close) : null,
    changePct: before ? percent(close, before.close) : null,
    dayHigh: price(high),
    dayLow: price(low),
    dayAmplitudePct: before ? finiteOrNull(roundTo(((high - low) / before.close) * 100, 2)) : null,
  };
}

function priceLevels(bars: readonly OhlcvBar[], close: number) {
  const closes = bars.map((bar) => bar.close);
  const [high, low] = [MAX(bars.map((bar) => bar.high)), MIN(bars.map((bar) => bar.low))];
  return {
    sma20: closes.length >= 20 ? price(SMA(closes, 20)) : null,
    sma50: closes.length >= 50 ? price(SMA(closes, 50)) : null,
    rsi14: closes.length >= 15 ? finiteOrNull(roundTo(RSI(closes, 14), 2)) : null,
    periodHigh: price(high),
    periodLow: price(low),
    distFromHighPct: percent(close, high),
    distFromLowPct: percent(close, low),
  };
}
