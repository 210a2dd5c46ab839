// Candles or a line over time, in the colours of the page.
import {
  CandlestickSeries,
  createChart,
  LineSeries,
  TickMarkType,
  type CandlestickData,
  type LineData,
  type UTCTimestamp,
} from 'lightweight-charts';
import type { JSX } from 'preact';
import { useEffect, useReducer, useRef } from 'preact/hooks';
import { clock, money, when } from './format.ts';
import { onLookChange } from './look.ts';

export type Candle = CandlestickData<UTCTimestamp>;
export type Point = LineData<UTCTimestamp>;

interface ChartProps {
  /** For those who cannot see it. */
  label: string;
  candles?: Candle[];
  line?: Point[];
}

export function Chart({ label, candles, line }: ChartProps): JSX.Element {
  const element = useRef<HTMLDivElement>(null);
  const [look, changeLook] = useReducer((round: number) => round + 1, 0);
  useEffect(() => onLookChange(() => changeLook(undefined)), []);
  useEffect(() => {
    if (!element.current) return undefined;
    const styles = getComputedStyle(element.current);
    // The chart paints on a canvas, which knows neither variables nor the theme.
    const colour = (name: string) => {
      const probe = document.createElement('i');
      probe.style.color = `var(--${name})`;
      element.current?.append(probe);
      const { color } = getComputedStyle(probe);
      probe.remove();
      return color;
    };
    const [ink, rule, gain, loss] = ['ink', 'line', 'gain', 'loss'].map(colour) as [string, string, string, string];
    // Days are the same everywhere; a time of day is told as the owner's clock has it, not as UTC.
    const hasTimes = (candles ?? line ?? []).some(({ time }) => time % 86_400 !== 0);
    const chart = createChart(element.current, {
      autoSize: true,
      layout: { background: { color: 'transparent' }, textColor: ink, fontFamily: styles.fontFamily, attributionLogo: false },
      grid: { vertLines: { visible: false }, horzLines: { color: rule } },
      rightPriceScale: { borderColor: rule },
      timeScale: {
        borderColor: rule,
        timeVisible: hasTimes,
        tickMarkFormatter: (time: UTCTimestamp, kind: TickMarkType) => (kind < TickMarkType.Time ? null : clock(time * 1000)),
      },
      localization: {
        ...(hasTimes && { timeFormatter: (time: UTCTimestamp) => when(time * 1000) }),
        ...(line && { priceFormatter: (value: number) => money(String(value)) }),
      },
    });
    if (candles) {
      chart
        .addSeries(CandlestickSeries, {
          upColor: gain,
          downColor: loss,
          wickUpColor: gain,
          wickDownColor: loss,
          borderVisible: false,
        })
        .setData(candles);
    }
    if (line) chart.addSeries(LineSeries, { color: ink, lineWidth: 2 }).setData(line);
    chart.timeScale().fitContent();
    return () => chart.remove();
  }, [candles, line, look]);
  return <div ref={element} class="chart" role="img" aria-label={label} />;
}
