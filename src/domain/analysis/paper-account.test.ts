/*
 * Checks how bars from a simulated account are ranked and labelled beside real ones. A bar service
 * is set up over a paper account, a live account and a vendor that knows one symbol. Searching and
 * resolving must prefer the real sources, while a direct request for the paper account still works
 * and says what it is.
 */
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { createBarService } from '#src/domain/market-data/bars/bar-service.ts';
import { makeBars } from '#test/bar-series.ts';
import { tradingAgent } from '#test/trading-agent.ts';
import { resolveBarSource } from './bar-source.ts';

const nothing = async () => [];

test('the made-up prices of a paper account never pass for those of the market', async () => {
  // `await using` disposes of the agent when the test ends, also when an expectation fails.
  await using agent = await tradingAgent({ accounts: { paper: {}, live: { brokerEngine: 'other' } } });
  const barService = createBarService({
    searchSymbols: async (query) => (query === 'ONLYHERE' ? [{ assetClass: 'equity', symbol: 'ONLYHERE' }] : []),
    clients: {
      equity: { getHistorical: async () => makeBars([{ close: 900 }]).map((bar) => ({ ...bar })) },
      crypto: { getHistorical: nothing },
      currency: { getHistorical: nothing },
      commodity: { getSpotPrices: nothing },
    },
    utaManager: agent.client,
    isVendor: (name) => name === 'v',
    vendorProviders: { equity: 'v', crypto: 'v', currency: 'v', commodity: 'v' },
    clock: manualClock(),
    log: console,
  });

  const { candidates } = await barService.searchBarSources('aapl');
  expect(candidates.map(({ barId, barCapability }) => [barId, barCapability])).toEqual([
    ['live|AAPL', 'realtime'],
    ['paper|AAPL', 'simulated'],
  ]);
  // The expected array has one entry, so a second ref from the paper account would fail here.
  expect(await resolveBarSource(barService, { query: 'ONLYHERE' })).toMatchObject({ refs: [{ barId: 'v|ONLYHERE' }] });
  expect(await resolveBarSource(barService, { query: 'AAPL' })).toMatchObject({ refs: [{ picked: 'live|AAPL (realtime)' }] });

  const { bars, meta } = await barService.getBars(
    { barId: 'paper|AAPL' },
    { interval: '1d', start: '2024-12-01', end: '2024-12-10', count: 3 },
  );
  // The range spans ten days, but `count` keeps the newest three.
  expect(bars.map(({ date }) => date)).toEqual(['2024-12-08', '2024-12-09', '2024-12-10']);
  expect(meta).toMatchObject({ source: 'uta', barCapability: 'simulated' });
});
