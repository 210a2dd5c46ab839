import { createExecutor, type MarketDataExecutor } from '@corvask/mercalto/executor.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { peerFetch } from '@corvask/testing/peer-fetch.ts';
import { expect, test } from 'vitest';
import { marketDataSchema } from '#src/core/config-sections.ts';
import { FxService } from '#uta/domain/trading/fx-service.ts';
import { buildSDKCredentials } from '../credentials.ts';
import { createCurrencyRates } from './currency-rates.ts';
import { runQuery } from './market-data-client.ts';
import { createMarketDataClients } from './market-data-clients.ts';

function recorded(config: object = {}, suppliersOf: MarketDataExecutor['suppliersOf'] = () => []) {
  const calls: unknown[][] = [];
  const executor: MarketDataExecutor = {
    execute: async (...call) => {
      calls.push(call.slice(0, 3));
      return [{ ok: true }];
    },
    listProviders: () => [],
    missingKey: () => undefined,
    suppliersOf,
  };
  return { clients: createMarketDataClients(executor, marketDataSchema.parse(config)), executor, calls };
}

test('each method runs the query of its route, with the provider of its area or the one that is named', async () => {
  const { clients, calls } = recorded({ providers: { equity: 'stocks', crypto: 'coins' } });
  await clients.equity.search({ query: 'a', provider: null, limit: undefined });
  await clients.crypto.search({ query: 'a', provider: 'other' });
  await clients.etf.getHistorical({ symbol: 'A' });
  await clients.equity.getHistorical({ symbol: 'A' });
  await clients.economy.getBlsSearch();
  await clients.currency.getSnapshots();
  expect(calls).toEqual([
    ['stocks', 'EquitySearch', { query: 'a', limit: undefined }],
    ['other', 'CryptoSearch', { query: 'a' }],
    ['stocks', 'EtfHistorical', { symbol: 'A' }],
    ['stocks', 'EquityPriceHistorical', { symbol: 'A' }],
    ['federal_reserve', 'BlsSearch', {}],
    ['yfinance', 'CurrencySnapshots', {}],
  ]);
});

test.for(['twse', 'eastmoney'])('what %s lacks as the first source of shares comes from the next that has it', async (equity) => {
  const { suppliersOf } = createExecutor({ fetch });
  const { clients, calls } = recorded({ providers: { equity } }, suppliersOf);
  await clients.equity.getGainers();
  await clients.etf.getInfo({ symbol: 'A' });
  await clients.equity.getHistorical({ symbol: 'A' });
  await clients.equity.getGainers({ provider: equity }); // who names one wants no other
  expect(calls.map(([provider]) => provider)).toEqual(['yfinance', 'yfinance', equity, equity]);
  expect([clients.equity.providerOf('getGainers'), clients.equity.providerOf('getHistorical')]).toEqual(['yfinance', equity]);
});

test('an unknown route or an empty provider fails before anybody is asked', async () => {
  const { clients, calls, executor } = recorded({ providers: { currency: '' } });
  const options = { executor, credentials: {}, defaultProvider: 'a' };
  await expect(clients.equity.getQuote({ provider: '' })).rejects.toThrow('No provider specified for: /equity/price/quote');
  await expect(clients.currency.search()).rejects.toThrow('No provider specified for: /currency/search');
  await expect(runQuery('/equity/constructor', {}, options)).rejects.toThrow('No SDK route for: /equity/constructor');
  expect(calls).toEqual([]);
});

const hub = { enabled: true, baseUrl: 'http://hub/' };
test.for<[keys: object, hub: Parameters<typeof buildSDKCredentials>[1], credentials: object]>([
  [{ fred: 'f', tiingo: 't', fmp: '', other: 'x' }, undefined, { federal_reserve_api_key: 'f', tiingo_token: 't' }],
  [{ fred: 'f' }, hub, { federal_reserve_api_key: 'f', eia_api_key: 'hub:http://hub/', bls_api_key: 'hub:http://hub/' }],
  [{}, { ...hub, enabled: false }, {}],
  [{}, { ...hub, baseUrl: '' }, {}],
])('keys %o with hub %o are given to providers as %o', ([keys, settings, credentials]) =>
  expect(buildSDKCredentials(keys, settings)).toEqual(credentials),
);

test('an account gets a real rate for its currency', async () => {
  const { fetch } = peerFetch(({ url }) =>
    url.pathname.endsWith('/quote')
      ? { quoteResponse: { result: [{ symbol: 'EURUSD=X', regularMarketPrice: 1.25 }] } }
      : new Response('crumb', { headers: { 'set-cookie': 'A3=a; Max-Age=60; Domain=.yahoo.com; Path=/' } }),
  );
  const fx = new FxService({ currencyClient: createCurrencyRates({ config: marketDataSchema.parse({}), fetch }) });
  expect(await fx.getRate('eur')).toMatchObject({ rate: 1.25, source: 'live' });
});

test('after a failure, accounts wait no more for rates until a minute has passed', async () => {
  const clock = manualClock();
  const { fetch, requests } = peerFetch(() => new Response('', { status: 429 }));
  const rates = createCurrencyRates({ config: marketDataSchema.parse({}), fetch, clock });
  const ask = () => rates.getSnapshots({ base: 'EUR', counter_currencies: 'USD', provider: 'yfinance' });
  await expect(ask()).rejects.toThrow('RATE_LIMITED');
  await expect(ask()).rejects.toThrow('a moment ago');
  expect(requests).toHaveLength(1);
  await clock.advance(60_000);
  await expect(ask()).rejects.toThrow('RATE_LIMITED');
});
