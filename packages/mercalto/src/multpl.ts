// Multiples of the S&P 500 by month, from pages for people: there is no interface for programs.
import * as z from 'zod';
import { requireAllSeries } from './all-series.ts';
import { figureOf } from './figure.ts';
import { dayWithMonthName } from './periods.ts';
import { ownNameHeader, unknownFormError } from './provider-requests.ts';
import { supply, type Provider, type ProviderCall } from './provider.ts';
import { optionalDate, texts } from './query-fields.ts';

/** The page of each series, and what its figures are divided by. Only the first is confirmed by an answer yet. */
const pages = {
  shiller_pe_month: ['shiller-pe', 1],
  pe_month: ['s-p-500-pe-ratio', 1],
  earnings_yield_month: ['s-p-500-earnings-yield', 100],
  dividend_yield_month: ['s-p-500-dividend-yield', 100],
} as const;
type SeriesName = keyof typeof pages;
const names = Object.keys(pages) as [SeriesName, ...SeriesName[]];

async function fetchRows(name: SeriesName, call: ProviderCall) {
  const [path, scale] = pages[name];
  const page = await call.text(`https://www.multpl.com/${path}/table/by-month`, { headers: ownNameHeader });
  const [, table = ''] = page.split(/<table[^<>]{0,200}id="?datatable/i);
  const rows = (table.split(/<\/table/i)[0] ?? '').split(/<tr/i).flatMap((row) => {
    const [, day = '', written = '', ...more] = row.split(/<td/i).map(textOf);
    const [, month = '', dayOfMonth = '', year = ''] = /([A-Z][a-z]{2,8}) (\d{1,2}), (\d{4})/.exec(day) ?? [];
    const date = dayWithMonthName(year, month, dayOfMonth);
    const value = figureOf(/-?\d[\d,]{0,12}(\.\d{1,9})?/.exec(written)?.[0]);
    // With a further column, the second one may be something else.
    return date === undefined || value === undefined || more.length > 0 ? [] : [{ name, date, value: value / scale }];
  });
  if (rows.length === 0) throw unknownFormError('multpl', undefined, 'no table of months');
  return rows.toReversed();
}

/** What a cell shows, from the end of its opening tag. */
const textOf = (cell: string): string =>
  cell
    .slice(cell.indexOf('>') + 1)
    .replace(/<[^<>]*>/g, ' ')
    .replace(/&#?\w{1,8};/g, ' ');

export const multpl = (): Provider => ({
  name: 'multpl',
  website: 'https://www.multpl.com',
  models: {
    IndexSp500Multiples: supply(
      z.object({ series_name: texts.pipe(z.array(z.enum(names))), start_date: optionalDate }),
      ({ series_name: wanted, start_date: start = '' }, call) =>
        requireAllSeries(
          wanted,
          (name) => fetchRows(name, call),
          (answers) => [...answers.values()].flat().filter(({ date }) => date >= start),
        ),
    ),
  },
});
