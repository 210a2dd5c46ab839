import { addDays } from '../market-data/bars/day.ts';
import { inspectBarQuality } from '../market-data/bars/bar-quality.ts';
import { describeBarFreshness } from '../market-data/bars/bar-freshness.ts';
import type { BarSeries, OhlcvBar } from '../market-data/bars/bar.ts';
import { simulate, type ExitRule } from './simulate.ts';

const length = 5000;
const least = 5;
const rules: ExitRule[] = [
  { type: 'hold' },
  { type: 'trailing_stop', pct: 99 },
  { type: 'stop', pct: 99 },
  { type: 'target', pct: 1e9 },
  { type: 'ma_break', period: 200 },
];

/** How many bars a second an exit rule is walked over, with the bars at hand. */
export default async function benchSimulate(): Promise<void> {
  const bars = Array.from({ length }, (_, i): OhlcvBar => {
    const close = 100 + i / 10 + Math.sin(i);
    return { date: addDays('2010-01-01', i), open: close, high: close + 1, low: close - 1, close, volume: 1000 };
  });
  const { date: first } = bars[0]!;
  const { date: last } = bars.at(-1)!;
  const meta: BarSeries['meta'] = {
    symbol: 'X',
    from: first,
    to: last,
    bars: length,
    quality: inspectBarQuality(bars),
    interval: '1d',
    limit: length,
    truncatedRows: 0,
    source: 'vendor',
    sourceId: 'a',
    barId: 'a|X',
    freshness: describeBarFreshness({ first, last, capability: undefined, now: 0 }, { historical: false }),
  };
  const barService = { getBars: async () => ({ bars, meta }) };
  for (const exit of rules) {
    let fastest = Infinity;
    for (let round = 0; round < 300; round += 1) {
      const started = performance.now();
      const result = await simulate(barService, { barId: 'a|X' }, { entryDate: first, exit, now: 0 });
      fastest = Math.min(fastest, performance.now() - started);
      if (!('barsHeld' in result) || result.barsHeld !== length - 1) throw new Error(`${exit.type} ended early`);
    }
    const rate = length / fastest / 1000;
    console.log(`  ${exit.type}: ${rate.toFixed(0)} million bars a second (at least ${least})`);
    if (rate < least) throw new Error(`${exit.type} walks ${rate.toFixed(1)} million bars a second`);
  }
}
