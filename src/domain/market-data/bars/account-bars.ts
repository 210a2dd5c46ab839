import type { HistoricalBar, HistoricalBarParams } from '@corvask/uta-protocol/broker.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import { maxBars, type BarInterval, type OhlcvBar } from './bar.ts';
import { startDateFor, type CheckedWindow } from './bar-window.ts';
import { dayOf } from './day.ts';

/** The request to a trading account: the newest `limit` bars up to the end of the last day. */
export function historyRequestOf(window: CheckedWindow, today: string): HistoricalBarParams {
  const { interval, count, start, end } = window;
  const from = start ?? (count === undefined ? undefined : startDateFor(window, today));
  // One more than is kept tells that there are more, and the newest week may not have been over by the end.
  const limit = count === undefined ? maxBars + 1 : interval === '1w' ? count + 1 : count;
  return {
    interval,
    ...(from !== undefined && { start: new Date(`${from}T00:00:00.000Z`) }),
    ...(end !== undefined && { end: new Date(`${end}T23:59:59.999Z`) }),
    limit,
  };
}

export function barToOhlcv({ timestamp, open, high, low, close, volume }: JsonForm<HistoricalBar>, interval: BarInterval): OhlcvBar {
  const time = Date.parse(timestamp);
  const date = Number.isNaN(time) ? '' : new Date(time).toISOString();
  return {
    date: interval === '1d' || interval === '1w' ? dayOf(date) : date,
    open: numberOr(open, NaN),
    high: numberOr(high, NaN),
    low: numberOr(low, NaN),
    close: numberOr(close, NaN),
    volume: numberOr(volume, null),
  };
}

/** No price is not a price of 0: its bar is left out and counted. */
const numberOr = <None>(wire: string | number | null | undefined, none: None): number | None =>
  wire === '' || wire === null || wire === undefined ? none : Number(wire);
