import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { startOrderSyncPoller, type OrderSyncPollerOptions } from './order-sync-poller.ts';

type Account = Parameters<typeof startOrderSyncPoller>[0] extends () => Iterable<infer A> ? A : never;

const update = { orderId: '7', symbol: 'AAPL', previousStatus: 'submitted', currentStatus: 'filled' } as const;

type Settings = Partial<Omit<Account, 'orderSync'> & Account['orderSync']> & { id: string };

function poll(accounts: Settings[], options: OrderSyncPollerOptions = {}) {
  const clock = manualClock();
  const lines: string[] = [];
  const visits: string[] = [];
  const instances = accounts.map(({ id, keyless = false, health = 'healthy', ...answers }): Account => ({
    id,
    keyless,
    health,
    catchUp: { hasSlept: false },
    orderSync: {
      sync: async () => {
        visits.push(`sync ${id}`);
        return { hash: '', updatedCount: 0, updates: [] };
      },
      observeExternalOrders: async () => {
        visits.push(`observe ${id}`);
        return { observed: 0 };
      },
      ...answers,
    },
  }));
  const poller = startOrderSyncPoller(() => instances, { clock, log: (line) => lines.push(line), ...options });
  return { clock, lines, visits, poller };
}

test.for([
  [0, []],
  [5_000, [1, 2, 3, 4]],
  [15_000, [1, 3]],
  [30_000, [1, 4]],
  [900_000, [1]],
] as const)('with %i ms between observations the ticks %o observe', async ([observeIntervalMs, expected]) => {
  const { clock, visits } = poll([{ id: 'a' }], { observeIntervalMs });
  const observing: number[] = [];
  for (let tick = 1; tick <= 4; tick += 1) {
    await clock.advance(10_000);
    if (visits.splice(0).includes('observe a')) observing.push(tick);
  }
  expect(observing).toEqual(expected);
});

test('visits healthy accounts, whatever becomes of one of them', async () => {
  const { poller, lines, visits } = poll([
    { id: 'data', keyless: true },
    { id: 'ill', health: 'degraded' },
    { id: 'bad', sync: () => Promise.reject(new Error('no')), observeExternalOrders: () => Promise.reject(new Error('neither')) },
    {
      id: 'good',
      sync: async () => ({ hash: 'h', updatedCount: 2, updates: [update, { ...update, symbol: '' }] }),
      observeExternalOrders: async () => ({ observed: 3 }),
    },
    { id: 'last' },
  ]);
  await poller.tick();
  expect(lines.toSorted()).toEqual([
    '[order-sync] bad: external-order observation failed — neither',
    '[order-sync] bad: sync failed — no',
    '[order-sync] good: 2 order(s) updated (AAPL→filled, 7→filled)',
    '[order-sync] good: recorded 3 external order(s)',
  ]);
  expect(visits).toEqual(['observe last', 'sync last']);
});

test('an account that does not answer holds up no other, and is left out until it has', async () => {
  const answer = Promise.withResolvers<never>();
  let asked = 0;
  const sync = () => {
    asked += 1;
    return answer.promise;
  };
  const { clock, lines, visits, poller } = poll([{ id: 'hung', sync }, { id: 'b' }], { observeIntervalMs: 0 });
  await clock.advance(20_000);
  expect(visits).toEqual(['sync b', 'sync b']);
  await clock.advance(50_000);
  expect([asked, lines]).toEqual([1, ['[order-sync] hung: no answer within 60s; left out until there is one']]);
  answer.reject(new Error('late'));
  await clock.advance(10_000);
  expect(asked).toBe(2);
  await poller.stop();
  expect(clock.waiting()).toEqual([]);
});
