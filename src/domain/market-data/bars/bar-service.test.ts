import type { Row } from '@corvask/mercalto/provider.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { describe, expect, test } from 'vitest';
import { makeBars } from '#test/bar-series.ts';
import type { SymbolSearchResult } from '../symbol-search/symbol-search.ts';
import type { BarRef, BarWindow } from './bar.ts';
import { createBarService, type BarServiceNeeds } from './bar-service.ts';

/** A Wednesday. */
const clock = manualClock(Date.parse('2024-05-15T12:00:00Z'));
const equity = { assetClass: 'equity', symbol: 'AAPL' } as const;

interface Sources extends Partial<BarServiceNeeds> {
  /** What every vendor answers. */
  rows?: object[];
  /** The bars of each trading account. */
  accounts?: Record<string, object[]>;
}

function service({ rows = [], accounts = {}, ...others }: Sources = {}) {
  const requests: object[] = [];
  const warnings: string[] = [];
  const read = (client: string) => async (request?: object) => {
    requests.push({ client, ...request });
    return rows as Row[];
  };
  const account = (bars: object[]) => ({
    getHistorical: async (query: object, params: object) => {
      requests.push({ ...query, ...params });
      return bars as never[];
    },
    getContractDetails: async ({ nerithId = '' }) =>
      nerithId.endsWith('VOD') ? ({ contract: { secType: 'STK', currency: 'GBP', multiplier: '0.01' } } as never) : null,
  });
  const bars = createBarService({
    searchSymbols: async () => [],
    utaManager: {
      get: async (id) => (Object.hasOwn(accounts, id) ? account(accounts[id]!) : undefined),
      getBarCapabilities: async () => new Map(Object.keys(accounts).map((id) => [id, 'realtime'])),
      searchContracts: async () => [],
    },
    clients: {
      equity: { getHistorical: read('equity') },
      crypto: { getHistorical: read('crypto') },
      currency: { getHistorical: read('currency') },
      commodity: { getSpotPrices: read('commodity') },
    },
    isVendor: (name) => name === 'yfinance',
    vendorProviders: { equity: 'yfinance', crypto: 'other', currency: 'yfinance', commodity: 'yfinance' },
    clock,
    log: { warn: (line: string) => warnings.push(line) },
    ...others,
  });
  return { ...bars, requests, warnings };
}

const silent = () => new Promise<never>(() => undefined);
const fails = () => Promise.reject(new Error('RATE_LIMITED: wait'));

