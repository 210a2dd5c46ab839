// The tables of official statistics: CSV whose first row names the columns, from services that share one way of asking.
import { turn } from '@corvask/base/turns.ts';
import { figureOf } from './figure.ts';
import { firstDayOf } from './periods.ts';
import { unknownFormError, ownNameHeader, requireSuccess } from './provider-requests.ts';
import type { ProviderCall } from './provider.ts';

/** A value with the first day of its period, and the cells of the columns that were asked for. */
type Observation<C extends string> = Record<C, string> & {
  date: string;
  value: number;
  /** The power of ten that the value is given in, where the table tells it: 6 for millions. */
  power: number | undefined;
};

/** What an address answers, without the periods that have no value. Nothing found is an empty list. */
export async function statisticsTable<C extends string>(
  provider: string,
  url: string,
  columns: readonly C[],
  call: ProviderCall,
): Promise<Observation<C>[]> {
  const response = await call.fetch(url, { headers: ownNameHeader });
  if (response.status === 204) return [];
  if (response.status === 404) {
    const reason = await response.clone().text();
    // A table that has moved answers 404, too. These words are expected where nothing was found; no answer has confirmed them yet.
    if (reason.trim() === '' || /no\s?(records|results)\s?(found|match)/i.test(reason)) return [];
  }
  const text = await (await requireSuccess(provider, response)).text();
  const table = await csvRows(text);
  if (table === undefined) throw unknownFormError(provider, text, 'no table');
  const [names = [], ...rows] = table;
  const missing = [...columns, 'TIME_PERIOD', 'OBS_VALUE'].find((column) => !names.includes(column));
  if (missing !== undefined) throw unknownFormError(provider, text, `no column ${missing}`);
  return rows.flatMap((row) => {
    const cell = (column: string) => row[names.indexOf(column)] ?? '';
    const value = figureOf(cell('OBS_VALUE'));
    if (value === undefined) return [];
    const date = firstDayOf(cell('TIME_PERIOD'));
    if (date === undefined) throw unknownFormError(provider, undefined, `"${cell('TIME_PERIOD')}" is no period`);
    const cells = Object.fromEntries(columns.map((column) => [column, cell(column)])) as Record<C, string>;
    return [{ ...cells, date, value, power: figureOf(cell('UNIT_MULT')) }];
  });
}

/** Cells may be quoted, and then hold commas, line breaks and doubled quotes. Undefined for text that is no such table. */
export async function csvRows(text: string): Promise<string[][] | undefined> {
  const rows: string[][] = [];
  let row: string[] = [];
  let read = 0;
  for (const [cell, quoted, plain = '', end] of text.matchAll(/(?:"([^"]*(?:""[^"]*)*)"|([^",\r\n]*))(,|\r?\n|$)/gy)) {
    await turn();
    read += cell.length;
    row.push(quoted?.replaceAll('""', '"') ?? plain);
    if (end === ',') continue;
    if (row.length > 1 || row[0] !== '') rows.push(row);
    row = [];
  }
  return read === text.length ? rows : undefined;
}
