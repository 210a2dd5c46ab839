/*
 * Runs the boards through the real clients and caches, with only the provider call, the hub and
 * the clock replaced. Each test hands `boards` a function that answers by model and parameters,
 * then reads the finished board and, where it matters, the recorded calls. Time moves only when a
 * test moves it, so the limits of the cache can be hit to the millisecond. Several tests change a
 * variable that their answer function closes over, which turns a failure on or off between two
 * reads of the same board.
 */
import { MarketDataError } from '@corvask/mercalto/market-data-error.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { marketDataSchema } from '#src/core/config-sections.ts';
import { createMarketDataClients } from '../clients/market-data-clients.ts';
import type { HubBoard } from '../hub.ts';
import { createReferenceData } from './reference-data.ts';

type Rows = Record<string, unknown>[];
/**
 * May return rows or a promise, so that a test can answer at once or reject like a provider that
 * is down.
 */
type Answer = (model: string, params: Readonly<Record<string, unknown>>) => Rows | Promise<Rows>;

/** The boards over providers that `answer` stands for, on the first of March 2030 at noon. */
function boards(answer: Answer, hubBoard: HubBoard = async () => null) {
  const clock = manualClock(Date.UTC(2030, 2, 1, 12));
  // Filled in the order of the calls, with the failed ones included, so its length tells how often
  // the providers were asked.
  const calls: [model: string, params: Readonly<Record<string, unknown>>][] = [];
  const execute = async (_provider: string, model: string, params: Readonly<Record<string, unknown>>) => {
    // Recorded before the answer is made: an answer that reads `calls.length` already counts its
    // own call.
    calls.push([model, params]);
    return answer(model, params);
  };
  const clients = createMarketDataClients(
    { execute, listProviders: () => [], missingKey: () => undefined, suppliersOf: () => [] },
    marketDataSchema.parse({}),
  );
  // Each use of `boards` has caches of its own, so a second one starts without an earlier board.
  return { reference: createReferenceData({ clients, hubBoard, clock }), clock, calls };
}
/**
 * The message names the model, which lets a test tell which of several failures reached the board.
 */
const down: Answer = (model) => Promise.reject(new Error(`${model} is down`));
const asOf = '2030-03-01T12:00:00.000Z';

test('a board is fetched once for all callers, kept for its time, and served stale when no newer one can be had', async () => {
  let fails = false;
  const { reference, clock, calls } = boards((model, params) =>
    fails ? down(model, params) : [{ date: '2030-02-28', DFF: calls.length }],
  );
  // Neither caller waits for the other, so the second finds the fetch running and gets the very
  // same object.
  const [first, second] = await Promise.all([reference.macro(), reference.macro()]);
  expect(first).toBe(second);
  // A board straight from the fetch has no `cachedAt`; only copies served later carry it.
  expect(first.meta).toEqual({ provider: 'federal_reserve', asOf, origin: 'local' });
  // One millisecond short of the 30 minutes the copy still counts. At exactly 30 minutes, after
  // the next step, it doesn't.
  await clock.advance(30 * 60_000 - 1);
  expect((await reference.macro()).meta).toEqual({ ...first.meta, cachedAt: asOf });
  expect(calls).toHaveLength(1);

  fails = true;
  await clock.advance(1);
  // A stale answer doesn't renew the stored time, so each further read asks the provider again:
  // two calls after the first read, three after the second.
  for (const count of [2, 3]) {
    expect((await reference.macro()).meta).toEqual({ ...first.meta, cachedAt: asOf, stale: true });
    expect(calls).toHaveLength(count);
  }
  fails = false;
  // The age turns negative here. Without the check for `age >= 0`, such a copy would pass as fresh
  // until the clock caught up.
  clock.set(-24 * 60 * 60_000); // a copy from the future is none
  expect((await reference.macro()).meta).not.toHaveProperty('cachedAt');
});

