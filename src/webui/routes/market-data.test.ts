import { createExecutor } from '@corvask/mercalto/executor.ts';
import type { Provider } from '@corvask/mercalto/provider.ts';
import { peerFetch } from '@corvask/testing/peer-fetch.ts';
import { expect, test } from 'vitest';
import { marketDataSchema } from '#src/core/config-sections.ts';
import { routeClient } from '#test/route-client.ts';
import { createMarketDataQueryRoutes } from './market-data-queries.ts';
import { createMarketDataRoutes } from './market-data.ts';

const fred: Provider = {
  name: 'federal_reserve',
  website: '',
  keys: { federal_reserve_api_key: 'fred' },
  models: { FredSearch: async ({ limit }, call) => (call.key('federal_reserve_api_key') === 'good-key' ? [{ id: 'GDP', limit }] : []) },
};
const config = { marketData: marketDataSchema.parse({ providerKeys: { fred: 'good-key' }, hub: { baseUrl: 'http://hub.example/' } }) };
const { fetch, requests } = peerFetch(({ url }) => (url.host === 'hub.example' ? { meta: {} } : {}));
const executor = createExecutor({ fetch, providers: [fred] });

test.for<[body: unknown, status: number, answer: object]>([
  [{ provider: 'fred', key: 'good-key' }, 200, { ok: true }],
  [{ provider: 'fred', key: '****-key' }, 200, { ok: true }],
  [{ provider: 'fred', key: 'bad' }, 200, { ok: false, error: 'API returned empty data — key may be invalid or endpoint restricted' }],
  [{ provider: 'fmp' }, 400, { ok: false, error: 'No API key provided' }],
  [{ provider: 'fred', key: '' }, 400, { ok: false, error: 'No API key provided' }],
  [{ provider: 'eia', key: '****-key' }, 400, { ok: false, error: 'No API key provided' }],
  [{ provider: 'bls', key: 'x' }, 200, { ok: false, error: 'bls does not supply BlsSeries' }],
  [{ provider: 'constructor', key: 'x' }, 400, { ok: false, error: 'Unknown provider: constructor' }],
  ['{', 200, { ok: false, error: expect.any(String) }],
])('trying %o', async ([body, status, answer]) => {
  const call = routeClient(createMarketDataRoutes({ config, executor, fetch }));
  expect(await call('POST', '/test-provider', body)).toEqual([status, answer]);
});

test('the hub is tried at the configured address or another one', async () => {
  const call = routeClient(createMarketDataRoutes({ config, executor, fetch }));
  const reached = { enabled: true, baseUrl: 'http://hub.example', reachable: true };
  expect(await call('GET', '/hub-status?baseUrl=')).toEqual([200, reached]);
  const other = { enabled: true, baseUrl: 'http://other.example', reachable: false };
  expect(await call('GET', '/hub-status?baseUrl=http://other.example//')).toEqual([200, other]);
  expect(requests.at(-1)?.url.href).toBe('http://other.example/api/data/fx-rates');
});

test('every query is served with the keys and providers of now', async () => {
  const call = routeClient(createMarketDataQueryRoutes({ config, executor }));
  expect(await call('GET', '/economy/fred_search?limit=3')).toEqual([
    200,
    { results: [{ id: 'GDP', limit: '3' }], provider: 'federal_reserve' },
  ]);
  expect(await call('GET', '/equity/price/quote')).toEqual([
    404,
    { error: 'not_supplied', message: 'yfinance does not supply EquityPriceQuote' },
  ]);
  expect(await call('GET', '/economy/constructor')).toEqual([404, { error: 'No SDK route for: /economy/constructor' }]);
  expect(await call('GET', '/widgets.json')).toEqual([
    200,
    { economy_fred_search: { name: 'Fred Search', endpoint: 'economy/fred_search', providers: ['federal_reserve'] } },
  ]);
  config.marketData = marketDataSchema.parse({});
  expect(await call('GET', '/economy/fred_search')).toMatchObject([400, { error: 'key_missing' }]);
});
