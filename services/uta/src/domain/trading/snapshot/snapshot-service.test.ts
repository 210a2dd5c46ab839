import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test, vi } from 'vitest';
import { MockBroker } from '../brokers/mock/mock-broker.ts';
import { UnifiedTradingAccount } from '../unified-trading-account.ts';
import { createSnapshotService } from './snapshot-service.ts';

async function serviceOf(...brokers: MockBroker[]) {
  const home = await tempHome();
  const clock = manualClock();
  const events: unknown[] = [];
  const eventLog = {
    append: async <P>(type: string, payload: P) => {
      events.push([type, (payload as { accountId: string }).accountId]);
      return { seq: events.length, ts: 0, type, payload };
    },
  };
  const log = { info: () => undefined, warn: () => undefined };
  const accounts = new Map(brokers.map((broker) => [broker.id, new UnifiedTradingAccount(broker, { log })]));
  await Promise.allSettled([...accounts.values()].map((account) => account.connection.connect()));
  const utaManager = { get: (id: string) => accounts.get(id), resolve: () => [...accounts.values()] };
  return {
    service: createSnapshotService({ utaManager, eventLog, home: home.root, clock }),
    clock,
    account: (id: string) => accounts.get(id) as UnifiedTradingAccount,
    events: () => events,
    async [Symbol.asyncDispose]() {
      await Promise.all([...accounts.values()].map((account) => account.close()));
      await home[Symbol.asyncDispose]();
    },
  };
}

test('a snapshot tells what the account holds and what is under way', async () => {
  const broker = new MockBroker({ id: 'sim', cash: 1000 });
  await using opened = await serviceOf(broker);
  const { service } = opened;
  const account = opened.account('sim');
  const order = { nerithId: 'sim|AAPL', action: 'BUY', orderType: 'MKT', totalQuantity: 2 } as const;
  const buyAll = (params: Parameters<typeof account.stagePlaceOrder>[0][]) => {
    for (const each of params) account.stagePlaceOrder(each);
    return account.commit('buy').hash;
  };
  const { hash } = await account.push(
    buyAll([
      order,
      { ...order, orderType: 'LMT', totalQuantity: '1.5', lmtPrice: '90' },
      { ...order, orderType: 'STP', totalQuantity: 1, auxPrice: 200 },
    ]),
  );
  const pending = buyAll([order]);
  broker.setMarkPrice('AAPL', 110);

  const taken = await service.takeSnapshot('sim', 'post-push');
  expect(taken).toEqual({
    accountId: 'sim',
    timestamp: expect.stringMatching(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/),
    trigger: 'post-push',
    account: { baseCurrency: 'USD', netLiquidation: '1020', totalCashValue: '800', unrealizedPnL: '20', realizedPnL: '0' },
    positions: [
      {
        nerithId: 'sim|AAPL',
        currency: 'USD',
        side: 'long',
        quantity: '2',
        avgCost: '100',
        marketPrice: '110',
        marketValue: '220',
        unrealizedPnL: '20',
        realizedPnL: '0',
        secType: 'STK',
      },
    ],
    openOrders: [
      { orderId: '2', nerithId: 'sim|AAPL', action: 'BUY', orderType: 'LMT', totalQuantity: '1.5', limitPrice: '90', status: 'Submitted' },
      { orderId: '3', nerithId: 'sim|AAPL', action: 'BUY', orderType: 'STP', totalQuantity: '1', status: 'Submitted' },
    ],
    health: 'healthy',
    headCommit: hash,
    pendingCommits: [pending],
    isReal: false,
  });
  expect(await service.getRecent('sim')).toEqual([taken]);
  expect(opened.events()).toEqual([['snapshot.taken', 'sim']]);
});

test('a pass takes what it can get, tries the others once more, and waits for nobody for ever', async () => {
  const warnings = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const [good, offline, stuck] = ['good', 'offline', 'stuck'].map((id) => new MockBroker({ id })) as [MockBroker, MockBroker, MockBroker];
  offline.setFailMethod('init');
  await using opened = await serviceOf(good, offline, stuck);
  const { service, clock } = opened;
  const answer = Promise.withResolvers<never[]>();
  stuck.getPositions = () => answer.promise;

  const retry = async () => {
    await eventually(() => expect(clock.waiting()).toEqual([3000]));
    await clock.advance(3000);
  };
  const pass = service.takeAllSnapshots('scheduled');
  await eventually(() => expect(opened.events()).toHaveLength(2));
  await clock.advance(60_000);
  await Promise.all([pass, retry()]);
  expect(opened.events()).toEqual(
    expect.arrayContaining([
      ['snapshot.taken', 'good'],
      ['snapshot.skipped', 'offline'],
      ['snapshot.skipped', 'offline'],
    ]),
  );
  expect(warnings.mock.lastCall?.[0]).toContain('stuck has not answered within 60s');

  await Promise.all([service.takeAllSnapshots('scheduled'), retry()]);
  expect(await service.getRecent('good')).toHaveLength(2);
  answer.resolve([]);
  await eventually(async () => expect(await service.getRecent('stuck')).toHaveLength(1));
  warnings.mockRestore();
});

test.for(['', '.', '..', '../good', 'a|b'])('%o names no account, so it has no snapshots', async (id) => {
  await using opened = await serviceOf();
  expect(await opened.service.getRecent(id)).toEqual([]);
  expect(await opened.service.deleteSnapshot(id, '2030-01-01T00:00:00.000Z')).toBe(false);
});
