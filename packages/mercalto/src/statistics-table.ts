// The tables of official statistics: CSV whose first row names the columns, from services that share one way of asking.
import { turn } from '@corvask/base/turns.ts';
import { unknownForm, ownName, successOf } from './provider-requests.ts';
import type { ProviderCall } from './provider.ts';

/** The named columns of what an address answers. Nothing found is an empty list. */
export async function statisticsTable<C extends string>(
  provider: string,
  url: string,
  columns: readonly C[],
  call: ProviderCall,
): Promise<Record<C, string>[]> {
  const response = await call.fetch(url, { headers: ownName });
  if (response.status === 204) return [];
  if (response.status === 404) {
    const reason = await response.clone().text();
    // A table that has moved answers 404 too. That nothing was found is told like this: not confirmed by an answer yet.
    if (reason.trim() === '' || /no\s?(records|results)\s?(found|match)/i.test(reason)) return [];
  }
  const table = await csvRows(await (await successOf(provider, response)).text());
  if (table === undefined) throw unknownForm(provider, undefined, 'no table');
  const [names = [], ...rows] = table;
  const places = columns.map((column) => [column, names.indexOf(column)] as const);
  const missing = places.find(([, place]) => place === -1);
  if (missing !== undefined) throw unknownForm(provider, undefined, `no column ${missing[0]}`);
  return rows.map((row) => Object.fromEntries(places.map(([column, place]) => [column, row[place] ?? ''])) as Record<C, string>);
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
