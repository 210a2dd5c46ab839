import * as z from 'zod';
import { supply, type Provider } from './provider.ts';

const keyField = 'econdb_api_key';
const answerSchema = z.object({ results: z.array(z.object({ dataset: z.string(), description: z.string().nullish() })) });

export const econdb = (): Provider => ({
  name: 'econdb',
  website: 'https://www.econdb.com',
  keys: { [keyField]: 'the key "econdb" (free at econdb.com)' },
  models: {
    /** The first page. That a wrong key is refused here when it comes as a header is not confirmed by an answer yet. */
    AvailableIndicators: supply(z.object({}), async (_query, call) => {
      const headers = { Authorization: `Token ${call.key(keyField)}` };
      const { results } = await call.json('https://www.econdb.com/api/datasets/?format=json', answerSchema, { headers });
      return results.map(({ dataset, description }) => ({ symbol: dataset, name: description ?? dataset }));
    }),
  },
});
