import { systemClock } from '@corvask/base/clock.ts';
import { peerFetch } from '@corvask/testing/peer-fetch.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { marketDataSchema } from '#src/core/config-sections.ts';
import { startMarketData } from './market-data.ts';
import { aggregateSymbolSearch } from './symbol-search/symbol-search.ts';

const utaManager = {
  get: () => Promise.resolve(undefined),
  getBarCapabilities: () => Promise.resolve(new Map<string, string>()),
  searchContracts: () => Promise.resolve([]),
};

test('without a network the start waits for nothing, and what needs none still works', async () => {
  await using home = await tempHome();
  const { promise: noAnswer, reject } = Promise.withResolvers<never>();
  const lines: string[] = [];
  const log = { info: (line: string) => lines.push(line), warn: (line: string) => lines.push(line) };
  const homes = { home: home.root, sharedHome: home.root };
  const { fetch } = peerFetch(() => noAnswer);
  const { marketSearch, reference } = startMarketData({
    homes,
    config: marketDataSchema.parse({}),
    fetch,
    log,
    utaManager,
    clock: systemClock,
  });
  const found = aggregateSymbolSearch(marketSearch, 'gold');
  const movers = reference.movers();
  reject(new Error('no route to host'));
  expect(await found).toMatchObject([{ assetClass: 'commodity', id: 'gold' }]);
  expect(await movers).toMatchObject({ gainers: [], meta: { provider: 'yfinance', origin: 'local' } });
  await eventually(() => expect(lines.at(-1)).toBe('equity: no symbol data available, starting with empty index'));
});
