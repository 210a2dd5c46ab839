/*
 * Builds a table of countries against measures from five calls that run side by side. Each answer
 * is reduced to the newest usable value of each country, and the cells are then picked out by
 * country label and column position. A failed call only marks its own column, but when no call
 * gives a usable value the whole board fails, which lets the cache around it fall back on an
 * earlier one.
 */
import { errorMessage } from '@corvask/base/error-code.ts';
import type { Row } from '@corvask/mercalto/provider.ts';
import { finiteOrNull } from '../../analysis/rounding.ts';
import type { MarketDataClient } from '../clients/market-data-client.ts';
import { monthsAgo } from '../bars/day.ts';
import type { ReferenceBoard } from './reference-board.ts';
import { textOf } from './series-card.ts';

/**
 * The slug goes into the query, while the label must equal the country name in the answered rows,
 * since cells are looked up by it. A label that differs would leave its row empty.
 */
const countries = [
  ['united_states', 'United States'],
  ['china', 'China'],
  ['japan', 'Japan'],
  ['germany', 'Germany'],
  ['united_kingdom', 'United Kingdom'],
  ['india', 'India'],
  ['brazil', 'Brazil'],
] as const;

interface Cell {
  value: number | null;
  date: string | null;
  error?: string;
}

/** One row a country, one column a measure; a measure that fails says so in its cells. */
export async function fetchGlobalMacro(economy: MarketDataClient<'economy'>, now: number): Promise<ReferenceBoard> {
  const query = { provider: 'oecd', country: countries.map(([slug]) => slug).join(','), start_date: monthsAgo(14, now) };
  // The last member is the factor to the shown unit: a short rate of 0.02 becomes 2.
  const columns = [
    ['cpiYoy', economy.getCPI({ ...query, transform: 'yoy', frequency: 'monthly' }), 1],
    ['shortRate', economy.getInterestRates({ ...query, duration: 'short' }), 100],
    ['cli', economy.getCompositeLeadingIndicator(query), 1],
    ['housePrice', economy.getHousePriceIndex(query), 1],
    ['sharePrice', economy.getSharePriceIndex(query), 1],
  ] as const;
  // The results keep the order of `columns`, so one index finds the column, its result and its
  // map.
  const results = await Promise.allSettled(columns.map(([, answer]) => answer));
  const latest = results.map((result) => latestByCountry(result.status === 'fulfilled' ? result.value : []));
  if (latest.every(({ size }) => size === 0)) {
    throw results.find((result) => result.status === 'rejected')?.reason ?? new Error('OECD returned no data for any country.');
  }
  // A country that is absent from a good answer gets nulls without an error. Only a rejected call
  // sets `error`, which is also what makes the cache keep the board for a shorter time.
  const cellOf = (label: string, index: number, scale: number): Cell => {
    const found = latest[index]?.get(label);
    if (found !== undefined) return { value: found.value * scale, date: found.date };
    const result = results[index];
    return { value: null, date: null, ...(result?.status === 'rejected' && { error: errorMessage(result.reason) }) };
  };
  const rows = countries.map(([country, label]) => ({
    country,
    label,
    ...Object.fromEntries(columns.map(([field, , scale], index) => [field, cellOf(label, index, scale)])),
  }));
  return { rows, meta: { provider: 'oecd', asOf: new Date(now).toISOString() } };
}

function latestByCountry(rows: readonly Row[]): Map<string, { value: number; date: string }> {
  const latest = new Map<string, { value: number; date: string }>();
  for (const row of rows) {
    const [country, value, date] = [textOf(row['country']), finiteOrNull(row['value']), textOf(row['date'])];
    const known = latest.get(country);
    // Dates compare as text, so '2030-01' beats '2029-12' in whatever order the rows come. A newer
    // row without a value doesn't displace an older one with a value, and of two rows with the
    // same date the first stays.
    if (country === '' || value === null || (known !== undefined && date <= known.date)) continue;
    latest.set(country, { value, date });
  }
  return latest;
}