// The full time of this board is six hours, but an error in one cell cuts it to 30 minutes.
test('a board with a part missing is made anew within the hour', async () => {
  let failing: string | undefined = 'InterestRates';
  const { reference, clock, calls } = boards((model, params) =>
    model === failing ? down(model, params) : [{ country: 'Japan', date: '2030-02-01', value: 2 }],
  );
  await reference.globalMacro();
  failing = undefined;
  // Exactly 30 minutes end the short time, so all five measures are fetched again, not just the
  // one that failed.
  await clock.advance(30 * 60_000);
  expect(JSON.stringify(await reference.globalMacro())).not.toContain('is down');
  await clock.advance(30 * 60_000);
  await reference.globalMacro();
  // Five calls for the first board and five for the second. The third read makes none, since the
  // board is now complete and kept for the full six hours.
  expect(calls).toHaveLength(10);
});

test('what the hub has finished is not made again', async () => {
  // Every provider fails here, so the board can only have come from the hub. The hub sends back
  // the name it was asked for, which pins that name down as well.
  const { reference, calls } = boards(down, async (name) => ({ name, meta: { provider: 'x', asOf, origin: 'hub' } }));
  expect(await reference.globalMacro()).toMatchObject({ name: 'global-macro', meta: { origin: 'hub' } });
  expect(calls).toEqual([]);
});

test('movers: a list that fails is empty, and when all fail the last good board counts', async () => {
  let failing = ['EquityDiscoveryLosers'];
  // Five rows more than the limit, so that the cut to 25 shows.
  const rows = Array.from({ length: 30 }, (_, id) => ({ id }));
  const { reference, clock } = boards((model, params) => (failing.includes(model) || failing.includes('all') ? down(model, params) : rows));
  expect(await reference.movers()).toMatchObject({
    gainers: rows.slice(0, 25),
    losers: [],
    errors: { losers: expect.any(String) },
    meta: { provider: 'yfinance', origin: 'local' },
  });
  failing = ['all'];
  // Movers are kept for one minute. The next read has to fetch again, and as every list fails, the
  // earlier board comes back as stale.
  await clock.advance(60_000);
  expect(await reference.movers()).toMatchObject({ gainers: rows.slice(0, 25), meta: { stale: true } });

  // Without an earlier board the same failure gives empty lists with their errors, not a
  // rejection.
  const offline = boards((model, params) => (failing.length > 0 ? down(model, params) : rows));
  expect(await offline.reference.movers()).toMatchObject({
    gainers: [],
    undervaluedLarge: [],
    errors: { gainers: expect.any(String) },
    meta: { origin: 'local' },
  });
  // The clock hasn't moved, yet the rows arrive: the empty board was never stored.
  failing = [];
  expect(await offline.reference.movers()).toMatchObject({ gainers: rows.slice(0, 25) });
});

test('the calendar of two weeks is kept, any other is made for the asking', async () => {
  const { reference, calls } = boards((model, params) => (model === 'EquityCalendarIpo' ? down(model, params) : [{ model }]));
  // The usual window, with one of its three calls failing. It costs three calls, and the gap is
  // told in `errors`.
  const usual = await reference.calendar({ days: 14 });
  expect(usual).toMatchObject({
    earnings: [{ model: 'EquityCalendarEarnings' }],
    ipos: [],
    window: { start: '2030-03-01', end: '2030-03-15' },
    errors: { ipos: 'EquityCalendarIpo is down' },
    meta: { provider: 'fmp', origin: 'local' },
  });
  // Zero days counts as no choice and gets the stored board of two weeks, so the number of calls
  // stays at three.
  await reference.calendar({ days: 0 });
  expect(calls).toHaveLength(3);
  const week = await reference.calendar({ days: 7 });
  // Compared in full: a window made for the asking goes past both the hub and the cache, so its
  // `meta` has neither `origin` nor `cachedAt`.
  expect([week['window'], week.meta]).toEqual([
    { start: '2030-03-01', end: '2030-03-08' },
    { provider: 'fmp', asOf },
  ]);
  expect(calls).toHaveLength(6);
  // Unlike the movers, a calendar without any answer rejects, with the failure of the first call
  // in the list.
  await expect(boards(down).reference.calendar()).rejects.toThrow('EquityCalendarEarnings is down');
});