describe('a request', () => {
  const day = 'must be a valid YYYY-MM-DD date';
  test.for<[ref: BarRef, window: BarWindow, message: string]>([
    [equity, { interval: '2h' }, 'Unsupported bar interval: 2h'],
    [{ ...equity, assetClass: 'bond' }, { interval: '1d', count: 0 }, 'Unsupported asset class: bond'],
    [equity, { interval: '1d', count: 0, start: 'x' }, 'count must be an integer between 1 and 5000'],
    [equity, { interval: '1d', count: NaN }, 'count must be an integer between 1 and 5000'],
    [equity, { interval: '1d', start: '2024-02-30', end: 'x' }, `start ${day}`],
    [equity, { interval: '1d', end: '2024-2-3' }, `end ${day}`],
    [equity, { interval: '1d', asOf: '2024/02/03' }, `asOf ${day}`],
    [equity, { interval: '1d', end: '2024-02-03', asOf: '2024-02-04' }, 'end and asOf must agree'],
    [equity, { interval: '1d', start: '2024-02-05', asOf: '2024-02-04' }, 'start must not follow end'],
    [{ barId: '|AAPL' }, { interval: '1d' }, 'Invalid barId "|AAPL" (expected "sourceId|nativeSymbol")'],
    [
      { barId: 'yfinance|AAPL' },
      { interval: '1d' },
      'Cannot uniquely resolve asset class for "yfinance|AAPL". Use market search-bars and an exact barId, or pass assetClass explicitly.',
    ],
    [equity, { interval: '4h' }, 'yfinance does not supply 4h bars; request 1h and aggregate locally, or choose a source supporting 4h'],
    [{ barId: 'fmp|AAPL', assetClass: 'equity' }, { interval: '1w' }, 'fmp does not supply 1w bars; request 1d and aggregate locally'],
    [
      equity,
      { interval: '1m', start: '2024-05-07' },
      'yfinance 1m history is limited to recent 7 days; choose a later window, daily bars, or another source',
    ],
    [
      equity,
      { interval: '1h', end: '2022-05-16' },
      'yfinance 1h history is limited to recent 729 days; choose a later window, daily bars, or another source',
    ],
    [
      { symbol: 'gold', assetClass: 'commodity' },
      { interval: '1h' },
      'Commodity vendor bars support only 1d; choose an explicit broker source for other intervals',
    ],
  ])('for %j in %j fails', async ([ref, window, message]) => {
    const bars = service();
    await expect(bars.getBars(ref, window)).rejects.toThrow(new Error(message));
    expect(bars.requests).toEqual([]);
  });

  test.for<[ref: BarRef, window: BarWindow, request: object]>([
    [equity, { interval: '1d' }, { client: 'equity', interval: '1d', start_date: '2022-05-16', provider: 'yfinance', symbol: 'AAPL' }],
    [equity, { interval: '1d', count: 300, asOf: '2024-05-01' }, { start_date: '2023-01-02', end_date: '2024-05-01' }],
    [equity, { interval: '1d', count: 10, start: '2020-01-01' }, { start_date: '2020-01-01' }],
    [equity, { interval: '1m', count: 5000 }, { start_date: '2024-05-08' }],
    [equity, { interval: '1m', count: 1 }, { start_date: '2024-05-08' }],
    [{ symbol: 'BTCUSD', assetClass: 'crypto' }, { interval: '5m' }, { client: 'crypto', provider: 'other', start_date: '2023-12-17' }],
    [{ symbol: 'btc', assetClass: 'crypto' }, { interval: '1d' }, { symbol: 'BTC-USD' }],
    [{ symbol: 'PEPE', assetClass: 'crypto' }, { interval: '1d' }, { symbol: 'PEPE-USD' }],
    [{ symbol: 'PEPE24478-USD', assetClass: 'crypto' }, { interval: '1d' }, { symbol: 'PEPE24478-USD' }],
    [{ symbol: 'EUR/USD', assetClass: 'currency' }, { interval: '1d' }, { symbol: 'EURUSD=X' }],
    [{ symbol: 'BTC', assetClass: 'equity' }, { interval: '1d' }, { symbol: 'BTC' }],
    [{ symbol: 'COKE', assetClass: 'equity' }, { interval: '1d' }, { symbol: 'COKE' }],
    [{ symbol: 'TRX', assetClass: 'crypto' }, { interval: '1d' }, { symbol: 'TRX-USD' }],
    [{ symbol: 'Google', assetClass: 'equity' }, { interval: '1d' }, { symbol: 'GOOGL' }],
    [{ barId: 'v|a|b', assetClass: 'currency' }, { interval: '4h' }, { client: 'currency', provider: 'v', symbol: 'a|b' }],
    [{ symbol: 'gold', assetClass: 'commodity' }, { interval: '1d' }, { client: 'commodity', symbol: 'gold' }],
  ])('for %j in %j asks a vendor', async ([ref, window, request]) => {
    const bars = service();
    await bars.getBars(ref, window);
    expect(bars.requests).toEqual([expect.objectContaining(request)]);
  });

  test.for<[window: BarWindow, request: object]>([
    [{ interval: '1h' }, { interval: '1h', limit: 5001 }],
    [
      { interval: '1d', count: 10 },
      { interval: '1d', start: new Date('2024-04-24'), limit: 10 },
    ],
    [
      { interval: '1d', count: 10, start: '2024-05-01', asOf: '2024-05-03' },
      { interval: '1d', start: new Date('2024-05-01'), end: new Date('2024-05-03T23:59:59.999Z'), limit: 10 },
    ],
  ])('in %j asks an account', async ([window, request]) => {
    const bars = service({ accounts: { paper: [] } });
    await bars.getBars({ barId: 'paper|AAPL' }, window);
    expect(bars.requests).toEqual([{ nerithId: 'paper|AAPL', ...request }]);
  });

  test('to a vendor does not wait for the trading accounts', async () => {
    const bars = service({ utaManager: { get: silent, getBarCapabilities: silent, searchContracts: silent } });
    await bars.getBars({ barId: 'yfinance|AAPL', assetClass: 'equity' }, { interval: '1d' });
    expect(bars.requests).toMatchObject([{ provider: 'yfinance', symbol: 'AAPL' }]);
  });

  test('to an account without bars, or to a source that fails, says so', async () => {
    const account = { getHistorical: async () => [], getContractDetails: async () => null };
    const utaManager = { get: async () => account, getBarCapabilities: async () => new Map(), searchContracts: async () => [] };
    await expect(service({ utaManager }).getBars({ barId: 'paper|AAPL' }, { interval: '1d' })).rejects.toThrow(
      'UTA source "paper" does not advertise historical-bar support.',
    );
    const clients = {
      equity: { getHistorical: fails },
      crypto: { getHistorical: fails },
      currency: { getHistorical: fails },
      commodity: { getSpotPrices: fails },
    };
    await expect(service({ clients }).getBars(equity, { interval: '1d' })).rejects.toThrow('RATE_LIMITED: wait');
  });
});

