/*
 * Leads FxService through its sources one after the other: the built-in table, a hub on a local
 * HTTP server, a vendor given as a function, and a file left by an earlier start. A manual clock
 * moves past the times for which rates are kept. The steps within a test build on each other,
 * since each finds the memory that the ones before it have filled.
 */
import { readFile } from 'node:fs/promises';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { FxService, type SDKCurrencyClient } from './fx-service.ts';

const minute = 60_000;

test('without anybody to ask, the built-in rates count, and a warning is written once', async () => {
  const warnings: string[] = [];
  const fx = new FxService({ warn: (line) => warnings.push(line) });
  expect(await fx.getRate('usd')).toMatchObject({ rate: 1, source: 'live' });
  // Asked twice, so that the list of warnings below proves that the second call is silent.
  for (const _ of [1, 2]) expect(await fx.getRate('eur')).toEqual({ rate: 1.08, source: 'default', updatedAt: '2026-04-08' });
  expect(await fx.convertToUsd('100', 'XYZ')).toEqual({
    usd: '100',
    fxWarning: 'XYZ: using default rate 1 (last updated 1970-01-01)',
  });
  // Zero is answered before a rate is looked up, which is why no warning for GBP appears below.
  expect(await fx.convertToUsd('0.0', 'GBP')).toEqual({ usd: '0' });
  expect(warnings).toEqual([
    'FxService: using default rate for EUR/USD = 1.08 (from 2026-04-08)',
    'FxService: unknown currency "XYZ", defaulting to 1:1 USD',
  ]);
  await expect(fx.convertToUsd('NaN', 'EUR')).rejects.toThrow('[DecimalError]');
});

test('the hub is asked once for all currencies, the vendor for those it lacks', async () => {
  const clock = manualClock();
  // One row in lower case, one without a date and one with a negative rate, which must be dropped
  // without harm to the others.
  let answer: unknown = { counter: 'USD', rates: { eur: { rate: 1.5, updatedAt: 'today' }, GBP: { rate: 2 }, JPY: { rate: -1 } } };
  const hubCalls: string[] = [];
  const vendorCalls: unknown[] = [];
  await using hub = await httpPeer((request, response) => {
    hubCalls.push(request.url ?? '');
    response.end(JSON.stringify(answer));
  });
  const getSnapshots = async (params: Record<string, unknown>) => {
    vendorCalls.push(params['base']);
    // Reads a constant that is declared further down. That works because the function is first
    // called after it is set.
    if (clock.now() > start + 5 * minute) throw new Error('down');
    // The EUR row comes first and must be passed over, and "usd" must match in spite of its case.
    return [
      { counter_currency: 'EUR', last_rate: 9 },
      { counter_currency: 'usd', last_rate: 0.03 },
    ];
  };
  const start = clock.now();
  // The two slashes at the end must not show up in the path that the hub receives.
  const fx = new FxService({ clock, currencyClient: { getSnapshots }, hub: { enabled: true, baseUrl: `${hub.url}//` } });
  const rateOf = async (code: string) => {
    const { rate, source, stale } = await fx.getRate(code);
    return [rate, source, ...(stale ? ['stale'] : [])];
  };

  expect(await fx.convertToUsd('0.1', 'EUR')).toEqual({ usd: '0.15' });
  expect([await rateOf('GBP'), await rateOf('TWD'), await rateOf('TWD')]).toEqual([
    [2, 'live'],
    [0.03, 'live'],
    [0.03, 'live'],
  ]);
  // EUR, GBP and TWD shared one hub request. The second TWD came from memory, so the vendor was
  // asked once.
  expect([hubCalls, vendorCalls]).toEqual([['/api/data/fx-rates'], ['TWD']]);

  // Six minutes outlast the five of the memory but not the thirty of the hub's table. The table
  // has no TWD and the vendor now throws, so the expired rate is given.
  await clock.advance(6 * minute);
  expect(await rateOf('TWD')).toEqual([0.03, 'cached', 'stale']);

  await clock.advance(30 * minute);
  answer = { counter: 'EUR', rates: { EUR: { rate: 1 } } }; // counts as no answer, so the old table serves on
  expect([await rateOf('EUR'), await rateOf('GBP')]).toEqual([
    [1.5, 'live'],
    [2, 'live'],
  ]);
  // The request for EUR failed, and GBP followed within the minute in which the hub is left alone,
  // so only one request was added.
  expect(hubCalls).toHaveLength(2);
  // Long enough for the hub to be asked again and for the EUR rate, remembered anew a moment ago,
  // to expire.
  await clock.advance(minute + 5 * minute);
  answer = { counter: 'USD', rates: { EUR: { rate: 3 } } };
  expect(await rateOf('EUR')).toEqual([3, 'live']);
});

test('a rate that cannot be is not taken, and an old one is told', async () => {
  const clock = manualClock();
  let isUp = true;
  const getSnapshots = async ({ base }: Record<string, unknown>) => {
    if (!isUp) throw new Error('down');
    return [{ counter_currency: 'USD', last_rate: base === 'JPY' ? 149.2 : 1.1 }]; // yen for a dollar, the wrong way round
  };
  const fx = new FxService({ clock, currencyClient: { getSnapshots }, warn: () => undefined });
  // 149.2 is about 22,000 times the built-in 0.0067, far beyond the factor of 10, so the built-in
  // rate is used.
  expect(await fx.getRate('JPY')).toMatchObject({ rate: 0.0067, source: 'default' });
  expect(await fx.convertToUsd('10', 'EUR')).toEqual({ usd: '11' });
  // Taken before the clock moves, as the warning must name the day on which the rate was read.
  const day = new Date(clock.now()).toISOString().slice(0, 10);
  isUp = false;
  // After three days the rate is expired but within the five days allowed, so there is no warning.
  // Three more days bring it to six.
  await clock.advance(3 * 24 * 60 * minute);
  expect(await fx.convertToUsd('10', 'EUR')).toEqual({ usd: '11' });
  await clock.advance(3 * 24 * 60 * minute);
  expect(await fx.convertToUsd('10', 'EUR')).toEqual({ usd: '11', fxWarning: `EUR: using the rate 1.1 of ${day}` });
});

test('after a start without a network, the last rates count', async () => {
  await using home = await tempHome();
  const clock = manualClock();
  // Two services on the same file play two runs of the program, with nothing shared in memory.
  const start = (getSnapshots: SDKCurrencyClient['getSnapshots']) =>
    new FxService({ clock, currencyClient: { getSnapshots }, file: home.path('rates.json'), warn: () => undefined });
  const online = start(async ({ base }) => [{ counter_currency: 'USD', last_rate: base === 'EUR' ? 1.2 : 0.03 }]);
  await Promise.all([online.getRate('EUR'), online.getRate('TWD')]);
  // getRate does not wait for the file to be written, so the test polls until both rates are in
  // it.
  await expect.poll(async () => (await readFile(home.path('rates.json'), 'utf8').catch(() => '')).match(/0\.03|1\.2/g)).toHaveLength(2);
  const day = new Date(clock.now()).toISOString().slice(0, 10);
  await clock.advance(6 * 24 * 60 * minute);

  const offline = start(() => Promise.reject(new Error('offline')));
  expect(await offline.getRate('TWD')).toMatchObject({ rate: 0.03, source: 'cached', stale: true, isOld: true });
  expect(await offline.convertToUsd('100', 'EUR')).toEqual({ usd: '120', fxWarning: `EUR: using the rate 1.2 of ${day}` });
  // GBP was never asked for while online, so the file has nothing for it.
  expect(await offline.getRate('GBP')).toMatchObject({ source: 'default' });
});
