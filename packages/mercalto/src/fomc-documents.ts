// What the committee that sets US interest rates has published. There is one page of links, which covers about five years.
import * as z from 'zod';
import { ownNameHeader, unknownFormError } from './provider-requests.ts';
import { supply } from './provider.ts';
import { optionalDate } from './query-fields.ts';

const page = 'https://www.federalreserve.gov/monetarypolicy/fomccalendars.htm';

/** How the names of the documents begin and end around their date. Not confirmed by an answer yet. */
const kinds = new Map([
  ['monetary a', 'statement'],
  ['monetary a1', 'implementation note'],
  ['fomcminutes ', 'minutes'],
  ['fomcprojtabl ', 'projections'],
  ['fomcpresconf ', 'press conference'],
]);

export const fomcDocuments = supply(z.object({ start_date: optionalDate }), async ({ start_date: start = '' }, call) => {
  const documents = new Map<string, { date: string; title: string; type: string; url: string }>();
  for (const [, link = ''] of (await call.text(page, { headers: ownNameHeader })).matchAll(/href="([^"]{1,300})"/g)) {
    const [, name = '', year = '', month = '', day = '', rest = '', form] =
      /\/([a-z]+)(\d{4})(\d\d)(\d\d)(\w{0,2})\.(html?|pdf)$/.exec(link) ?? [];
    const type = kinds.get(`${name} ${rest}`);
    const known = documents.get(`${year}${month}${day} ${type}`);
    if (type === undefined || (known !== undefined && form === 'pdf')) continue;
    const date = `${year}-${month}-${day}`;
    documents.set(`${year}${month}${day} ${type}`, { date, title: `FOMC ${type}, ${date}`, type, url: new URL(link, page).href });
  }
  if (documents.size === 0) throw unknownFormError('federal_reserve', undefined, 'no documents on the page of the FOMC');
  return [...documents.values()].filter(({ date }) => date >= start).toSorted((a, b) => b.date.localeCompare(a.date));
});