describe('the bars', () => {
  test('of a vendor are its own rows, whole and inside the window, the newest last', async () => {
    const rows = makeBars([{ close: 1 }, { close: 2 }, { close: 3 }, { close: 4 }, { close: NaN }, { close: 6 }]).map((row) => ({
      ...row,
      split: 1,
    }));
    const inPence = rows.map((row) => ({ ...row, currency: 'GBp' }));
    const bars = service({ rows: [...inPence, { date: null, close: 7 }].toReversed() });
    const answer = await bars.getBars(equity, { interval: '1d', start: '2024-01-02', end: '2024-01-05', count: 2 });
    expect(answer).toEqual({
      bars: [rows[2], rows[3]],
      meta: {
        symbol: 'AAPL',
        from: '2024-01-03',
        to: '2024-01-04',
        bars: 2,
        currency: 'pence',
        quality: expect.objectContaining({ inspectedRows: 4, excludedRows: 1, latestExcludedRecordAt: '2024-01-05' }),
        interval: '1d',
        limit: 5000,
        truncatedRows: 0,
        source: 'vendor',
        sourceId: 'yfinance',
        barId: 'yfinance|AAPL',
        provider: 'yfinance',
        barCapability: 'delayed',
        asOf: '2024-01-05',
        isLatestActual: false,
        staleTradingDays: 1,
        freshness: expect.objectContaining({ historical: true, latestRecordAt: '2024-01-04' }),
      },
    });
  });

  test('of an account tell their money: a share in London may cost pence', async () => {
    const bar = { timestamp: '2024-05-14T00:00:00Z', open: '72', high: '73', low: '71', close: '72.5', volume: '1' };
    const { bars, meta } = await service({ accounts: { paper: [bar] } }).getBars({ barId: 'paper|VOD' }, { interval: '1d' });
    expect([meta.currency, bars]).toEqual(['pence', [{ date: '2024-05-14', open: 72, high: 73, low: 71, close: 72.5, volume: 1 }]]);
  });

  test('of an account become numbers; a missing price is not 0', async () => {
    const bar = { timestamp: '2024-05-14T13:30:00+02:00', open: '1.5', high: '2', low: '1', close: '1.75', volume: '' };
    const bars = service({ accounts: { paper: [bar, { ...bar, close: '' }, { ...bar, timestamp: null }] } });
    const hourly = await bars.getBars({ barId: 'paper|X:Y' }, { interval: '1h' });
    expect(hourly.bars).toEqual([{ date: '2024-05-14T11:30:00.000Z', open: 1.5, high: 2, low: 1, close: 1.75, volume: null }]);
    expect(hourly.meta).toMatchObject({
      symbol: 'X:Y',
      source: 'uta',
      sourceId: 'paper',
      barCapability: 'realtime',
      quality: { excludedRows: 1 },
    });
    expect((await bars.getBars({ barId: 'paper|X' }, { interval: '1d' })).bars).toMatchObject([{ date: '2024-05-14' }]);
  });

  test('are 5000 at most, and the answer says how many were left out', async () => {
    const rows = makeBars(Array.from({ length: 5003 }, (_, i) => ({ close: i })));
    const bars = service({ rows });
    const answer = await bars.getBars({ barId: 'v|X', assetClass: 'equity' }, { interval: '1d' });
    expect([answer.bars.length, answer.bars[0]?.close, answer.meta.truncatedRows]).toEqual([5000, 3, 3]);
    expect(bars.warnings).toEqual(['[bar-service] result 5003 bars exceeds MAX_BARS=5000; keeping most recent']);
  });

  test('may be none', async () => {
    const { meta } = await service({ rows: [{ date: '2024-05-14', close: 1 }] }).getBars(equity, { interval: '1d' });
    expect(meta).toMatchObject({ from: '', to: '', bars: 0, quality: { excludedRows: 1 }, freshness: { delay: { basis: 'no_records' } } });
    expect(meta).not.toHaveProperty('asOf');
  });
});