test('macro: one card a series, with inflation worked out from the price index', async () => {
  // The zero in February 2029 is there to be a base that can't be divided by; the null is there to
  // leave a series without points.
  const rows = [
    { date: '2029-01-01', CPIAUCSL: 100, PAYEMS: 150 },
    { date: '2029-02-01', CPIAUCSL: 0 },
    { date: '2030-01-01', CPIAUCSL: 103, PAYEMS: 151.5, DFF: null },
    { date: '2030-02-01', CPIAUCSL: 104 },
  ];
  const { reference, calls } = boards(() => rows);
  const cards = (await reference.macro())['cards'] as { id: string }[];
  expect(cards).toHaveLength(14);
  // February 2030 has only the zero to compare with and is left out. One point remains, so there
  // is no change to tell.
  expect(cards[5]).toMatchObject({ id: 'CPI_YOY', points: [{ date: '2030-01-01', value: expect.closeTo(3, 9) as number }], change: null });
  // 150 and 151.5 thousand become 150,000 and 151,500, a change of 1500.
  expect(cards[9]).toMatchObject({ id: 'PAYEMS', latest: 151_500, latestDate: '2030-01-01', change: 1500 });
  expect(cards[0]).toEqual({
    id: 'DFF',
    label: 'Fed Funds Rate',
    unit: 'percent',
    points: [],
    latest: null,
    latestDate: null,
    change: null,
  });
  // The inflation card's own id is not asked for, and the price index comes last, after the series
  // that have cards.
  expect(calls[0]?.[1]).toMatchObject({ start_date: '2028-03-01', symbol: expect.stringMatching(/^DFF,.*,DRTSCILM,CPIAUCSL$/) as string });
});

// The refusal carries the rows that did arrive and the ids that didn't. Both boards get the same
// one, and each puts its own labels on the ids it knows.
test('a series that is missing is named by its card, and the others are shown', async () => {
  const refused = Object.assign(new MarketDataError('refused', 'no such series'), {
    partial: { rows: [{ date: '2030-02-01', DFF: 4, total_assets: 7 }], missing: ['CPIAUCSL', 'TREAST'] },
  });
  const { reference } = boards(() => Promise.reject(refused));
  const reason = 'no such series';
  // All 14 cards are there, the one with a value first, so a missing series doesn't shorten the
  // list.
  expect(await reference.macro()).toMatchObject({
    cards: [{ id: 'DFF', latest: 4 }, ...Array.from({ length: 13 }, () => ({}))],
    errors: { 'CPI YoY': reason },
  });
  expect(await reference.fed()).toMatchObject({ cards: [{ latest: 7e6 }, {}, {}, {}, {}], errors: { 'Treasuries Held': reason } });
});

test('valuation: yields in percent, the oldest first', async () => {
  // The newest yield is given first on purpose, to show the sorting, and the PE as text, which
  // doesn't count as a number.
  const points = [
    { name: 'earnings_yield_month', date: '2030-02-01', value: 0.05 },
    { name: 'earnings_yield_month', date: '2030-01-01', value: 0.04 },
    { name: 'pe_month', date: '2030-01-01', value: '20' },
  ];
  const { reference } = boards(() => points);
  const [pe, , earnings] = (await reference.valuation())['cards'] as object[];
  expect(pe).toMatchObject({ points: [], latest: null });
  // Fractions of 0.04 and 0.05 become 4 and 5, hence the change of 1.
  expect(earnings).toMatchObject({ latest: 5, latestDate: '2030-02-01', change: 1 });
});

test('term structure: the basis is a rate of a year, and none is given for the last week', async () => {
  // One row for each case: a far expiry, the spot, an expiry within the week, and one that is
  // neither a date nor priced. They come unsorted.
  const { reference } = boards((model, params) =>
    params['symbol'] === 'ETH'
      ? down(model, params)
      : [
          { expiration: '2031-03-01', price: 110 },
          { expiration: 'PERPETUAL', price: 100 },
          { expiration: '2030-03-07', price: 101 },
          { expiration: 'soon', price: null },
        ],
  );
  expect(await reference.termStructure()).toMatchObject({
    curves: [
      {
        symbol: 'BTC',
        spot: 100,
        points: [
          { expiration: '2030-03-07', daysToExpiry: 6, annualizedBasis: null },
          { expiration: '2031-03-01', price: 110, daysToExpiry: 365, annualizedBasis: expect.closeTo(10, 1) as number },
          { expiration: 'soon', price: null, daysToExpiry: null, annualizedBasis: null },
        ],
      },
    ],
    errors: { ETH: 'DerivativesFuturesCurve is down' },
  });
  await expect(boards(down).reference.termStructure()).rejects.toThrow('DerivativesFuturesCurve is down');
});

