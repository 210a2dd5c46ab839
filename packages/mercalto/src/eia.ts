// US energy: the monthly outlook with its forecasts, and the weekly stocks and production of oil.
import * as z from 'zod';
import { figureOf } from './figure.ts';
import { keyedUrl } from './keyed-url.ts';
import { MarketDataError } from './market-data-error.ts';
import { dayOf, daysBefore, firstDayOf } from './periods.ts';
import { supply, type Provider, type ProviderCall } from './provider.ts';
import { optionalChoice, periodQuery } from './query-fields.ts';

const keyField = 'eia_api_key';

// Not confirmed by an answer yet: all but Brent of the outlook, and all but the crude stocks of the report.
const outlookSeries = {
  crude_oil_price: ['WTIPUUS', 'BREPUUS'],
  gasoline_price: ['MGRARUS'],
  natural_gas_price: ['NGHHUUS'],
  crude_oil_production: ['COPRPUS'],
  petroleum_consumption: ['PATCPUSX'],
};
const reportSeries = {
  crude_oil_stocks: 'PET.WCESTUS1.W',
  gasoline_stocks: 'PET.WGTSTUS1.W',
  distillate_stocks: 'PET.WDISTUS1.W',
  crude_oil_production: 'PET.WCRFPUS2.W',
  refinery_utilization: 'PET.WPULEUS3.W',
};
const categoriesOf = <T extends object>(series: T) => Object.keys(series) as [keyof T & string, ...(keyof T & string)[]];

const answerSchema = z.object({
  response: z.object({
    data: z.array(
      z.object({
        period: z.string(),
        value: z.unknown(),
        seriesId: z.string().optional(),
        series: z.string().optional(),
        seriesDescription: z.string().optional(),
        'series-description': z.string().optional(),
        unit: z.string().optional(),
        units: z.string().optional(),
      }),
    ),
  }),
});

/** The values between two days, the oldest first. */
async function fetchData(
  path: string,
  query: Record<string, string | number>,
  [start, end]: [string, string | undefined],
  call: ProviderCall,
) {
  // Where a hub serves these paths is not confirmed by an answer yet.
  const url = keyedUrl(call.key(keyField), { own: 'https://api.eia.gov/', hub: 'api/eia/' }, `v2/${path}`, query);
  const { data } = (await call.json(url, answerSchema)).response;
  const rows = data.flatMap((entry) => {
    const date = firstDayOf(entry.period);
    const value = figureOf(entry.value);
    if (date === undefined || value === undefined || date < start || (end !== undefined && date > end)) return [];
    const title = entry.seriesDescription ?? entry['series-description'];
    return [{ date, symbol: entry.seriesId ?? entry.series, title, value, unit: entry.unit ?? entry.units }];
  });
  // A series that does not exist is answered with success.
  if (rows.length === 0) throw new MarketDataError('refused', `eia has no data for this series since ${start}`);
  return rows.toSorted((a, b) => a.date.localeCompare(b.date));
}

export const eia = (): Provider => ({
  name: 'eia',
  website: 'https://www.eia.gov/opendata',
  keys: { [keyField]: 'the key "eia" (free at eia.gov/opendata)' },
  models: {
    ShortTermEnergyOutlook: supply(
      periodQuery.extend({ category: optionalChoice(categoriesOf(outlookSeries)) }),
      async ({ category = 'crude_oil_price', start_date, end_date }, call) => {
        const start = `${(start_date ?? daysBefore(call.now(), 3653)).slice(0, 7)}-01`;
        const facets = Object.fromEntries(outlookSeries[category].map((id, index) => [`facets[seriesId][${index}]`, id]));
        const query = { frequency: 'monthly', 'data[0]': 'value', ...facets, start: start.slice(0, 7), length: 5000 };
        const thisMonth = dayOf(call.now()).slice(0, 7);
        const rows = await fetchData('steo/data', query, [start, end_date], call);
        // The answer does not tell forecasts from facts: a month that has not ended can be no fact.
        return rows.map((row) => ({ ...row, forecast: row.date.slice(0, 7) >= thisMonth }));
      },
    ),
    PetroleumStatusReport: supply(
      periodQuery.extend({ category: z.enum(categoriesOf(reportSeries)) }),
      ({ category, start_date, end_date }, call) =>
        fetchData(`seriesid/${reportSeries[category]}`, {}, [start_date ?? daysBefore(call.now(), 1826), end_date], call),
    ),
  },
});
