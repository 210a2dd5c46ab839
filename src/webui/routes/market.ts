import { errorMessage } from '@corvask/base/error-code.ts';
import { Hono } from 'hono';
import { HttpError } from '../../core/http-error.ts';
import type { MarketDataClient, MethodName } from '../../domain/market-data/clients/market-data-client.ts';
import type { ReferenceBoardService } from '../../domain/market-data/reference/reference-data.ts';
import { aggregateSymbolSearch, type MarketSearch } from '../../domain/market-data/symbol-search/symbol-search.ts';

interface MarketRouteOptions {
  marketSearch: MarketSearch;
  equityClient: MarketDataClient<'equity'>;
  reference: Pick<ReferenceBoardService, 'rotation'>;
}

const EQUITY_ENDPOINTS = new Map<string, MethodName<'equity'>>([
  ['profile', 'getProfile'],
  ['metrics', 'getKeyMetrics'],
  ['ratios', 'getFinancialRatios'],
  ['balance', 'getBalanceSheet'],
  ['income', 'getIncomeStatement'],
  ['cash', 'getCashFlow'],
]);

export const createMarketRoutes = ({ marketSearch, equityClient, reference }: MarketRouteOptions) =>
  new Hono()
    .get('/search', async (c) => {
      const limit = Number(c.req.query('limit')) || 20;
      try {
        const results = await aggregateSymbolSearch(marketSearch, c.req.query('query') ?? '', Math.min(Math.max(limit, 1), 100));
        return c.json({ results, count: results.length });
      } catch (error) {
        return c.json({ results: [], count: 0, error: errorMessage(error) });
      }
    })
    .get('/sector-rotation', async (c) => c.json(await reference.rotation()))
    .get('/equity/:endpoint', async (c) => {
      const method = EQUITY_ENDPOINTS.get(c.req.param('endpoint'));
      if (method === undefined) throw new HttpError(404, `Unknown equity endpoint. Available: ${[...EQUITY_ENDPOINTS.keys()].join(', ')}`);
      const symbol = c.req.query('symbol');
      if (!symbol) throw new HttpError(400, 'symbol is required');
      try {
        return c.json({ results: await equityClient[method]({ symbol }), provider: equityClient.providerOf(method) });
      } catch (error) {
        throw new HttpError(502, errorMessage(error));
      }
    });