test('global macro: the latest value of each country, and why a column is empty', async () => {
  // The newest month has no value and the oldest a misleading 9, so only the middle row may win,
  // whatever the order.
  const rows = [
    { country: 'China', date: '2030-01', value: 0.02 },
    { country: 'China', date: '2029-12', value: 9 },
    { country: 'China', date: '2030-02', value: null },
  ];
  const { reference } = boards((model, params) => (model === 'Cpi' ? down(model, params) : rows));
  const [states, china] = (await reference.globalMacro())['rows'] as object[];
  expect(china).toMatchObject({
    country: 'china',
    shortRate: { value: 2, date: '2030-01' },
    cpiYoy: { value: null, date: null, error: 'Cpi is down' },
  });
  // A country without rows has nulls but no error, as its column did answer.
  expect(states).toMatchObject({ label: 'United States', cli: { value: null, date: null } });
  // With nothing to show, the first failure in column order is thrown. The next line covers
  // answers that are all empty, where there is no failure to pass on.
  await expect(boards(down).reference.globalMacro()).rejects.toThrow('Cpi is down');
  await expect(boards(() => []).reference.globalMacro()).rejects.toThrow('OECD returned no data for any country.');
});

test('shipping: one curve a strait, by day', async () => {
  const { reference, calls } = boards((model, params) =>
    params['chokepoint'] === 'suez'
      ? [
          { date: '2030-02-02', volume: 5, vessels_total: 'many', chokepoint: 'Suez Canal' },
          { date: '2030-02-01', volume: 4, vessels_total: 3 },
          { volume: 1 },
        ]
      : down(model, params),
  );
  // The count 'many' is no number and becomes null, but the day stays because it has a date. The
  // row with no date is gone.
  const last = { date: '2030-02-02', tons: 5, vessels: null };
  expect(await reference.shipping()).toMatchObject({
    curves: [{ key: 'suez', name: 'Suez Canal', points: [{ date: '2030-02-01', tons: 4, vessels: 3 }, last], latest: last }],
    errors: { panama: 'ShippingChokepointVolume is down', 'cape of good hope': 'ShippingChokepointVolume is down' },
  });
  // Ninety days before the first of March 2030.
  expect(calls[0]?.[1]).toMatchObject({ start_date: '2029-12-01' });
});

test('fed: what answers is shown, in dollars', async () => {
  // One more than the board shows. They are all alike, so the test proves the number kept and not
  // which ones.
  const documents = Array.from({ length: 13 }, () => ({ date: '2030-01-31', title: 'Minutes' }));
  const { reference } = boards((model, params) =>
    model === 'FomcDocuments'
      ? documents
      : model === 'CentralBankHoldings'
        ? [{ date: '2030-02-27', total_assets: 7 }]
        : down(model, params),
  );
  const board = await reference.fed();
  // The dealers' two cards are missing because their call failed. The three of the balance sheet
  // stay, two of them without a value, as the row has only the total.
  expect(board).toMatchObject({
    cards: [{ id: 'WALCL', latest: 7_000_000 }, { latest: null }, {}],
    errors: { dealers: 'PrimaryDealerPositioning is down' },
  });
  expect(board['documents']).toEqual(documents.slice(1).map((document) => ({ ...document, type: '', url: '' })));
  await expect(boards(down).reference.fed()).rejects.toThrow('CentralBankHoldings is down');
});

test('the rotation of sectors is made here when the hub has none', async () => {
  const { reference } = boards(() => [{ date: '2030-02-28', close: 1 }]);
  // `asOf` is the day of the last price here, not the time of the clock as on the other boards.
  const meta = { provider: 'yfinance', asOf: '2030-02-28', origin: 'local' };
  expect(await reference.rotation()).toMatchObject({ sectors: { length: 11 }, meta });
  const finished = { meta: { ...meta, origin: 'hub' } } as const;
  // `toBe` asks for the same object: what the hub has finished is passed on without a copy or a
  // new mark.
  expect(await boards(down, async (name) => (name === 'rotation' ? finished : null)).reference.rotation()).toBe(finished);
});
