// The whole system in front of a stand-in for the outside world: market data without any key, and accounts at true rates.
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { writeUTAsConfig } from '#src/core/accounts.ts';
import { installFileVenue } from './file-venue/file-venue.ts';
import { euroInDollars, outsideMarket } from './outside-market.ts';
import { startSystem } from './servers.ts';

test('symbols, bars, a snapshot, a backtest and a board come through the web API; a EUR account counts at its rate', async () => {
  await using home = await tempHome();
  await using world = await outsideMarket();
  const venue = await installFileVenue(home.root);
  venue.setCurrency('EUR');
  await writeUTAsConfig(() => [venue.account('euro')], home.root);
  await using system = await startSystem(home.root, world.env);

  expect((await system.get('/api/market/search?query=apple')).body.results).toMatchObject([{ symbol: 'AAPL', assetClass: 'equity' }]);
  const { candidates } = (await system.get('/api/bars/search?query=AAPL')).body;
  expect(candidates).toContainEqual(expect.objectContaining({ barId: 'yfinance|AAPL' }));
  const bars = (await system.get('/api/bars?barId=yfinance%7CAAPL&interval=1d&count=5')).body;
  expect(bars).toMatchObject({ results: Array.from({ length: 5 }, () => ({ volume: 1000 })), meta: { provider: 'yfinance' } });
  expect((await system.get('/api/reference/movers')).body).toMatchObject({ meta: { provider: 'yfinance' } });

  for (const [board, part] of [
    [
      'global-macro',
      { rows: expect.arrayContaining([expect.objectContaining({ label: 'Japan', shortRate: { value: 2.5, date: expect.any(String) } })]) },
    ],
    ['shipping', { curves: expect.arrayContaining([expect.objectContaining({ name: 'Suez Canal' })]) }],
    ['valuation', { cards: expect.arrayContaining([expect.objectContaining({ label: 'Shiller PE (CAPE)', latest: 25.03 })]) }],
    ['fed', { documents: [{ type: 'statement' }], errors: { balanceSheet: expect.stringContaining('needs a key') } }],
  ] as const) {
    expect((await system.get(`/api/reference/${board}`)).body).toMatchObject(part);
  }

  await eventually(async () => {
    const equity = (await system.get('/api/trading/equity')).body;
    expect(Number(equity.totalEquity)).toBeCloseTo(100_000 * euroInDollars);
  });
});
