import { expect, test } from 'vitest';
import { createMarketDataClient } from '#src/domain/market-data/clients/market-data-client.ts';
import { routeClient } from '#test/route-client.ts';
import { createMarketRoutes } from './market.ts';

const execute = async (provider: string, model: string, { symbol }: Readonly<Record<string, unknown>>) =>
  symbol === 'BAD'
    ? Promise.reject(new Error('no such symbol'))
    : Array.from({ length: 150 }, (_, id) => ({ provider, model, symbol: `S${id}` }));

const client = <A extends 'equity' | 'crypto' | 'currency'>(area: A) =>
  createMarketDataClient(area, { executor: { execute, suppliersOf: () => [] }, credentials: {}, defaultProvider: 'main' });

function market() {
  const equityClient = client('equity');
  const marketSearch = {
    symbolIndex: { search: async () => [] },
    equityVendors: () => ['main'],
    equityClient,
    cryptoClient: client('crypto'),
    currencyClient: client('currency'),
  };
  const reference = { rotation: async () => ({ meta: { provider: 'main', asOf: '2030-01-02' } }) };
  return routeClient(createMarketRoutes({ marketSearch, equityClient, reference }));
}

test.for([
  ['', 20],
  ['&limit=', 20],
  ['&limit=0', 20],
  ['&limit=many', 20],
  ['&limit=-5', 1],
  ['&limit=500', 100],
] as const)('a search with "%s" answers %i', async ([limit, count]) =>
  expect(await market()('GET', `/search?query=s${limit}`)).toMatchObject([200, { count }]),
);

test('the facts about a company come from the configured provider', async () => {
  const call = market();
  expect(await call('GET', '/equity/cash?symbol=A')).toMatchObject([
    200,
    { provider: 'main', results: expect.arrayContaining([{ provider: 'main', model: 'EquityFundamentalCash', symbol: 'S0' }]) as unknown },
  ]);
  expect(await call('GET', '/equity/cash?symbol=BAD')).toEqual([502, { error: 'no such symbol' }]);
  expect(await call('GET', '/equity/cash')).toEqual([400, { error: 'symbol is required' }]);
  const endpoints = 'profile, metrics, ratios, balance, income, cash';
  expect(await call('GET', '/equity/toString?symbol=A')).toEqual([404, { error: `Unknown equity endpoint. Available: ${endpoints}` }]);
});

test('the rotation of sectors is answered as it comes', async () => {
  expect(await market()('GET', '/sector-rotation')).toEqual([200, { meta: { provider: 'main', asOf: '2030-01-02' } }]);
});
