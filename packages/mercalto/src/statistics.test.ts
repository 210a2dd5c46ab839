// The providers of official figures, against the forms that their documents show.
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { peerFetch, type PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { setImmediate as settled } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { createExecutor } from './executor.ts';
import { csvRows } from './statistics-table.ts';

/**
 * There is no key for bls here, and the test of bls relies on that when it asks without one. The
 * key of the Federal Reserve is repeated in a refusal further down, where the message is expected
 * with the key blotted out.
 */
const keys = { federal_reserve_api_key: 'fred-key', eia_api_key: 'eia-key', fmp_api_key: 'fmp-key' };

/** Asks on Christmas 2026. */
function peer(answer: (request: PeerRequest) => unknown) {
  const { fetch, requests } = peerFetch(answer);
  // Months count from 0 in `Date.UTC`, so 11 is December. Expected values below hang on this day:
  // the last year that bls is asked for, the month from which eia's figures are forecasts, and the
  // default start of the port visits.
  const { execute } = createExecutor({ fetch, clock: manualClock(Date.UTC(2026, 11, 25)) });
  return {
    // `keys` steps in when no credentials are given; a test that wants to ask without any passes
    // an empty object.
    ask: (provider: string, model: string, params = {}, credentials: Record<string, string> = keys) =>
      execute(provider, model, params, credentials),
    requests,
  };
}
const csv = (...lines: string[]) => new Response(lines.join('\r\n'));

test('a table may have quoted cells; what is none is told', async () => {
  // The quoted cell holds a comma, doubled quotes and a line break and is still one cell. The
  // comma after it opens an empty second cell, which is kept, whereas the blank line is a row of
  // one empty cell and is dropped.
  expect(await csvRows('a,b\n"x, ""y""\nz",\r\n\r\n1,2')).toEqual([
    ['a', 'b'],
    ['x, "y"\nz', ''],
    ['1', '2'],
  ]);
  // The quote in the middle of an unquoted cell stops the match at the very start, so no
  // characters count as read and the text is no table.
  expect(await csvRows('<html lang="en">')).toBeUndefined();
  // The opening and the closing quote take two and the rest must pair up, so an odd number can't
  // form a cell. The length would also show a pattern whose time grows with the square of its
  // input.
  expect(await csvRows('"'.repeat(100_001))).toBeUndefined();
});

test('oecd answers several countries with one request, each by its own calendar', async () => {
  // The United States have monthly and quarterly rows, and the quarterly one is left out.
  // Australia has quarters alone, so its quarter stands in, dated by its first day. The row for
  // July has no value and gives no observation.
  const { ask, requests } = peer(() =>
    csv(
      'DATAFLOW,REF_AREA,FREQ,TIME_PERIOD,OBS_VALUE',
      'x,USA,M,2026-08,2.9',
      'x,USA,Q,2026-Q3,2.8',
      'x,AUS,Q,2026-Q2,3.1',
      'x,USA,M,2026-07,',
      'x,USA,M,2026-06,2.7',
    ),
  );
  // The start date falls inside Australia's second quarter, which began on 1 April. The request is
  // cut to the month, 2026-05, and the quarter is expected in the answer although its first day
  // lies before the start.
  const query = { country: 'united_states,australia', transform: 'yoy', frequency: 'monthly', start_date: '2026-05-09' };
  expect(await ask('oecd', 'Cpi', query)).toEqual([
    { country: 'Australia', date: '2026-04-01', value: 3.1 },
    { country: 'United States', date: '2026-06-01', value: 2.7 },
    { country: 'United States', date: '2026-08-01', value: 2.9 },
  ]);
  // Asking for monthly figures puts M+Q in the key, since the fallback to quarters has to come
  // from the same request. The countries keep the order of the query here, while the rows above
  // are ordered by date.
  expect(requests.map(({ url }) => url.pathname + url.search)).toEqual([
    '/public/rest/data/OECD.SDD.TPS,DSD_PRICES@DF_PRICES_ALL,1.0/USA+AUS.M+Q.N.CPI.PA._T.N.GY?startPeriod=2026-05&dimensionAtObservation=AllDimensions&format=csvfile',
  ]);
  await expect(ask('oecd', 'Cpi', { country: 'atlantis' })).rejects.toThrow('oecd knows no country "atlantis". It knows australia, ');
});

// The same 4 is answered to each model. It comes out as 0.04 for interest rates, which are turned
// from percent into fractions, and stays 4 for the indices.
test.for<[model: string, params: object, key: string, value: number]>([
  ['RetailPrices', {}, 'DF_PRICES_ALL,1.0/USA.M.N.CPI.IX._T.N._Z', 4],
  ['InterestRates', { duration: 'long' }, 'DF_FINMARK,/USA.M.IRLT.PA.....', 0.04],
  ['SharePriceIndex', {}, 'DF_FINMARK,/USA.M.SHARE.IX.....', 4],
  ['HousePriceIndex', {}, 'DF_HOUSE_PRICES,1.0/USA.Q.RHP.IX', 4],
  ['CompositeLeadingIndicator', {}, 'DF_CLI,/USA.M.LI...AA...H', 4],
])('oecd answers %s', async ([model, params, key, value]) => {
  const { ask, requests } = peer(() => csv('REF_AREA,FREQ,TIME_PERIOD,OBS_VALUE', 'USA,M,2026-08,4'));
  expect(await ask('oecd', model, { country: 'united_states', ...params })).toEqual([
    { country: 'United States', date: '2026-08-01', value },
  ]);
  // The dots and pluses of the key are escaped, or each dot would match any character and a key
  // with a wrong dimension could pass. The `$` at the end pins the key to the end of the path.
  expect(requests[0]?.url.pathname).toMatch(new RegExp(`${key.replace(/[.+]/g, '\\$&')}$`));
});

// An expected text means a failure with that message, and an empty list means a good answer
// without rows. The two 404 answers differ in their body alone: "NoRecordsFound" has the words
// that `statisticsTable` looks for, "No such dataflow" has not. The answers are functions so that
// a fresh Response, whose body can be read once, is made for the request.
test.for<[answer: () => Response, rows: [] | string]>([
  [() => new Response('NoRecordsFound', { status: 404 }), []],
  [() => new Response(null, { status: 204 }), []],
  [() => new Response('No such dataflow', { status: 404, statusText: 'Not Found' }), 'oecd answered 404: Not Found'],
  [() => csv('AREA,TIME_PERIOD'), 'oecd answered in an unknown form (no column REF_AREA)'],
  [() => new Response('{"a"}'), 'oecd answered in an unknown form (no table)'],
  [() => new Response('<p class="x">Maintenance'), 'oecd answered with a web page'],
  [() => csv('REF_AREA,FREQ,TIME_PERIOD,OBS_VALUE', 'JPN,M,Aug 2026,4'), '"Aug 2026" is no period'],
  [() => csv('REF_AREA,FREQ,TIME_PERIOD,OBS_VALUE', 'JPN,M,2026-08,4', 'JPN,M,2026-08,104'), 'two values for Japan in 2026-08-01'],
])('nothing found is no failure, and a failure is not nothing', async ([answer, rows]) => {
  const asked = peer(answer).ask('oecd', 'RetailPrices', { country: 'japan' });
  await (typeof rows === 'string' ? expect(asked).rejects.toThrow(rows) : expect(asked).resolves.toEqual(rows));
});

/**
 * `date` is deliberately of no use as a date: the expected days come from year, month and day.
 * There is no `n_total` either, so the total has to be summed from the kinds of vessel, 3 + 4 = 7,
 * unless `more` brings one.
 */
const visit = (day: number, more = {}) => ({
  attributes: {
    date: 1,
    year: 2026,
    month: 12,
    day,
    portid: 'chokepoint1',
    portname: 'Suez Canal',
    n_container: 3,
    n_dry_bulk: 0,
    n_general_cargo: 0,
    n_roro: 0,
    n_tanker: 4,
    capacity: 900,
    ...more,
  },
});

test('imf reads all pages, and no word of a caller ends the condition', async () => {
  // The flag on the first page is what calls for a second, and its absence there ends the reading.
  // The second page names a total of 60, which wins over the sum of 7.
  const { ask, requests } = peer(({ url }) =>
    url.searchParams.get('resultOffset') === '0'
      ? { features: [visit(1)], exceededTransferLimit: true }
      : { features: [visit(2, { n_total: 60 })] },
  );
  const rows = await ask('imf', 'ShippingChokepointVolume', { chokepoint: "Bab el-Mandeb%' OR 1=1", start_date: '2026-12-01' });
  expect(rows).toMatchObject([
    { date: '2026-12-01', chokepoint: 'Suez Canal', vessels_total: 7, volume: 900, vessels_container: 3 },
    { date: '2026-12-02', vessels_total: 60 },
  ]);
  // Each character that is neither letter nor digit has become an underscore, which in LIKE stands
  // for any one character. So the quote can't close the text, and "bab_el_mandeb" still matches
  // the real name with its space and hyphen.
  expect(requests[1]?.url.searchParams.get('where')).toBe("LOWER(portname) LIKE '%bab_el_mandeb___or_1_1%' AND date >= DATE '2026-12-01'");
});

test('imf finds ports, and the visits of one under either name of their table', async () => {
  const { ask, requests } = peer(({ url }) => {
    // The error comes as a plain object in the body, not as a Response with a failing status, so
    // the provider has to look into the answer to know that it should use the other table.
    if (url.pathname.includes('Daily_Trade_Data')) return { error: { code: 400, message: 'Invalid URL', details: [] } };
    if (url.pathname.includes('Daily_Ports_Data'))
      return { features: [visit(3, { portname: 'Rotterdam', portcalls: 9, import_tanker: 5 })] };
    return {
      features: [{ attributes: { portid: 'port23', portname: 'Alexandria', ISO3: 'EGY', vessel_count_total: 2942 } }],
      exceededTransferLimit: true,
    };
  });
  expect(await ask('imf', 'ShippingPortInfo')).toEqual([
    { port_id: 'port23', name: 'Alexandria', country_code: 'EGY', vessels_total: 2942 },
  ]);
  // The list of ports carries the same flag for more pages as the visits do, yet one request is
  // expected for it.
  expect(requests).toHaveLength(1);
  expect(await ask('imf', 'ShippingPortVolume', { port: 'port23' })).toMatchObject([
    { date: '2026-12-03', port: 'Rotterdam', port_calls: 9, import_tanker: 5 },
  ]);
  // Without a start date the visits begin 90 days before the clock's day: 25 December less 90 days
  // is 26 September. Index 1 is the first request for visits, as index 0 was the list of ports.
  expect(requests[1]?.url.searchParams.get('where')).toBe("portid = 'port23' AND date >= DATE '2026-09-26'");
});

test('the balance sheet of the Federal Reserve has a row a week, and one for a given day', async () => {
  // "." stands for no value. On 16 December just the total has a figure, so the other columns are
  // absent from that row rather than zero.
  const { ask, requests } = peer(({ url }) => ({
    observations: [
      { date: '2026-12-09', value: '6' },
      { date: '2026-12-16', value: url.searchParams.get('series_id') === 'WALCL' ? '7' : '.' },
    ],
  }));
  expect(await ask('federal_reserve', 'CentralBankHoldings')).toEqual([
    { date: '2026-12-09', total_assets: 6, treasury_holding_value: 6, mbs_holding_value: 6, agency_debt_holding_value: 6 },
    { date: '2026-12-16', total_assets: 7 },
  ]);
  // No figures exist for 20 December itself, so the last row up to that day answers.
  expect(await ask('federal_reserve', 'CentralBankHoldings', { date: '2026-12-20' })).toEqual([{ date: '2026-12-16', total_assets: 7 }]);
  expect(requests.at(-1)?.url.searchParams.get('observation_end')).toBe('2026-12-20');
});

test('one series that fails, or hangs, keeps none of the others back', async () => {
  const clock = manualClock(Date.UTC(2026, 11, 25));
  const { fetch } = peerFetch(({ url, signal }) => {
    const id = url.searchParams.get('series_id');
    if (id === 'DGS2') return Response.json({ error_message: 'Bad Request. fred-key' }, { status: 400 });
    // This answer stays open until the request is aborted, and then fails with the reason of the
    // abort, as a real fetch does.
    if (id === 'DFF') return new Promise((_resolve, reject) => signal?.addEventListener('abort', () => reject(signal.reason as Error)));
    return { observations: [{ date: '2026-12-01', value: '4' }] };
  });
  const { execute } = createExecutor({ fetch, clock });
  const ask = (symbol: string) => execute('federal_reserve', 'FredSeries', { symbol }, keys);
  const rows = [{ date: '2026-12-01', UNRATE: 4 }];
  const refused = { message: 'federal_reserve answered 400: Bad Request. [REDACTED]', partial: { rows, missing: ['DGS2'] } };
  // The failure carries the rows that did arrive and the names of the series that did not. When no
  // series succeeds, as in the next expectation, there is nothing partial to carry.
  await expect(ask('DGS2,UNRATE')).rejects.toMatchObject(refused);
  await expect(ask('DGS2')).rejects.toMatchObject({ partial: undefined });
  // The expectation is attached before the clock moves, so the rejection finds a handler waiting.
  // `settled` then lets the pending work reach its timers; advancing the clock earlier could pass
  // them by.
  const late = expect(ask('DFF,UNRATE')).rejects.toMatchObject({ code: 'unreachable', partial: { rows, missing: ['DFF'] } });
  await settled();
  await clock.advance(10_000);
  await late;
});

const position = (keyid: string, asofdate: string, value: string) => ({ keyid, asofdate, value });

test('many series are asked for one after another, as the service wants it, and a hub at once', async () => {
  const clock = manualClock();
  const { fetch, requests } = peerFetch(() => ({ observations: [] }));
  const { execute } = createExecutor({ fetch, clock });
  const symbol = Array.from({ length: 14 }, (_, index) => `S${index}`).join();
  const answer = execute('federal_reserve', 'FredSeries', { symbol }, keys);
  await settled();
  // Four requests go out at once and the other ten wait on the clock, which stands still until it
  // is advanced.
  expect(requests).toHaveLength(4);
  await clock.advance(5000);
  expect(await answer).toEqual([]);
  expect(requests).toHaveLength(14);
  // The clock isn't moved here, so a pause between the requests would leave this line waiting
  // forever.
  await execute('federal_reserve', 'FredSeries', { symbol }, { federal_reserve_api_key: 'hub:https://hub.example' });
  expect(clock.waiting()).toEqual([]);
});

test('dealer positions are added up once each, and a sum without one of its parts is none', async () => {
  // Two entries must be left out: the one named as a total, which would count its parts twice, and
  // the one on financing, which is no position. The request expected at the end names just the
  // bills and the coupons.
  const list = [
    ['PDPOSGS-B', 'Bills: net outright positions'],
    ['PDPOSGSC-L2', 'Coupons due in 2 years: net outright positions'],
    ['PDPOSGS-T', 'Total net outright positions'],
    ['PDPOSMBS-A', 'Net outright positions'],
    ['PDSORA', 'Financing'],
  ].map(([keyid, description]) => ({ keyid, description }));
  const { ask, requests } = peer(({ url }) => {
    if (url.pathname.endsWith('/list/timeseries.json')) return { pd: { timeseries: list } };
    const mortgages = [
      position('PDPOSMBS-A', '2026-12-09', '5'),
      position('PDPOSMBS-A', '2026-12-16', '*'),
      position('PDPOSMBS-A', '2026-12-09', '5'),
    ];
    const bonds = [
      position('PDPOSGS-B', '2026-12-16', '1'),
      position('PDPOSGS-B', '2026-12-09', '2'),
      position('PDPOSGSC-L2', '2026-12-09', '-4'),
    ];
    return { pd: { timeseries: url.pathname.includes('MBS') ? mortgages : bonds } };
  });
  // On 9 December the treasuries are 2 - 4 = -2 and the mortgages 5, counted once though listed
  // twice, which makes 3. On 16 December "*" is no figure, so there is neither a mortgage sum nor
  // a total, while the treasuries are the 1 that was reported.
  expect(await ask('federal_reserve', 'PrimaryDealerPositioning', {}, {})).toEqual([
    { date: '2026-12-09', total_net_position: 3, treasury_total: -2, mbs_total: 5 },
    { date: '2026-12-16', treasury_total: 1 },
  ]);
  expect(requests.map(({ url }) => url.pathname)).toContain('/api/pd/get/PDPOSGS-B_PDPOSGSC-L2.json');
});

test('the documents of the FOMC come once each, the newest first', async () => {
  const links = [
    '/newsevents/pressreleases/monetary20250917a.htm',
    '/monetarypolicy/files/fomcminutes20250917.pdf',
    '/monetarypolicy/fomcminutes20250917.htm',
  ];
  // The first link is repeated, and the minutes appear as PDF and as page. One row is expected for
  // each document, with the address of the page even though the PDF comes first. The last link has
  // a date in its name but is no document of the committee.
  const page = [...links, links[0], '/monetarypolicy/fomcprojtabl20251210.htm', '/about20250101.htm']
    .map((link) => `<a href="${link}">`)
    .join('\n');
  const { ask } = peer(() => new Response(page));
  const documents = await ask('federal_reserve', 'FomcDocuments', {}, {});
  expect(documents.map(({ date, type }) => [date, type])).toEqual([
    ['2025-12-10', 'projections'],
    ['2025-09-17', 'statement'],
    ['2025-09-17', 'minutes'],
  ]);
  expect(documents[2]?.['url']).toBe('https://www.federalreserve.gov/monetarypolicy/fomcminutes20250917.htm');
  await expect(peer(() => new Response('<p>')).ask('federal_reserve', 'FomcDocuments')).rejects.toThrow('unknown form');
});

const region = { region: 'Massachusetts', code: '25', value: '36,481', series_id: 'MAPCPI' };
// The older form is keyed by a title and then by year, the newer one by date under `meta`. Both
// must give the same single row, with the year 2013 read as its first day and the "." row dropped.
test.for([
  { '2013 Per Capita Personal Income by State (Dollars)': { 2013: [region, { ...region, value: '.' }] } },
  { meta: { data: { '2013-01-01': [region] } } },
])('regional figures are read in both forms', async (answer) => {
  const { ask, requests } = peer(() => answer);
  expect(await ask('federal_reserve', 'FredRegional', { symbol: 'WIPCPI', date: '2013-01-01' })).toEqual([
    { ...region, date: '2013-01-01', value: 36481 },
  ]);
  expect(requests[0]?.url.pathname).toBe('/geofred/series/data');
});

test('figures of another kind of region are those of its group', async () => {
  // The group of the series is looked up first, and its details fill the second request: "Annual"
  // becomes `a`, and `max_date` serves as the date because none was asked for. The caller's
  // "county" replaces the group's own "state".
  const group = { region_type: 'state', series_group: '882', season: 'NSA', units: 'Dollars', frequency: 'Annual', max_date: '2025-01-01' };
  const { ask, requests } = peer(({ url }) =>
    url.pathname.endsWith('/group') ? { series_group: group } : { meta: { data: { 2025: [region] } } },
  );
  expect(await ask('federal_reserve', 'FredRegional', { symbol: 'WIPCPI', region_type: 'county' })).toHaveLength(1);
  expect(requests[1]?.url.search).toContain('series_group=882&region_type=county&units=Dollars&season=NSA&frequency=a&date=2025-01-01');
});

/**
 * The space entity and the dagger stand before the figure as clutter that has to be removed before
 * the number can be read.
 */
const month = (day: string, value: string) =>
  `<tr class="odd"><td>${day}</td>\n<td>\n&#x2002;<abbr title="Estimate">†</abbr>${value}\n</td></tr>`;

test('multpl: the figures of a page, those in percent as fractions', async () => {
  // The row of the other table must not be picked up. "1,004%" loses its comma and becomes 10.04,
  // and December 2025 lies before the start date.
  const page = `<table id="other"><tr><td>Jan 1, 1999</td><td>1</td></tr></table><table id="datatable"><tr><th>Date</th><th>Value</th></tr>${month('Feb 16, 2026', '4.5%')}${month('Jan 1, 2026', '1,004%')}${month('Dec 1, 2025', '4%')}</table>`;
  const { ask } = peer(() => new Response(page));
  expect(await ask('multpl', 'IndexSp500Multiples', { series_name: 'earnings_yield_month', start_date: '2026-01-01' })).toEqual([
    { name: 'earnings_yield_month', date: '2026-01-01', value: 10.04 },
    { name: 'earnings_yield_month', date: '2026-02-16', value: 0.045 },
  ]);
  // A third column makes it unclear which cell is the figure, so the page is refused rather than
  // read in part.
  const withAverage = page.replaceAll('</td></tr>', '</td><td>7</td></tr>');
  await expect(peer(() => new Response(withAverage)).ask('multpl', 'IndexSp500Multiples', { series_name: 'pe_month' })).rejects.toThrow(
    'multpl answered in an unknown form',
  );
  await expect(
    peer(() => new Response('<'.repeat(100_000))).ask('multpl', 'IndexSp500Multiples', { series_name: 'pe_month' }),
  ).rejects.toThrow('multpl answered in an unknown form');
});

const energy = (period: string, value: unknown) => ({
  period,
  value,
  seriesId: 'WTIPUUS',
  seriesDescription: 'WTI',
  unit: 'dollars per barrel',
});
test('eia tells forecasts from facts, and an unknown series from an empty one', async () => {
  // Values come as text or as number, and the null one gives no row. With the clock in December
  // 2026, November is a fact and the running month is already a forecast.
  const { ask, requests } = peer(() => ({
    response: { data: [energy('2026-11', '64.8'), energy('2026-12', 65), energy('2026-10', null)] },
  }));
  expect(await ask('eia', 'ShortTermEnergyOutlook')).toEqual([
    { date: '2026-11-01', symbol: 'WTIPUUS', title: 'WTI', value: 64.8, unit: 'dollars per barrel', forecast: false },
    { date: '2026-12-01', symbol: 'WTIPUUS', title: 'WTI', value: 65, unit: 'dollars per barrel', forecast: true },
  ]);
  expect(requests[0]?.url.searchParams.getAll('facets[seriesId][0]')).toEqual(['WTIPUUS']);
  // A key that begins with "hub:" sends the request to the address after it, and the slash at the
  // end of that address isn't doubled.
  await ask('eia', 'PetroleumStatusReport', { category: 'crude_oil_stocks' }, { eia_api_key: 'hub:https://hub.example/' });
  expect(requests[1]?.url.href).toBe('https://hub.example/api/eia/v2/seriesid/PET.WCESTUS1.W');
  await expect(peer(() => ({ response: { data: [] } })).ask('eia', 'ShortTermEnergyOutlook')).rejects.toThrow(
    'eia has no data for this series',
  );
  await expect(
    peer(() => Response.json({ error: 'Bad facet', code: 400 }, { status: 400 })).ask('eia', 'ShortTermEnergyOutlook'),
  ).rejects.toThrow('eia answered 400: Bad facet');
});

test('bls answers without a key, and refuses with success', async () => {
  // M13 names no month and "-" is no figure, so two of the four entries remain, turned round to
  // run from old to new.
  const data = [
    ['2026', 'M13', '4'],
    ['2026', 'M11', '4.3'],
    ['2026', 'M10', '-'],
    ['2026', 'M09', '4.1'],
  ].map(([year, period, value]) => ({ year, period, value }));
  const { ask, requests } = peer(() => ({
    status: 'REQUEST_SUCCEEDED',
    message: [],
    Results: [{ series: [{ seriesID: 'LNS14000000', data }] }],
  }));
  const rows = [
    { date: '2026-09-01', symbol: 'LNS14000000', value: 4.1 },
    { date: '2026-11-01', symbol: 'LNS14000000', value: 4.3 },
  ];
  expect(await ask('bls', 'BlsSeries', { symbol: 'LNS14000000' })).toEqual(rows);
  expect([requests[0]?.url.pathname, requests[0]?.body]).toEqual([
    '/publicAPI/v1/timeseries/data/',
    '{"seriesid":["LNS14000000"],"startyear":"2017","endyear":"2026"}',
  ]);
  // With a key the second version of the service is asked. The 17 years from 2010 to 2026 are
  // split into spans of at most ten, hence two requests.
  await ask('bls', 'BlsSeries', { symbol: 'LNS14000000', start_date: '2010-01-01' }, { bls_api_key: 'my-key' });
  expect(requests.slice(1).map(({ url, body }) => url.pathname + body.slice(-70))).toEqual([
    expect.stringMatching(/v2.*"2010","endyear":"2019","registrationkey":"my-key"/),
    expect.stringMatching(/v2.*"2020","endyear":"2026","registrationkey":"my-key"/),
  ]);
  // The years that came before the refusal would pass for all there are.
  const refused = peer(({ body }) =>
    body.includes('"endyear":"2026"')
      ? { status: 'REQUEST_NOT_PROCESSED', message: ['No more queries today.'], Results: {} }
      : { status: 'REQUEST_SUCCEEDED', Results: { series: [{ seriesID: 'X', data }] } },
  );
  await expect(refused.ask('bls', 'BlsSeries', { symbol: 'X', start_date: '2010-01-01' })).rejects.toThrow(
    'bls answered: No more queries today.',
  );
});

/**
 * The title is quoted because it holds a comma; read without regard to quotes, it would break into
 * two cells.
 */
const payment = (area: string, item: string, quarter: string, value: string) => `x,${area},${item},${quarter},${value},"Balance, ${item}"`;

test('ecb is read in the unit that it names', async () => {
  // Amounts are expected in millions, the power 6. The current account is given with power 9, so
  // 1.5 is multiplied by 10^(9-6) to give 1500, and the goods stay 7.
  const { ask } = peer(() => csv('UNIT_MULT,REF_AREA,INT_ACC_ITEM,TIME_PERIOD,OBS_VALUE', '9,I9,CA,2026-Q2,1.5', '6,I9,G,2026-Q2,7'));
  expect(await ask('ecb', 'BalanceOfPayments')).toEqual([{ date: '2026-04-01', current_account: 1500, goods: 7 }]);
});

test('ecb answers a row a quarter, also after the euro area has grown', async () => {
  // The area I9 has figures up to 2025 alone, so the areas are asked for more widely and I10 is
  // taken. The rows of DE and J1 are passed over although their quarter is later, the empty cell
  // for S adds no column, and the old I9 row isn't mixed in.
  const { ask, requests } = peer(({ url }) =>
    url.pathname.includes('.I9.')
      ? csv('KEY,REF_AREA,INT_ACC_ITEM,TIME_PERIOD,OBS_VALUE,TITLE', payment('I9', 'CA', '2025-Q2', '7'))
      : csv(
          'KEY,REF_AREA,INT_ACC_ITEM,TIME_PERIOD,OBS_VALUE,TITLE',
          payment('DE', 'CA', '2026-Q3', '1'),
          payment('I9', 'CA', '2025-Q2', '7'),
          payment('J1', 'CA', '2026-Q3', '8'),
          payment('I10', 'CA', '2026-Q2', '9'),
          payment('I10', 'G', '2026-Q2', '4'),
          payment('I10', 'S', '2026-Q2', ''),
        ),
  );
  expect(await ask('ecb', 'BalanceOfPayments', { start_date: '2024-05-10' })).toEqual([
    { date: '2026-04-01', current_account: 9, goods: 4 },
  ]);
  expect(requests[0]?.url.searchParams.get('startPeriod')).toBe('2024-Q2');
});