// The weeks from Monday the 29 April, 6 and 13 May 2024; today is Wednesday the 15th.
test.for([
  ['equity', undefined, '2024-05-13'],
  ['equity', '2024-05-15', '2024-05-13'],
  ['equity', '2024-05-14', '2024-05-06'],
  ['equity', '2024-05-10', '2024-05-06'],
  ['equity', '2024-05-09', '2024-04-29'],
  ['crypto', '2024-05-11', '2024-04-29'],
  ['crypto', '2024-05-12', '2024-05-06'],
] as const)('weekly bars of %s up to %s end with the week of %s: a bar knows its whole week', async ([assetClass, end, latest]) => {
  const weeks = ['2024-04-29', '2024-05-06', '2024-05-13'].map((date) => ({ date, close: 1 }));
  const atVendor = await service({ rows: makeBars(weeks) }).getBars({ barId: 'v|X', assetClass }, { interval: '1w', end });
  expect(atVendor.meta.to).toBe(latest);
  const wire = makeBars(weeks).map(({ date, ...prices }) => ({ timestamp: `${date}T00:00:00Z`, ...prices }));
  const account = service({ accounts: { paper: wire } });
  expect((await account.getBars({ barId: 'paper|X', assetClass }, { interval: '1w', end, count: 1 })).meta.to).toBe(latest);
  expect(account.requests).toMatchObject([{ limit: 2 }]);
});

describe('the asset class of a vendor symbol', () => {
  test.for([
    ['BRK.B', ['BRK.B', 'BRK']],
    ['BTCUSD', ['BTCUSD', 'BTC']],
    ['BHP.AX', ['BHP.AX', 'BHP']],
    ['EURUSD=X', ['EURUSD=X']],
    ['AAA-BBB/CCC.DDD', ['AAA-BBB/CCC.DDD', 'AAA', 'BBB', 'CCC']],
  ] as const)('%s is looked up', async ([symbol, queries]) => {
    const asked: string[] = [];
    const hits: SymbolSearchResult[] = [
      { assetClass: 'crypto', symbol, sourceId: 'v' },
      { assetClass: 'equity', symbol: symbol.toLowerCase(), sourceId: 'v' },
      { assetClass: 'equity', symbol },
    ];
    const searchSymbols = async (query: string) => {
      asked.push(query);
      return hits;
    };
    const bars = service({ searchSymbols });
    await bars.getBars({ barId: `v|${symbol}` }, { interval: '1d' });
    expect(bars.requests).toMatchObject([{ client: 'crypto', symbol }]);
    expect(asked).toEqual(queries);
  });

  test('is known by the symbol of a future, too', async () => {
    const hits: SymbolSearchResult[] = [{ assetClass: 'commodity', id: 'copper', aliases: ['HG=F'], sourceId: 'v' }];
    const bars = service({ searchSymbols: async () => hits });
    await bars.getBars({ barId: 'v|HG=F' }, { interval: '1d' });
    expect(bars.requests).toMatchObject([{ client: 'commodity', symbol: 'HG=F' }]);
  });

  test('must be the only one', async () => {
    const hits = (['crypto', 'equity'] as const).map((assetClass) => ({ assetClass, id: 'X', sourceId: 'v' }));
    const searchSymbols = async () => hits;
    await expect(service({ searchSymbols }).getBars({ barId: 'v|X' }, { interval: '1d' })).rejects.toThrow('Cannot uniquely resolve');
  });
});

