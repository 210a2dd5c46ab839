// The companies that report to the US securities regulator, with their tickers.
import * as z from 'zod';
import { supply, type Provider } from './provider.ts';
import { optionalText } from './query-fields.ts';

const listingSchema = z.object({
  fields: z.array(z.string()),
  data: z.array(z.array(z.union([z.string(), z.number(), z.null()]))),
});

/** The regulator turns away programs that do not name whom to write to. */
const contact = 'owner@brivora.example';

export const sec = (): Provider => ({
  name: 'sec',
  website: 'https://www.sec.gov',
  models: {
    EquitySearch: supply(z.object({ query: optionalText }), async ({ query = '' }, call) => {
      const headers = { 'User-Agent': `Brivora/1.0 ${contact}` };
      const { fields, data } = await call.json('https://www.sec.gov/files/company_tickers_exchange.json', listingSchema, { headers });
      const [symbol, name, cik, exchange] = ['ticker', 'name', 'cik', 'exchange'].map((field) => fields.indexOf(field));
      const rows = data.map((entry) => ({
        symbol: entry[symbol ?? -1] ?? '',
        name: entry[name ?? -1] ?? '',
        cik: String(entry[cik ?? -1] ?? ''),
        exchange: entry[exchange ?? -1] ?? '',
      }));
      const word = query.toLowerCase();
      return rows.filter((row) => `${row.symbol}\n${row.name}`.toLowerCase().includes(word));
    }),
  },
});
