/*
 * Checks that an answer about a past day depends on nothing that came later. Two markets are built
 * that agree up to that day; afterwards the prices of one turn absurd, while the other stays
 * sensible. Snapshot, script and simulations are asked the same of both, each time through a
 * vendor and through a trading account, and the two sets of answers must be equal.
 */
import type { Row } from '@corvask/mercalto/provider.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { BAR_INTERVALS, type BarInterval } from '../market-data/bars/bar.ts';
import { createBarService } from '../market-data/bars/bar-service.ts';
import { addDays, dayNumber } from '../market-data/bars/day.ts';
import { runScript } from './quant/run-script.ts';
import { simulate } from './simulate.ts';
import { getSnapshot } from './snapshot.ts';

const monday = '2023-01-02';
/**
 * Keeps Monday to Friday. The 600 days are 85 full weeks and 5 days more, so 430 dates remain, in
 * 86 groups of exactly five. The weekly bars rely on that.
 */
const days = Array.from({ length: 600 }, (_, i) => addDays(monday, i)).filter((_, i) => i % 7 < 5);
/**
 * Noon on the Saturday after the last bar, so by this clock the whole series is past.
 */
const clock = manualClock(Date.parse(`${addDays(monday, 600)}T12:00Z`));

/** A market whose prices make no sense after `known`. */
function market(known: string, interval: BarInterval) {
  const daily = days.map((date) => {
    // Dates compare as text, so '9999' as `known` keeps all prices sensible, between 79 and 121.
    // Later ones are 0 or whole millions, so a single leaked bar would show.
    const close = date <= known ? 100 + 20 * Math.sin(dayNumber(date) / 9) + Math.sin(dayNumber(date) * 7) : (dayNumber(date) % 5) * 1e6;
    return { date, open: close, high: close + 1, low: close - 1, close, volume: close * 10 };
  });
  const weekly = daily
    .filter((_, i) => i % 5 === 0)
    .map((first, week) => {
      // A weekly bar carries Monday's date but Friday's close. When `known` falls on a Wednesday,
      // that week's bar already holds absurd prices.
      const all = daily.slice(week * 5, week * 5 + 5);
      const [high, low] = [Math.max(...all.map((day) => day.high)), Math.min(...all.map((day) => day.low))];
      return { ...first, high, low, close: all.at(-1)!.close };
    });
  const hourly = daily.flatMap((day) =>
    ['09:30', '11:30', '13:30', '15:30'].map((time) => ({ ...day, date: `${day.date}T${time}:00-05:00` })),
  );
  return interval === '1w' ? weekly : interval === '1d' ? daily : hourly;
}

/** The answers that agents get from this market for a day in the past, from a vendor and from a trading account. */
async function answers(known: string, asOf: string, interval: BarInterval) {
  const rows = market(known, interval);
  // Compares only the day part, so that the intraday bars of the end date are included.
  const read = async ({ start_date, end_date = '9999' }: Row = {}) =>
    rows.filter(({ date }) => date.slice(0, 10) >= String(start_date) && date.slice(0, 10) <= String(end_date));
  const wire = rows.map(({ date, ...prices }) => ({ timestamp: new Date(date).toISOString(), ...prices }));
  const account = {
    getContractDetails: async () => null,
    // `end` is inclusive, and `limit` keeps the newest rows.
    getHistorical: async (_: object, { end = new Date(), limit = wire.length }: { end?: Date; limit?: number }) =>
      wire.filter(({ timestamp }) => new Date(timestamp) <= end).slice(-limit) as never[],
  };
  const barService = createBarService({
    searchSymbols: async () => [],
    clients: {
      equity: { getHistorical: read },
      crypto: { getHistorical: read },
      currency: { getHistorical: read },
      commodity: { getSpotPrices: read },
    },
    utaManager: {
      get: async (id) => (id === 'account' ? account : undefined),
      getBarCapabilities: async () => new Map([['account', 'realtime']]),
      searchContracts: async () => [],
    },
    isVendor: (name) => name === 'v',
    vendorProviders: { equity: 'v', crypto: 'v', currency: 'v', commodity: 'v' },
    clock,
    log: console,
  });
  const now = clock.now();
  const script = (source: string) =>
    `s = bars("${source}", "${interval}", count=60, asOf="${asOf}", asset="equity")\n[s.close[-1], sma(s.close, 20), rsi(s.close), atr(s.high, s.low, s.close, 14)]`;
  // Four answers for the vendor come first, then the same four for the account. The expected list
  // in the test follows this order.
  return Promise.all(
    ['v|X', 'account|X'].flatMap((barId) => {
      const ref = { barId, assetClass: 'equity' };
      const exit = { type: 'ma_break', period: 5 } as const;
      return [
        getSnapshot(barService, ref, { asOf, interval, barsOut: 60, now }),
        runScript(script(barId), { barService, withDates: true }),
        simulate(barService, ref, { entryDate: addDays(asOf, -70), exit, interval, asOf, now }),
        simulate(barService, ref, { entryDate: addDays(asOf, -70), exit: { type: 'hold' }, interval, asOf, now }),
      ];
    }),
  );
}

test.for(BAR_INTERVALS)('whatever happens after the day that is asked about, the answers over %s bars are the same', async (interval) => {
  // Seven days in a row, from a Tuesday to the next Monday, cut the week at each possible place,
  // the weekend included.
  for (let day = 400; day < 407; day += 1) {
    const asOf = addDays(monday, day);
    const [blind, knowing] = [await answers(asOf, asOf, interval), await answers('9999', asOf, interval)];
    expect(blind).toEqual(knowing);
    // Equality alone would also hold for two empty answers, so this asks for real content.
    expect(blind).toMatchObject([
      { windowBars: expect.toSatisfy((bars) => bars >= 20) },
      { value: {} },
      { barsHeld: expect.any(Number) },
      { open: true },
      {},
      {},
      {},
      {},
    ]);
  }
});
