import { manualClock } from '@corvask/testing/manual-clock.ts';
import type { Position } from '@corvask/uta-protocol/broker.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { stock } from './git/simulated-ledger-fixture.ts';
import { TradingGit } from './git/trading-git.ts';
import { PositionChanges } from './position-changes.ts';

const positions = (count: number) =>
  Array.from({ length: count }, (_, n): Position => {
    const contract = Object.assign(stock(`S${n}`), { nerithId: `a|S${n}` });
    const money = { avgCost: '10', marketPrice: '10', marketValue: '10', unrealizedPnL: '0', realizedPnL: '0' };
    return { contract, currency: 'USD', side: 'long', quantity: new Decimal(1), multiplier: '1', ...money };
  });

test('a broker that lists thousands of positions out of the blue doesn’t hold up trading, also after years', async () => {
  const held = positions(50);
  const state = { netLiquidation: '1', totalCashValue: '1', unrealizedPnL: '0', realizedPnL: '0', positions: held, pendingOrders: [] };
  const commits = Array.from({ length: 4000 }, (_, n) => {
    const timestamp = new Date(n * 3_600_000).toISOString();
    return { hash: `${n}`, parentHash: null, message: '', operations: [], results: [], stateAfter: state, timestamp };
  });
  const git = TradingGit.restore(
    { head: null, commits },
    {
      executeOperation: async () => undefined,
      getGitState: async () => state,
      readPositions: async () => held,
      readOrder: async () => undefined,
    },
  );
  git.positionBook.open(held, new Date(0).toISOString());
  const changes = new PositionChanges({
    git,
    clock: manualClock(),
    holdings: { listed: undefined },
    catchUp: { hasSlept: false },
    getState: async () => state,
    readPendingOrders: async () => [],
    priceNow: async () => undefined,
    isInWallet: () => false,
    unheardInstruments: () => [],
    partlyFilledOrders: () => [],
    twins: () => [],
    hasOrder: async () => false,
  });
  const began = process.cpuUsage();
  await changes.compare(positions(5000), () => true);
  expect(changes.isUndecided).toBe(true);
  expect(process.cpuUsage(began).user / 1000).toBeLessThan(5000);
});
