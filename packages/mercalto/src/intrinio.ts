import * as z from 'zod';
import { supply, type Provider } from './provider.ts';
import { optionalCount, text } from './query-fields.ts';

const keyField = 'intrinio_api_key';
const answerSchema = z.object({
  securities: z.array(z.object({ ticker: z.string().nullish(), name: z.string().nullish(), currency: z.string().nullish() })),
});

export const intrinio = (): Provider => ({
  name: 'intrinio',
  website: 'https://intrinio.com',
  keys: { [keyField]: 'the key "intrinio" (from intrinio.com)' },
  models: {
    EquitySearch: supply(z.object({ query: text, limit: optionalCount }), async ({ query, limit = 100 }, call) => {
      const url = `https://api-v2.intrinio.com/securities/search?${new URLSearchParams({ query, page_size: String(limit) }).toString()}`;
      const { securities } = await call.json(url, answerSchema, { headers: { Authorization: `Bearer ${call.key(keyField)}` } });
      const isExact = (symbol: string) => Number(symbol.toLowerCase() === query.toLowerCase());
      return securities
        .flatMap(({ ticker, name, currency }) => (ticker ? [{ symbol: ticker, name: name ?? ticker, currency }] : []))
        .toSorted((a, b) => isExact(b.symbol) - isExact(a.symbol));
    }),
  },
});
