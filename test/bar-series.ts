// For tests: price bars as the bar service answers them.
import { computeFreshness } from '#src/domain/market-data/bars/bar-freshness.ts';
import { inspectBarQuality } from '#src/domain/market-data/bars/bar-quality.ts';
import { maxBars, type BarMeta, type BarSeries, type OhlcvBar } from '#src/domain/market-data/bars/bar.ts';
import { addDays } from '#src/domain/market-data/bars/day.ts';

export type BarFields = Partial<OhlcvBar> & Pick<OhlcvBar, 'close'>;

/** Daily bars from 1 January 2024 on, a day each; what is not given follows from the close. */
export const makeBars = (bars: readonly BarFields[]): OhlcvBar[] =>
  bars.map((bar, i) => ({
    date: addDays('2024-01-01', i),
    open: bar.close,
    high: bar.close + 1,
    low: bar.close - 1,
    volume: 1000,
    ...bar,
  }));

export function barSeries(fields: readonly BarFields[], meta: Partial<BarMeta> = {}): BarSeries {
  const bars = makeBars(fields);
  const [first, last] = [bars[0]?.date ?? '', bars.at(-1)?.date ?? ''];
  const window = { interval: meta.interval ?? '1d' };
  return {
    bars,
    meta: {
      symbol: 'X',
      from: first,
      to: last,
      bars: bars.length,
      quality: inspectBarQuality(bars),
      interval: window.interval,
      limit: maxBars,
      truncatedRows: 0,
      source: 'vendor',
      sourceId: 'a',
      barId: 'a|X',
      ...computeFreshness({ first, last, capability: undefined, now: Date.parse(`${last || '2024-01-01'}T12:00Z`) }, window),
      ...meta,
    },
  };
}
