// The economic data base of the Federal Reserve Bank of St. Louis.
import * as z from 'zod';
import { supply, type Provider, type ProviderCall, type Row } from './provider.ts';
import { optionalChoice, optionalCount, optionalDate, text, texts } from './query-fields.ts';

const keyField = 'federal_reserve_api_key';
const hubMark = 'hub:';

const foundSchema = z.object({
  seriess: z.array(
    z.object({
      id: z.string(),
      title: z.string(),
      frequency: z.string().optional(),
      units: z.string().optional(),
      seasonal_adjustment: z.string().optional(),
      observation_start: z.string().optional(),
      observation_end: z.string().optional(),
    }),
  ),
});
const observationsSchema = z.object({ observations: z.array(z.object({ date: z.string(), value: z.string() })) });

/** A data hub may stand in for the key: it serves the same paths, and adds its own. */
function ask<S extends z.ZodType>(
  path: string,
  query: Readonly<Record<string, string | number | undefined>>,
  schema: S,
  call: ProviderCall,
) {
  const key = call.key(keyField);
  const hub = key.startsWith(hubMark) ? key.slice(hubMark.length).replace(/\/+$/, '') : undefined;
  const url = new URL(hub === undefined ? `https://api.stlouisfed.org/fred/${path}` : `${hub}/api/fred/${path}`);
  for (const [name, value] of Object.entries(query)) if (value !== undefined) url.searchParams.set(name, String(value));
  url.searchParams.set('file_type', 'json');
  if (hub === undefined) url.searchParams.set('api_key', key);
  return call.json(url, schema);
}

const seriesQuery = z.object({
  symbol: texts,
  start_date: optionalDate,
  end_date: optionalDate,
  limit: optionalCount,
  frequency: optionalChoice(['d', 'w', 'bw', 'm', 'q', 'sa', 'a']),
});

export const federalReserve = (): Provider => ({
  name: 'federal_reserve',
  reprName: 'FRED, Federal Reserve Bank of St. Louis',
  website: 'https://fred.stlouisfed.org',
  keys: { [keyField]: 'the key "fred" (free at fredaccount.stlouisfed.org)' },
  models: {
    FredSearch: supply(z.object({ query: text, limit: optionalCount }), async ({ query, limit = 100 }, call) => {
      const { seriess } = await ask('series/search', { search_text: query, limit: Math.min(limit, 1000) }, foundSchema, call);
      return seriess;
    }),

    /** One row a date, with a member for each series that has a value then. */
    FredSeries: supply(seriesQuery, async ({ symbol: ids, start_date: start, end_date: end, limit, frequency }, call) => {
      const latest = limit !== undefined && start === undefined && end === undefined;
      const window = { observation_start: start, observation_end: end, limit, frequency, sort_order: latest ? 'desc' : 'asc' };
      const answers = await Promise.all(
        ids.map((id) => ask('series/observations', { series_id: id, ...window }, observationsSchema, call)),
      );
      const byDate = new Map<string, Row>();
      for (const [index, { observations }] of answers.entries()) {
        for (const { date, value } of observations) {
          const number = Number(value);
          if (value === '' || !Number.isFinite(number)) continue; // "." stands for a day without one
          const row = byDate.get(date) ?? { date };
          byDate.set(date, { ...row, [ids[index] ?? '']: number });
        }
      }
      return [...byDate.values()].toSorted((a, b) => String(a['date']).localeCompare(String(b['date'])));
    }),
  },
});
