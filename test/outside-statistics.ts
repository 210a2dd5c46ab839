// The services of official figures, and those that want a key, answering in the forms that their documents show.
import type { OutsideRequest } from '@corvask/testing/outside-world.ts';

const now = new Date();
const lastMonth = new Date(Date.UTC(now.getUTCFullYear(), now.getUTCMonth() - 1, 1)).toISOString().slice(0, 10);
const month = lastMonth.slice(0, 7);
const csv = (...lines: string[]) => new Response(lines.join('\r\n'));

const visit = {
  year: Number(month.slice(0, 4)),
  month: Number(month.slice(5)),
  day: 1,
  portid: 'chokepoint1',
  portname: 'Suez Canal',
  n_total: 60,
  capacity: 4_000_000,
  portcalls: 9,
};
const blsData = [{ year: month.slice(0, 4), period: `M${month.slice(5)}`, value: '4.3' }];
const region = { region: 'Massachusetts', code: '25', value: '36481', series_id: 'MAPCPI' };
const regionGroup = {
  region_type: 'state',
  series_group: '882',
  season: 'NSA',
  units: 'Dollars',
  frequency: 'Annual',
  max_date: '2025-01-01',
};
const taiwan = { Code: '2330', Name: '台積電', PEratio: '31.06', 公司代號: '2330', 公司名稱: '台灣積體電路製造' };

/** By host. */
const services: Record<string, (pathname: string) => unknown> = {
  'sdmx.oecd.org': (pathname) => {
    const areas = pathname.split('/').at(-1)?.split('.')[0]?.split('+') ?? [];
    return csv('DATAFLOW,REF_AREA,FREQ,TIME_PERIOD,OBS_VALUE', ...areas.map((area) => `x,${area},M,${month},2.5`));
  },
  'services9.arcgis.com': () => ({ features: [{ attributes: visit }] }),
  'www.multpl.com': () =>
    new Response(`<table id="datatable"><tr><th>Date</th></tr><tr><td>Jan 1, ${now.getUTCFullYear()}</td><td>25.03</td></tr></table>`),
  'data-api.ecb.europa.eu': () =>
    csv('KEY,REF_AREA,INT_ACC_ITEM,TIME_PERIOD,OBS_VALUE,TITLE', `x,I9,CA,${now.getUTCFullYear()}-Q1,7,"Euro area, balance"`),
  'api.bls.gov': () => ({ status: 'REQUEST_SUCCEEDED', message: [], Results: { series: [{ seriesID: 'LNS14000000', data: blsData }] } }),
  'api.eia.gov': () => ({ response: { data: [{ period: month, value: '64.86', seriesId: 'WTIPUUS', unit: 'dollars per barrel' }] } }),
  'www.federalreserve.gov': () => new Response('<a href="/newsevents/pressreleases/monetary20250917a.htm">Statement</a>'),
  'markets.newyorkfed.org': (pathname) => ({
    pd: {
      timeseries: pathname.includes('/list/')
        ? [{ keyid: 'PDPOSGS-B', description: 'Bills: net outright positions' }]
        : [{ keyid: 'PDPOSGS-B', asofdate: lastMonth, value: '12345' }],
    },
  }),
  'api.stlouisfed.org': (pathname) => {
    if (pathname.endsWith('/group')) return { series_group: regionGroup };
    if (pathname.startsWith('/geofred')) return { 'Personal Income by State': { 2025: [region] } };
    if (pathname.endsWith('/search')) return { seriess: [{ id: 'UNRATE', title: 'Unemployment Rate' }] };
    return { observations: [{ date: lastMonth, value: '4.3' }] };
  },
  'financialmodelingprep.com': () => [
    {
      symbol: 'AAPL',
      date: now.toISOString().slice(0, 10),
      netProfitMargin: 0.2,
      companyName: 'Apple Inc.',
      reportingName: 'Ann',
      asset: 'AAPL',
      sector: 'Technology',
      weightPercentage: 7,
    },
  ],
  'openapi.twse.com.tw': () => [taiwan],
  'push2.eastmoney.com': () => ({ data: { total: 1, diff: [{ f12: '600519', f13: 1, f14: '贵州茅台' }] } }),
  'push2his.eastmoney.com': () => ({ data: { klines: [`${lastMonth},1500.00,1488.00,1505.00,1480.00,50000,7500000000.00`] } }),
  'www.econdb.com': () => ({ results: [{ dataset: 'CPI', description: 'Prices' }] }),
  'api-v2.intrinio.com': () => ({ securities: [{ ticker: 'AAPL', name: 'Apple Inc' }] }),
};

export const statistics = ({ url }: Pick<OutsideRequest, 'url'>): unknown =>
  services[url.host]?.(url.pathname) ?? new Response('', { status: 404 });
