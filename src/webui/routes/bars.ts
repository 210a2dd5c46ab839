import { errorMessage } from '@corvask/base/error-code.ts';
import { Hono } from 'hono';
import type { BarRef, BarService } from '../../domain/market-data/bars/bar.ts';

/** A request that no source can serve is answered with status 200 and the sentence to show: the page was reached. */
export const createBarsRoutes = ({ barService }: { barService: BarService }) =>
  new Hono()
    .get('/search', async (c) => {
      const query = (c.req.query('query') ?? '').trim();
      const limit = Number(c.req.query('limit') ?? 20);
      if (query === '') return c.json({ candidates: [], count: 0 });
      const { candidates, failure } = await barService.searchBarSources(query, { limit });
      return c.json({ candidates, count: candidates.length, ...(failure && { error: errorMessage(failure) }) });
    })
    .get('/', async (c) => {
      const { barId, symbol, assetClass, interval = '1d', count, start, end, asOf } = c.req.query();
      const ref = refOf(barId, symbol, assetClass);
      if (ref === undefined) return c.json({ results: null, meta: null, error: 'provide barId, or symbol + assetClass' }, 400);
      const window = {
        interval,
        count: count ? Number(count) : undefined,
        start: start || undefined,
        end: end || undefined,
        asOf: asOf || undefined,
      };
      try {
        const { bars, meta } = await barService.getBars(ref, window);
        return c.json({ results: bars, meta });
      } catch (error) {
        return c.json({ results: null, meta: null, error: errorMessage(error) });
      }
    });

function refOf(barId = '', symbol = '', assetClass = ''): BarRef | undefined {
  if (barId) return { barId, assetClass: assetClass || undefined };
  return symbol && assetClass ? { symbol, assetClass } : undefined;
}