const contract = (id: string, symbol: string, more = {}) => ({
  source: id.split('|')[0]!,
  contract: { nerithId: id, symbol, ...more },
});

describe('a search', () => {
  const needs = {
    searchSymbols: async (): Promise<SymbolSearchResult[]> => [
      { assetClass: 'equity', symbol: 'AAPLX', name: 'Apple something' },
      { assetClass: 'equity', symbol: 'AAPL', name: 'Apple Inc.' },
      { assetClass: 'crypto', id: 'AAPL' },
      { assetClass: 'equity', symbol: ' ' },
    ],
    utaManager: {
      get: async () => undefined,
      searchContracts: async () => [
        contract('live|AAPL:PERP', 'AAPL', { secType: 'CRYPTO_PERP' }),
        contract('live|AAPL', 'AAPL', { secType: 'stk' }),
        contract('sim|AAPL', 'AAPL', { secType: 'BOND' }),
        contract('yfinance|AAPL', 'AAPL'),
        contract('dumb|AAPL', 'AAPL'),
        contract('live|-1', 'AAPL'),
        { source: 'live', contract: { symbol: 'AAPL' } },
      ],
      getBarCapabilities: async () => new Map(Object.entries({ live: 'realtime', sim: 'simulated', yfinance: 'realtime' })),
    },
  };

  test('puts the best match first, then derivatives last, then the freshest; made-up prices come last', async () => {
    const { candidates: found } = await service(needs).searchBarSources(' aapl ');
    expect(found.map(({ barId, assetClass, barCapability }) => [barId, assetClass, barCapability])).toEqual([
      ['live|AAPL', 'equity', 'realtime'],
      ['yfinance|AAPL', 'equity', 'delayed'],
      ['other|AAPL', 'crypto', undefined],
      ['sim|AAPL', 'unknown', 'simulated'],
      ['live|AAPL:PERP', 'crypto', 'realtime'],
      ['yfinance|AAPLX', 'equity', 'delayed'],
    ]);
    expect(found.map(({ label }) => label)).toEqual(
      expect.arrayContaining(['AAPL (live) · realtime', 'AAPL · Apple Inc. (yfinance) · delayed', 'AAPL (other)']),
    );
  });

  test.for([
    [0, 1],
    [2.9, 2],
    [NaN, 6],
    [undefined, 6],
  ])('for %s gives %i', async ([limit, count]) =>
    expect((await service(needs).searchBarSources('aapl', { limit })).candidates).toHaveLength(count!),
  );

  const paper = { ...needs.utaManager, searchContracts: async () => [contract('sim|AAPL', 'AAPL')] };
  const noAccounts = { ...needs.utaManager, getBarCapabilities: fails, searchContracts: fails };
  test.for<[what: string, changed: Partial<typeof needs>, count: number, isTold: boolean]>([
    ['the vendors', { searchSymbols: fails }, 4, false],
    ['the accounts', { utaManager: noAccounts }, 3, false],
    ['the vendors beside a paper account', { searchSymbols: fails, utaManager: paper }, 1, true],
    ['the accounts where vendors know nothing', { searchSymbols: async () => [], utaManager: noAccounts }, 0, true],
    ['everything', { searchSymbols: fails, utaManager: noAccounts }, 0, true],
  ])('goes on without %s', async ([, changed, count, isTold]) => {
    const { candidates, failure } = await service({ ...needs, ...changed }).searchBarSources('aapl');
    expect([candidates.length, failure !== undefined]).toEqual([count, isTold]);
  });
});
