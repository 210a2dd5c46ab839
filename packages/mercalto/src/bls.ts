// US labour statistics. They come without a key too, but then fewer at a time and a day.
import * as z from 'zod';
import { blsSeries } from './bls-series.ts';
import { figureOf } from './figure.ts';
import { hubOf } from './keyed-url.ts';
import { MarketDataError } from './market-data-error.ts';
import { firstDayOf } from './periods.ts';
import { supply, type Provider, type ProviderCall } from './provider.ts';
import { optionalCount, periodQuery, text, texts } from './query-fields.ts';

const keyField = 'bls_api_key';

/**
 * `value` is left open so that one odd entry doesn't fail the whole answer; `figureOf` judges it
 * later.
 */
const observation = z.object({ year: z.string(), period: z.string(), value: z.unknown() });
const resultsSchema = z.object({ series: z.array(z.object({ seriesID: z.string(), data: z.array(observation) })).default([]) });
/**
 * `Results` may be one object, a list of them, null or absent; `fetchRows` brings these forms to
 * one.
 */
const answerSchema = z.object({
  status: z.string(),
  message: z.array(z.string()).default([]),
  Results: z.union([resultsSchema, z.array(resultsSchema)]).nullish(),
});

/**
 * Without messages the status stands in, as in "bls answered: REQUEST_SUCCEEDED, without data".
 */
const refusal = ({ message, status }: Pick<z.infer<typeof answerSchema>, 'message' | 'status'>) =>
  new MarketDataError('refused', `bls answered: ${message.join(' ') || `${status}, without data`}`);

/** Refusals come with success, and say why in `message`. */
async function fetchRows(seriesid: string[], [startyear, endyear]: [number, number], call: ProviderCall) {
  const key = call.optionalKey(keyField);
  const hub = hubOf(key);
  const own = `https://api.bls.gov/publicAPI/${key === undefined ? 'v1' : 'v2'}`;
  // Where a hub serves this is not confirmed by an answer yet.
  const url = `${hub === undefined ? own : `${hub}/api/bls`}/timeseries/data/`;
  // For a hub, the spread of `false` adds nothing, so the key stays out of the body. Without a key
  // the field is undefined, and `JSON.stringify` drops it.
  const body = { seriesid, startyear: String(startyear), endyear: String(endyear), ...(hub === undefined && { registrationkey: key }) };
  const answer = await call.json(url, answerSchema, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
  });
  if (answer.status !== 'REQUEST_SUCCEEDED') throw refusal(answer);
  // `flat` turns null into no results, one object into a list of one, and leaves a list as it is.
  // `message` is kept, since the caller may still need it for a refusal.
  return { ...answer, series: [answer.Results ?? []].flat().flatMap((results) => results.series) };
}

/** As many years, and series, as an answer has without a key. */
const maxYears = 10;
const maxSeries = 25;
const maxRequests = 12;

export const bls = (): Provider => ({
  name: 'bls',
  website: 'https://www.bls.gov/data',
  models: {
    BlsSeries: supply(periodQuery.extend({ symbol: texts }), async (query, call) => {
      const last = Number(query.end_date?.slice(0, 4) ?? new Date(call.now()).getUTCFullYear());
      // Both ends count: with 2026 as the last year the default start is 2017, which makes ten
      // years and fits one request.
      const first = Number(query.start_date?.slice(0, 4) ?? last - maxYears + 1);
      const parts: [ids: string[], years: [number, number]][] = [];
      // 2000 to 2026 with 30 series gives three spans of years with two batches each, so six
      // requests. The loop ends once the limit is passed, so a huge range doesn't build a huge
      // list. A start after the end gives no parts, and so no rows.
      for (let from = first; from <= last && parts.length <= maxRequests; from += maxYears) {
        for (let index = 0; index < query.symbol.length; index += maxSeries) {
          parts.push([query.symbol.slice(index, index + maxSeries), [from, Math.min(from + maxYears - 1, last)]]);
        }
      }
      // Checked before the first request goes out, so a query that is too big costs none of the
      // daily allowance.
      if (parts.length > maxRequests) throw new MarketDataError('invalid_query', 'that is too much for bls: ask for fewer years or series');
      // One failed part fails the query, so rows with a silent gap are never returned.
      const answers = await Promise.all(parts.map(([ids, years]) => fetchRows(ids, years, call)));
      const allSeries = answers.flatMap(({ series }) => series);
      // Years before a series began have no data, and neither has a series that does not exist.
      const newest = answers.at(-1);
      // The parts run from old to new years, so the last answer is about the latest ones. Data in
      // a single series is enough to avoid the error.
      if (newest !== undefined && allSeries.every(({ data }) => data.length === 0)) throw refusal(newest);
      return allSeries
        .flatMap(({ seriesID: symbol, data }) =>
          data.flatMap(({ year, period, value: written }) => {
            // An entry whose period gives no date, or whose value is no figure, is dropped.
            const [date, value] = [firstDayOf(`${year}-${period}`), figureOf(written)];
            return date === undefined || value === undefined ? [] : [{ date, symbol, value }];
          }),
        )
        .toSorted((a, b) => a.date.localeCompare(b.date));
    }),

    /** The service has no search: this is a list of our own. */
    BlsSearch: supply(z.object({ query: text, limit: optionalCount }), async ({ query, limit = 100 }) => {
      // Each word must occur, in any order and also inside a longer word.
      const words = query.toLowerCase().split(/\s+/);
      return blsSeries
        .filter(({ symbol, title, searchWords = '' }) =>
          words.every((word) => `${symbol} ${title} ${searchWords}`.toLowerCase().includes(word)),
        )
        .slice(0, limit)
        .map(({ symbol, title }) => ({ symbol, title, frequency: symbol.startsWith('PRS') ? 'quarterly' : 'monthly' }));
    }),
  },
});
