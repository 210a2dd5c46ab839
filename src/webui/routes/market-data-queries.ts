// Every query of the market-data package over HTTP: GET /equity/price/historical?symbol=AAPL.
import type { MarketDataExecutor } from '@corvask/mercalto/executor.ts';
import type { MarketDataErrorCode } from '@corvask/mercalto/market-data-error.ts';
import { commandMap, routes, type Area } from '@corvask/mercalto/routes.ts';
import { Hono } from 'hono';
import type { ConfigSections } from '../../core/config-sections.ts';
import { failures, HttpError } from '../../core/http-error.ts';
import { answererOf, runQuery } from '../../domain/market-data/clients/market-data-client.ts';
import { defaultProviderOf } from '../../domain/market-data/clients/market-data-clients.ts';
import { buildSDKCredentials } from '../../domain/market-data/credentials.ts';

interface MarketDataQueryOptions {
  /** Asked at each request, so that a new key or provider counts from the next one on. */
  config: Pick<ConfigSections, 'marketData'>;
  executor: MarketDataExecutor;
}

const statuses = {
  invalid_query: 400,
  key_missing: 400,
  not_supplied: 404,
  rate_limited: 429,
  unreachable: 502,
  refused: 502,
  not_ready: 503,
} satisfies Record<MarketDataErrorCode, number>;

export function createMarketDataQueryRoutes({ config, executor }: MarketDataQueryOptions) {
  const widgets = buildWidgetsJson(executor);
  return new Hono()
    .onError(failures(statuses))
    .get('/widgets.json', (c) => c.json(widgets))
    .get('/:area/:route{.+}', async (c) => {
      const { area, route } = c.req.param();
      const path = `/${area}/${route}`;
      if (!commandMap.has(path) || !isArea(area)) throw new HttpError(404, `No SDK route for: ${path}`);
      const { providers, providerKeys } = config.marketData;
      const options = { executor, defaultProvider: defaultProviderOf(area, providers), credentials: buildSDKCredentials(providerKeys) };
      const query = c.req.query();
      const results = await runQuery(path, query, options);
      return c.json({ results, provider: query['provider'] ?? answererOf(path, options) });
    });
}

const isArea = (name: string): name is Area => Object.hasOwn(routes, name);

/** The queries that at least one provider supplies, for programs that build their views from a list. */
function buildWidgetsJson({ suppliersOf }: MarketDataExecutor) {
  const supplied = [...commandMap].flatMap(([path, { model }]) => {
    const providers = suppliersOf(model);
    const id = path.slice(1).replaceAll('/', '_');
    return providers.length === 0 ? [] : [[id, { name: model.replace(/(?<=[a-z])(?=[A-Z])/g, ' '), endpoint: path.slice(1), providers }]];
  });
  return Object.fromEntries(supplied) as Record<string, { name: string; endpoint: string; providers: string[] }>;
}
