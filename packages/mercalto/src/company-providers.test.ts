// The providers of companies, funds and indices, against the forms that their documents show.
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { peerFetch, type PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { expect, test } from 'vitest';
import { createExecutor } from './executor.ts';

/**
 * Handed over with every call, whichever provider is asked.
 */
const keys = { fmp_api_key: 'fmp-key', econdb_api_key: 'econdb-key', intrinio_api_key: 'intrinio-key' };

/**
 * An executor whose network is the given function, and the list of requests that reached it. Each
 * call builds a new one, so requests don't mix between peers.
 */
function peer(answer: (request: PeerRequest) => unknown) {
  const { fetch, requests } = peerFetch(answer);
  // Months count from 0 here, so this is 25 December 2026. The calendars that are asked without
  // dates start on this day and end on 8 January 2027.
  const { execute } = createExecutor({ fetch, clock: manualClock(Date.UTC(2026, 11, 25)) });
  return { ask: (provider: string, model: string, params = {}) => execute(provider, model, params, keys), requests };
}

// Each case has the model, its parameters, the expected address, a record as the peer sends it and
// the row that should come out. Together they fix that nulls and empty texts vanish, that
// percentages become fractions (4 to 0.04, '50.00 %' to 0.5), and that a field without a name of
// ours passes through, as `cashRatio` does once its "TTM" is cut off.
test.for<[model: string, params: object, path: string, record: object, row: object]>([
  [
    'EquityCalendarEarnings',
    {},
    '/stable/earnings-calendar?from=2026-12-25&to=2027-01-08',
    { symbol: 'A', date: '2026-12-28', epsActual: null, epsEstimated: 1.5 },
    { symbol: 'A', date: '2026-12-28', eps_estimated: 1.5 },
  ],
  [
    'EquityCalendarIpo',
    { start_date: '2026-12-01', end_date: '2026-12-31' },
    '/stable/ipos-calendar?from=2026-12-01&to=2026-12-31',
    { symbol: 'N', date: '2026-12-28', company: 'New', actions: 'Expected', shares: null },
    { symbol: 'N', date: '2026-12-28', name: 'New', status: 'Expected' },
  ],
  [
    'EquityCalendarDividend',
    {},
    '/stable/dividends-calendar?from=2026-12-25&to=2027-01-08',
    { symbol: 'D', date: '2026-12-28', declarationDate: '', dividend: 0.25, yield: 4 },
    { symbol: 'D', date: '2026-12-28', ex_dividend_date: '2026-12-28', amount: 0.25, dividend_yield: 0.04 },
  ],
  [
    'EquityFundamentalRatios',
    { symbol: 'A', ttm: 'only' },
    '/stable/ratios-ttm?symbol=A',
    { symbol: 'A', netProfitMarginTTM: 0.2, cashRatioTTM: 3 },
    { symbol: 'A', period: 'TTM', profit_margin: 0.2, cashRatio: 3 },
  ],
  [
    'EquityOwnershipInsiderTrading',
    { symbol: 'A' },
    '/stable/insider-trading/search?symbol=A&page=0&limit=20',
    { reportingName: 'Ann', securitiesTransacted: 5 },
    { symbol: 'A', owner_name: 'Ann', shares: 5 },
  ],
  ['EtfHoldings', { symbol: 'X' }, '/stable/etf/holdings?symbol=X', { asset: 'A', weightPercentage: 7 }, { symbol: 'A', weight: 0.07 }],
  [
    'EtfSectors',
    { symbol: 'X' },
    '/stable/etf/sector-weightings?symbol=X',
    { sector: 'Energy', weightPercentage: '50.00 %' },
    { sector: 'Energy', weight: 0.5 },
  ],
])('fmp answers %s', async ([model, params, path, record, row]) => {
  const { ask, requests } = peer(() => [record]);
  // `toEqual` overlooks undefined fields but not null ones, so a null that got through would fail
  // here.
  expect(await ask('fmp', model, params)).toEqual([row]);
  // Comparing the whole list also proves that one request was enough.
  expect(requests.map(({ url }) => url.pathname + url.search)).toEqual([`${path}&apikey=fmp-key`]);
});

// The peer encodes the span it was asked for in its row, `date` as the first day and `symbol` as
// the last, so the rows show how the calendar was cut.
test('a long or crowded calendar is asked for in parts, and no day is left out or asked twice', async () => {
  const { ask, requests } = peer(({ url }) => {
    const [from, to] = [url.searchParams.get('from') ?? '', url.searchParams.get('to') ?? ''];
    // A span that holds all of 10 to 20 March counts as crowded and gets 3000 rows. Dates in this
    // form can be compared as text.
    return from <= '2026-03-10' && to >= '2026-03-20' ? Array.from({ length: 3000 }, () => ({ date: from })) : [{ date: from, symbol: to }];
  });
  const rows = await ask('fmp', 'EquityCalendarEarnings', { start_date: '2026-01-01', end_date: '2026-07-31' });
  const spans = rows.map(({ date, symbol }) => [date, symbol] as [string, string]).toSorted(([a], [b]) => a.localeCompare(b));
  expect([spans[0]?.[0], spans.at(-1)?.[1]]).toEqual(['2026-01-01', '2026-07-31']);
  // Each span has to start exactly one day, 86,400,000 ms, after the one before it ends: less
  // would be a day asked twice, more a day left out.
  for (const [index, [from]] of spans.entries()) {
    if (index > 0) expect(Date.parse(from) - Date.parse(spans[index - 1]![1])).toBe(86_400_000);
  }
  // A span that was kept gave one row, so the surplus requests are the crowded ones whose answers
  // were replaced by smaller parts.
  expect(requests.length).toBeGreaterThan(rows.length);
});

/**
 * A function, since the body of a `Response` can be read just once and several requests may be
 * refused.
 */
const refusal = () => Response.json({ 'Error Message': 'Your plan lacks this' }, { status: 402 });

test('ratios of one kind are answered when the plan has no others, and a refusal names its reason', async () => {
  const { ask } = peer(({ url }) => (url.pathname.endsWith('ttm') ? [{ symbol: 'A' }] : refusal()));
  // With 'include' both kinds are asked for; the refusal of the other kind is passed over because
  // the TTM one answered.
  expect(await ask('fmp', 'EquityFundamentalRatios', { symbol: 'A', ttm: 'include' })).toEqual([{ symbol: 'A', period: 'TTM' }]);
  // Here nothing else answered, so the refusal comes through with its status and reason.
  await expect(ask('fmp', 'EquityFundamentalRatios', { symbol: 'A' })).rejects.toThrow('fmp answered 402: Your plan lacks this');
  // This refusal comes with a successful status, so the message has no number.
  await expect(peer(() => ({ 'Error Message': 'Limit reached' })).ask('fmp', 'EquityCalendarIpo')).rejects.toThrow(
    'fmp answered: Limit reached',
  );
  // An empty list of holdings is an error, not an empty result.
  await expect(peer(() => []).ask('fmp', 'EtfHoldings', { symbol: 'X' })).rejects.toThrow('fmp has no holdings of X');
});

// Worked out: -5/50 = -0.1, -5/20 = -0.25, 30/10 = 3, (30-5)/10 = 2.5 and 6/2 = 3. Dividends were
// paid out of a loss, so no payout ratio is expected.
test('yfinance computes ratios from the lines of the statements, and leaves out what means nothing', async () => {
  const lines = {
    NetIncome: -5,
    TotalRevenue: 50,
    StockholdersEquity: 20,
    CurrentAssets: 30,
    CurrentLiabilities: 10,
    Inventory: 5,
    EBIT: 6,
    InterestExpense: 2,
  };
  // Each line of the statements is a series of its own, under a key that repeats its type, such as
  // `annualEBIT`.
  const result = Object.entries({ ...lines, CashDividendsPaid: -1 }).map(([line, raw]) => ({
    meta: { type: [`annual${line}`] },
    [`annual${line}`]: [{ asOfDate: '2025-12-31', currencyCode: 'USD', reportedValue: { raw } }],
  }));
  const { ask, requests } = peer(() => ({ timeseries: { result } }));
  expect(await ask('yfinance', 'EquityFundamentalRatios', { symbol: 'A' })).toEqual([
    {
      symbol: 'A',
      period_ending: '2025-12-31',
      currency: 'USD',
      profit_margin: -0.1,
      return_on_equity: -0.25,
      current_ratio: 3,
      quick_ratio: 2.5,
      interest_coverage: 3,
    },
  ]);
  // All lines have to be asked for together, not one by one.
  expect(requests).toHaveLength(1);
});

test('the indices of cboe are found by every word, an exact symbol first', async () => {
  const { ask, requests } = peer(() => ({}));
  expect((await ask('cboe', 'IndexSearch', { query: 'VIX' }))[0]).toMatchObject({ symbol: '^VIX' });
  // Many indices match "volatility" but one has "gold" too, so every word must count.
  expect(await ask('cboe', 'IndexSearch', { query: 'gold volatility' })).toMatchObject([{ symbol: '^GVZ' }]);
  expect(await ask('bls', 'BlsSearch', { query: 'Inflation gasoline' })).toMatchObject([{ symbol: 'CUUR0000SETB01' }]);
  // Both searches read lists in the code, so nothing may reach the network.
  expect(requests).toEqual([]);
});

test('keys of econdb and intrinio are sent beside the address', async () => {
  const { ask, requests } = peer(({ url }) =>
    url.host === 'www.econdb.com'
      ? { results: [{ dataset: 'CPI', description: 'Prices' }] }
      : { securities: [{ ticker: 'AAPLW', name: 'Apple W' }, { ticker: null }, { ticker: 'AAPL', name: 'Apple', currency: 'USD' }] },
  );
  expect(await ask('econdb', 'AvailableIndicators')).toEqual([{ symbol: 'CPI', name: 'Prices' }]);
  // The peer sends AAPLW first and one security without a ticker: the exact match has to move up
  // and the nameless one to go.
  expect(await ask('intrinio', 'EquitySearch', { query: 'AAPL', limit: 3 })).toMatchObject([{ symbol: 'AAPL' }, { symbol: 'AAPLW' }]);
  // In the order of the calls above; the two services want different words before the key.
  expect(requests.map(({ headers }) => headers.get('authorization'))).toEqual(['Token econdb-key', 'Bearer intrinio-key']);
  const refused = peer(() => Response.json({ detail: 'Invalid token.' }, { status: 401 }));
  await expect(refused.ask('econdb', 'AvailableIndicators')).rejects.toThrow('econdb answered 401: Invalid token.');
});

// `isOpen` switches the second exchange on halfway through, while the executor stays the same and
// keeps what it has learnt.
test('twse finds shares of both exchanges, and those of one while the other is silent', async () => {
  let isOpen = false;
  const answers: Record<string, object> = {
    STOCK_DAY_ALL: { Code: '2330', Name: '台積電' },
    BWIBBU_ALL: { Code: '2330', PEratio: '-', DividendYield: '0.95', PBratio: '10.17' },
    t187ap03_L: { 公司代號: '2330', 公司名稱: '台灣積體電路製造股份有限公司', 成立日期: '0760221', 上市日期: '19940905' },
    tpex_mainboard_quotes: { SecuritiesCompanyCode: '6488', CompanyName: '環球晶' },
  };
  // While closed, the second exchange sends a page that is no JSON. Otherwise the last part of the
  // path picks the record.
  const { ask, requests } = peer(({ url }) =>
    url.host === 'www.tpex.org.tw' && !isOpen ? new Response('<html>') : [answers[url.pathname.split('/').at(-1) ?? '']],
  );
  const listed = { symbol: '2330.TW', name: '台積電', exchange: 'TWSE' };
  expect(await ask('twse', 'EquitySearch', { query: '2330.tw' })).toEqual([listed]);
  isOpen = true;
  expect(await ask('twse', 'EquitySearch', { query: '環球' })).toEqual([{ symbol: '6488.TWO', name: '環球晶', exchange: 'TPEx' }]);
  // Three, not four: the first search asks both exchanges, the second just the one that had
  // failed.
  expect(requests).toHaveLength(3);
  // The '-' for a missing ratio leaves its field out, and 0.95 percent becomes 0.0095.
  expect(await ask('twse', 'EquityFundamentalMetrics', { symbol: '2330.TW' })).toEqual([
    { symbol: '2330.TW', dividend_yield: 0.0095, price_to_book: 10.17 },
  ]);
  // The two dates are written differently: '0760221' counts years from 1911, so 76 gives 1987,
  // while '19940905' has the common year.
  expect(await ask('twse', 'EquityProfile', { symbol: '2330.TW' })).toEqual([
    { symbol: '2330.TW', name: '台灣積體電路製造股份有限公司', founded: '1987-02-21', listed: '1994-09-05' },
  ]);
});
