import { manualClock } from '@corvask/testing/manual-clock.ts';
import type { GitCommit, Operation, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { formatsOf } from '@corvask/uta-protocol/number-formats.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { commitLog } from './commit-log.ts';
import { LedgerOrders } from './ledger-orders.ts';
import { MockBroker } from '../brokers/mock/mock-broker.ts';
import { placeOperation, pushAll, simulatedLedger, stateOf, stock } from './simulated-ledger-fixture.ts';
import { lastKnownState } from './commit-record.ts';
import { observedOrdersCommit, openingCommit } from './observation-commits.ts';

const commit = (n: number, ...operations: Operation<WireOrder>[]): GitCommit<WireOrder> => ({
  hash: `c${n}`,
  parentHash: null,
  message: '',
  operations,
  results: [],
  stateAfter: lastKnownState([]),
  timestamp: '',
});

test('the log shows the newest commits, and with a symbol only what touches it', () => {
  const commits = [
    commit(0, placeOperation('BUY', 1, 'MSFT'), placeOperation('BUY', 2)),
    ...[1, 2, 3, 4].map((n) => commit(n, placeOperation('BUY', 1))),
  ];
  const orders = new LedgerOrders();
  expect(commitLog(commits, { limit: 2, orders }).map(({ hash }) => hash)).toEqual(['c4', 'c3']);
  expect(commitLog([...commits, commit(5, { action: 'syncOrders' })], { symbol: 'MSFT', orders })).toMatchObject([
    {
      hash: 'c0',
      operations: [{ symbol: 'MSFT', status: 'rejected', order: { side: 'BUY', totalQuantity: '1', timeInForce: 'DAY' } }],
    },
  ]);
});

test('a reader sees how much has gone as he writes numbers, and what others have written as it is', () => {
  const message = '1000 of your 2000 DOGE are gone → Why';
  const commits = [{ ...commit(0), message, changedElsewhere: true } as const, { ...commit(1), message }];
  const read = commitLog(commits, { formats: formatsOf('en'), orders: new LedgerOrders() });
  expect(read.map((entry) => entry.message)).toEqual([message, '1,000 of your 2,000 DOGE are gone → Why']);
});

test('each line names the order that it is about as it was then, and what has become of it since', async () => {
  const broker = new MockBroker();
  const git = simulatedLedger(broker);
  const limit = placeOperation('BUY', 3, 'AAPL', { orderType: 'LMT', lmtPrice: new Decimal(90) });
  const orderId = (await pushAll(git, limit, placeOperation('BUY', 1))).submitted[0]?.orderId ?? '';
  await pushAll(git, { action: 'modifyOrder', orderId, changes: { lmtPrice: new Decimal(92) } });
  await pushAll(git, { action: 'modifyOrder', orderId, changes: { lmtPrice: new Decimal(91) } });
  expect(git.log()[1]?.operations[0]?.change).toMatch(/from 90 to 92: .* → changed again since, and waits at the broker$/);
  await pushAll(git, { action: 'cancelOrder', orderId });
  await pushAll(git, { action: 'closePosition', contract: stock('AAPL') });
  const [three, again, changed] = ['90', '92', '91'].map(
    (price) => `Buy 3 AAPL (share, MOCK, USD) at ${price} USD or less, valid until the close`,
  );
  expect(git.log().map(({ operations }) => operations.map(({ change }) => change))).toEqual([
    ['Sell all of AAPL (share, MOCK, USD) at the market → filled: 1 at 100'],
    [`Cancel: ${changed} → cancelled`],
    [`Change the limit price from 92 to 91: ${again} → changed, and since then cancelled`],
    [`Change the limit price from 90 to 92: ${three} → changed, and since then cancelled`],
    [`${three} → changed, and cancelled`, 'Buy 1 AAPL (share, MOCK, USD) at the market, valid until the close → filled: 1 at 100'],
  ]);
  expect(git.log().at(-1)?.operations[0]?.status).toBe('submitted'); // as it was recorded
  expect(git.log({ symbol: 'aapl' })).toEqual(git.log());
  expect(git.log({ limit: 2, formats: formatsOf('de') })[1]?.operations[0]?.change).toContain('91,00 USD');
});

test('the news are what was decided, what comes of it a day later, and no second line of an order whose answer was lost', async () => {
  const answers = [{ success: true, orderId: '1' }, { success: true, orderId: '2' }, { success: false, wasLost: true }, { success: true }];
  const clock = manualClock(Date.parse('2030-01-01T10:00Z'));
  const git = simulatedLedger(new MockBroker(), {}, { executeOperation: async () => answers.shift(), clock });
  const stop = { orderType: 'STP', tif: 'GTC', auxPrice: new Decimal(90) };
  const stops = ['AAPL', 'MSFT'].map((symbol) => placeOperation('SELL', 1, symbol, stop));
  const sync = (currentStatus: 'filled' | 'submitted', ...orderIds: string[]) =>
    git.sync(
      orderIds.map((orderId) => ({ orderId, symbol: '', previousStatus: 'submitted', currentStatus })),
      lastKnownState([]),
    );
  await git.record(openingCommit([]), lastKnownState([]));
  const bought = { ...placeOperation('BUY', 1, 'F'), clientOrderId: 'sent as' };
  await pushAll(git, ...stops, bought);
  await git.record(observedOrdersCommit('[found]', [{ ...bought, orderId: '3' }]), lastKnownState([]));
  await sync('filled', '3');
  clock.set(7 * 86_400_000);
  await sync('submitted', '1');
  await pushAll(git, { action: 'modifyOrder', orderId: '2', changes: { auxPrice: new Decimal(95) } });
  await sync('filled', '1', '2');
  expect(git.log({ onlyNews: true }).map(({ operations }) => operations.map(({ change }) => change))).toEqual([
    [expect.stringMatching(/^Sell 1 AAPL .* → filled$/)],
    [expect.stringMatching(/^Change .* MSFT .* → changed, and since then filled$/)],
    [
      expect.stringMatching(/ AAPL .* → filled$/),
      expect.stringMatching(/ MSFT .* → changed, and filled$/),
      expect.stringMatching(/^Buy 1 F .* → filled$/),
    ],
  ]);
});

test('what an order has sold is news where the broker could not change it any more', async () => {
  const answers = ['1', '2'].map((orderId) => ({ success: true, orderId }));
  const clock = manualClock(Date.parse('2030-01-01T10:00Z'));
  const git = simulatedLedger(new MockBroker(), {}, { executeOperation: async () => answers.shift(), clock });
  await pushAll(git, placeOperation('SELL', 1, 'AAPL', { orderType: 'STP', tif: 'GTC', auxPrice: new Decimal(90) }));
  clock.set(7 * 86_400_000);
  await pushAll(git, { action: 'modifyOrder', orderId: '1', changes: { auxPrice: new Decimal(95) } });
  for (const [orderId, currentStatus] of [
    ['2', 'rejected'],
    ['1', 'filled'],
  ] as const) {
    await git.sync([{ orderId, symbol: 'AAPL', previousStatus: 'submitted', currentStatus }], lastKnownState([]));
  }
  expect(git.log({ onlyNews: true }).map(({ operations }) => operations[0]?.change)).toEqual([
    expect.stringMatching(/^Sell 1 AAPL .* → filled$/),
    expect.stringMatching(/^Change .* this change was not made/),
    expect.stringMatching(/^Sell 1 AAPL .* → filled$/),
  ]);
});

test.for([
  ['DAY', false, 'ended unfilled at the broker: the time for which it was valid is over', '', '2030-01-04T21:00Z'],
  ['DAY', false, 'cancelled', '', '2030-01-04T20:59Z'], // in the broker's app
  ['DAY', false, 'cancelled', '', '2030-01-07T15:00Z', '2030-01-04T22:00Z'], // sent in the evening, for the next day
  ['GTD', false, 'ended unfilled at the broker: the time for which it was valid is over', '20200131 23:59:59 US/Eastern'],
  ['GTD', false, 'cancelled', '2999-01-31'],
  ['IOC', false, 'ended unfilled at the broker: it was valid for that moment only'],
  ['GTC', false, 'cancelled'],
  ['DAY', true, 'cancelled'],
] as const)(
  'an order valid %s that the broker has ended, asked to: %s, reads "%s"',
  async ([tif, isAsked, words, goodTillDate = '', endedAt = '2030-01-04T21:00Z', sentAt = '2030-01-04T15:00Z']) => {
    const answers = [{ success: true, orderId: '1', orderState: { status: 'Submitted' } }];
    const clock = manualClock(Date.parse(sentAt));
    const git = simulatedLedger(new MockBroker(), {}, { executeOperation: async () => answers[0], clock });
    const order = placeOperation('BUY', 3, 'AAPL', { orderType: 'LMT', lmtPrice: new Decimal(90), tif, goodTillDate });
    order.contract.exchange = 'SMART';
    await pushAll(git, order);
    if (isAsked) await pushAll(git, { action: 'cancelOrder', orderId: '1' });
    clock.set(Date.parse(endedAt) - clock.now());
    const update = { orderId: '1', symbol: 'AAPL', previousStatus: 'submitted', currentStatus: 'cancelled' } as const;
    await git.sync([update], lastKnownState([]));
    const [synced] = git.log();
    expect([synced?.operations[0]?.change, git.log().at(-1)?.operations[0]?.change]).toEqual(
      Array(2).fill(expect.stringMatching(`→ ${words}$`)),
    );
    expect(git.orderHistory()).toMatchObject([{ status: 'cancelled', timeInForce: tif }]);
    const isExpired = words.includes('time for which');
    expect(git.orderHistory()[0]?.isExpired).toBe(isExpired ? true : undefined);
    const outcomes = [words === 'cancelled' ? 'ended' : 'expired'];
    expect(git.status().refused).toEqual(isAsked ? undefined : [expect.objectContaining({ outcomes, isNews: true })]);
  },
);

test.for([
  ['cancelled', '20200131', 'expired'],
  ['unknown', '20200131', 'expired'],
  ['cancelled', '', 'ended'],
  ['unknown', '', 'unknown'],
] as const)('an order that is %s after the last day of its option, "%s", counts as %s', async ([currentStatus, lastDay, outcome]) => {
  const answer = { success: true, orderId: '1', orderState: { status: 'Submitted' } };
  const git = simulatedLedger(new MockBroker(), {}, { executeOperation: async () => answer });
  const order = placeOperation('BUY', 3, 'AAPL', { orderType: 'LMT', lmtPrice: new Decimal(90), tif: 'GTC' });
  Object.assign(order.contract, { lastTradeDateOrContractMonth: lastDay });
  await pushAll(git, order);
  await git.sync([{ orderId: '1', symbol: 'AAPL', previousStatus: 'submitted', currentStatus }], lastKnownState([]));
  expect(git.status().refused).toMatchObject([{ outcomes: [outcome] }]);
  const words = git.log()[0]?.operations[0]?.change ?? '';
  expect(words.includes('has ended with its option')).toBe(currentStatus === 'unknown' && outcome === 'expired');
});

test.for([
  ['2030-01-18T15:00Z', 'unknown', 'look at the broker'],
  ['2030-01-18T21:20Z', 'expired', 'ended with its option'],
] as const)(
  'an order for an option that its broker has forgotten at %s of its last day counts as %s',
  async ([endedAt, outcome, words]) => {
    const answer = { success: true, orderId: '1', orderState: { status: 'Submitted' } };
    const clock = manualClock(Date.parse('2030-01-18T14:40Z'));
    const git = simulatedLedger(new MockBroker(), {}, { executeOperation: async () => answer, clock });
    const order = placeOperation('BUY', 3, 'AAPL', { orderType: 'LMT', lmtPrice: new Decimal(90), tif: 'GTC' });
    Object.assign(order.contract, { secType: 'OPT', exchange: 'SMART', lastTradeDateOrContractMonth: '20300118' });
    await pushAll(git, order);
    clock.set(Date.parse(endedAt) - clock.now());
    await git.sync([{ orderId: '1', symbol: 'AAPL', previousStatus: 'submitted', currentStatus: 'unknown' }], lastKnownState([]));
    expect(git.status().refused).toMatchObject([{ outcomes: [outcome], operations: [expect.stringContaining(words)] }]);
  },
);

test('an order that has filled by other terms than it was sent with was changed before', async () => {
  const broker = new MockBroker();
  const git = simulatedLedger(broker);
  const limit = placeOperation('BUY', 1, 'AAPL', { orderType: 'LMT', lmtPrice: new Decimal(90) });
  const orderId = (await pushAll(git, limit)).submitted[0]?.orderId ?? '';
  await pushAll(git, { action: 'modifyOrder', orderId, changes: { lmtPrice: new Decimal(95) } });
  const filled = { previousStatus: 'submitted', currentStatus: 'filled', filledQty: '1', filledPrice: '94' } as const;
  await git.sync([{ orderId, symbol: 'AAPL', ...filled }], await stateOf(broker, []));
  expect(git.log().at(-1)?.operations[0]?.change).toMatch(/at 90 USD or less, .* → changed, and filled: 1 at 94$/);
});
