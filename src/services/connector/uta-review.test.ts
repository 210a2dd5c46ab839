import { connectorUtaReviewSchema, isReadWhole } from '@corvask/connector-protocol/uta-review.ts';
import { unreadAccount, type JsonOperation } from '@corvask/uta-protocol/account-readings.ts';
import { lastTradingDay } from '@corvask/uta-protocol/market-hours.ts';
import { failedReading } from '@corvask/uta-protocol/reading.ts';
import { expect, test } from 'vitest';
import {
  formatTelegramUtaConfirmPage,
  formatTelegramUtaDetailPage,
  formatTelegramUtaListPage,
} from '../../../services/connector/src/adapters/telegram-uta.ts';
import { silentAccount } from './silent-account-fixture.ts';
import { accountReview, buildConnectorUtaReview, type FindHeldUpPlan } from './uta-review.ts';

const contract = { symbol: 'AAPL', secType: 'STK', currency: 'USD' };
const placing = (order: object) => ({ action: 'placeOrder', contract, order: { action: 'BUY', orderType: 'LMT', ...order } });
const stop = {
  contract,
  order: { action: 'SELL', orderType: 'STP', totalQuantity: '10', auxPrice: '80' },
  orderId: '17',
  orderState: { status: 'Submitted' },
};

/** One account where these operations wait, and whose broker knows one order. */
async function reviewOf(
  staged: object[],
  label = 'Paper',
  getPositions: () => Promise<object[]> = () => Promise.reject(new Error('silent')),
  orders: object[] = [stop],
) {
  const account = { id: 'paper', label, health: { tier: 'trading' } as const };
  const wallet = { staged, pendingHash: 'h', pendingMessage: 'Buy', head: null, commitCount: 0 };
  const broker = { ...silentAccount, status: async () => wallet, getOrders: async () => orders, getPositions };
  const heldUpPlan: FindHeldUpPlan = async ({ accountId, hash }) =>
    label === 'Savings'
      ? { workspaceId: accountId, issueId: hash, title: 'Weekly VTI', count: 1, lastAt: Date.UTC(2030, 0, 7, 9) }
      : undefined;
  const accounts = { listUTAs: async () => [account], get: async () => broker as never };
  const review = await buildConnectorUtaReview(accounts, { mode: 'pro' }, heldUpPlan);
  return connectorUtaReviewSchema.parse(review).accounts[0] ?? expect.unreachable();
}

test('an account whose name nobody can see is shown by its id', async () => {
  expect(await reviewOf([], ' \u200b')).toMatchObject({ label: 'paper' });
});

test.for([
  ['an order', placing({ totalQuantity: '2147483647', lmtPrice: '5' }), 'Buy 2147483647 AAPL (share, USD) at 5.00 USD or less', true],
  ['one without an amount', placing({ lmtPrice: '5' }), 'Buy AAPL', false],
  ['one that is too long for a line', placing({ totalQuantity: '1', lmtPrice: '5', ocaGroup: 'x'.repeat(400) }), 'Buy 1 AAPL', false],
  ['a cancellation', { action: 'cancelOrder', orderId: '17' }, 'Cancel: Sell 10 AAPL (share, USD) once the price falls to 80.00 USD', true],
  ['one of an unknown order', { action: 'cancelOrder', orderId: '18' }, 'Cancel: order 18', false],
  ['a sale while positions are unknown', placing({ action: 'SELL', totalQuantity: '10', lmtPrice: '5' }), 'Sell 10 AAPL', false],
  ['a close while positions are unknown', { action: 'closePosition', contract }, 'Close all of AAPL (share, USD) at the market', false],
] as const)('%s can be approved in chat only when it is read whole', async ([, operation, words, isWhole]) => {
  const summary = expect.stringContaining(words) as string;
  const review = await reviewOf([operation]);
  expect(review).toMatchObject({ stagedCount: 1, hiddenOperationCount: 0, operations: [{ summary }] });
  expect(isReadWhole(review)).toBe(isWhole);
  expect(review.isIncomplete ?? false).toBe(!isWhole && !words.startsWith('Buy 1 ')); // that one is only too long
});

test('a purchase that waits says which later one it has kept from being prepared', async () => {
  const review = await reviewOf([placing({ totalQuantity: '1', lmtPrice: '5' })], 'Savings');
  expect([review.remarks?.[0], isReadWhole(review)]).toEqual([
    expect.stringMatching(
      /^“Weekly VTI” was due again on 7 January 2030 at .*, and could prepare nothing here while this waits\. If you want that order too, ask an agent to run it again once you have decided\.$/,
    ),
    true,
  ]);
});

test('beside a plan the owner reads of his stops for the same, and not of what it cancels itself', async () => {
  const other = { ...stop, contract: { ...contract, symbol: 'SPY' }, orderId: '18' };
  const second = { ...stop, order: { ...stop.order, auxPrice: '70' }, orderId: '19' };
  const { note } = await reviewOf([{ action: 'cancelOrder', orderId: '17' }], 'Paper', undefined, [stop, other, second]);
  expect(note).toMatch(/^Waits at the broker: Sell 10 AAPL [^;]* 70\.00 USD[^;]*\.$/);
});

test('a close names what would outlive its position', async () => {
  const held = [{ contract, side: 'long', quantity: '10' }];
  const { operations, remarks } = await reviewOf([{ action: 'closePosition', contract }], 'Paper', async () => held);
  expect(operations[0]?.summary).toBe('Sell all 10 AAPL (share, USD) at the market');
  expect(remarks).toContainEqual(expect.stringContaining('Cancel it first: Sell 10 AAPL (share, USD) once the price falls to 80.00 USD'));
});

test.for([
  ['10', ['Approve', 'Reject', 'Back']],
  ['20', ['Reject', 'Back']],
] as const)('the close of %s of 10 is offered as %j', async ([quantity, offered]) => {
  const review = await reviewOf([{ action: 'closePosition', contract, quantity }], 'Paper', async () => [
    { contract, side: 'long', quantity: '10' },
  ]);
  expect(formatTelegramUtaDetailPage(review).actions.flatMap((row) => row.map(({ text }) => text))).toEqual(offered);
});

test('what an order at the market comes to is told with the time of its prices: he may send it minutes later', async () => {
  const share = { ...contract, nerithId: 'paper|AAPL' };
  const order = { action: 'placeOrder', contract: share, order: { action: 'BUY', orderType: 'MKT', totalQuantity: '3', tif: 'DAY' } };
  const price = { state: 'there', value: { last: '100', timestamp: new Date().toISOString() } };
  const account = {
    ...silentAccount,
    status: async () => ({ staged: [order], pendingHash: 'h', pendingMessage: 'Buy' }),
    getOperationReadings: async (operations: readonly JsonOperation[]) => ({
      ...unreadAccount(operations, failedReading),
      quotes: [[share.nerithId, price]],
    }),
  };
  const { remarks } = await accountReview((await account.status()) as never, account as never);
  expect(remarks?.slice(0, 2)).toEqual(['About 300.00 USD', expect.stringMatching(/^By prices of \d\d:\d\d/)]);
});

test('a way out of all positions is read whole, as far as a message goes', async () => {
  const exits = Array.from({ length: 60 }, () => ({ action: 'cancelOrder', orderId: '17' }));
  expect(await reviewOf(exits.slice(0, 16))).toMatchObject({ stagedCount: 16, hiddenOperationCount: 0, operations: { length: 16 } });
  expect((await reviewOf(exits)).hiddenOperationCount).toBeGreaterThan(0);
});

/** Of so many positions, each of which has a stop that would go on without it unless it is cancelled before, and of other orders to cancel. */
async function reviewOfCloses(count: number, { cancelsFirst = false, others = 0 } = {}) {
  const contracts = Array.from({ length: count }, (_, index) => ({ ...contract, symbol: `S${index}`, nerithId: `paper|S${index}` }));
  const held = contracts.map((one) => ({ contract: one, side: 'long', quantity: '10' }));
  const stops = contracts.map((one, index) => ({ ...stop, contract: one, orderId: String(index) }));
  const exits = contracts.flatMap((one, index) => [
    ...(cancelsFirst ? [{ action: 'cancelOrder', orderId: String(index) }] : []),
    { action: 'closePosition', contract: one },
  ]);
  const cancellations = Array.from({ length: others }, () => ({ action: 'cancelOrder', orderId: 'other' }));
  const other = { ...stop, contract: { ...contract, symbol: 'OTHER' }, orderId: 'other' };
  return reviewOf([...cancellations, ...exits], 'Paper', async () => held, [...stops, other]);
}

test.for([
  [2, {}, true],
  [12, {}, false],
  [12, { cancelsFirst: true }, true],
  [6, { others: 18 }, false],
] as const)('%i closes with %o are approved in a chat only with all that there is to mind: %s', async ([count, more, isApproved]) => {
  const review = await reviewOfCloses(count, more);
  const isOffered = isReadWhole(review);
  const { text } = formatTelegramUtaConfirmPage(review, 'push');
  if (isOffered) expect(text).toMatch(/This sends the committed operations to the broker\.$/);
  expect(isOffered).toBe(isApproved);
  expect(review.remarks?.at(-1)?.startsWith('There is more to mind than fits here')).toBe(!isApproved);
  const page = formatTelegramUtaDetailPage(review).text;
  expect([page.includes('not shown'), page.includes('\n\nApprove from Brivora → ')]).toEqual([false, !isApproved]);
});

const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString();

test('what became of orders within a day is told, however it went', async () => {
  const expired = { hash: 'x', message: '[sync] AAPL cancelled', timestamp: hoursAgo(1), outcomes: ['expired'], isNews: true };
  const words =
    'Buy 2 AAPL (share, USD) at 95.00 USD or less, valid until the close → ended unfilled at the broker: the time for which it was valid is over';
  const trade = { contract, side: 'BUY', quantity: '3', source: 'order', commitHash: 'y' };
  const status = async () => ({ staged: [], pendingHash: null, pendingMessage: null, refused: [{ ...expired, operations: [words] }] });
  const tradeHistory = async () => [
    { ...trade, price: '94.5', timestamp: hoursAgo(2) },
    { ...trade, price: '90', timestamp: new Date(lastTradingDay(Date.now()) - 3_600_000).toISOString() },
  ];
  const broker = { ...silentAccount, status, getOrders: async () => [], tradeHistory };
  const health = { tier: 'trading' } as const;
  const accounts = { listUTAs: async () => [{ id: 'paper', label: 'Paper', health }], get: async () => broker as never };
  const { note } = (await buildConnectorUtaReview(accounts, { mode: 'pro' })).accounts[0]!;
  expect(note).toBe(
    'An order has ended: Buy 2 AAPL at 95.00 USD or less. Ended unfilled at the broker: the time for which it was valid is over.\nBought 3 AAPL at 94.50.',
  );
});

test('what became of the order that he has just approved, and which others wait, is told before the news of a busy day', async () => {
  const operations = [
    'Buy 10 F (share, USD) at the market, valid until the close → refused: Cancel that one first, or let it fill: Sell 100 F.',
  ];
  const refused = [3, 4, 5, 6, 7, 8].map((hours) => ({ hash: `${hours}`, timestamp: hoursAgo(hours), outcomes: ['refused'], operations }));
  const status = async () => ({ staged: [], pendingHash: null, pendingMessage: null, refused });
  const trade = { contract, side: 'BUY', quantity: '2', price: '120', source: 'order', timestamp: hoursAgo(0) };
  const waiting = stop;
  const account = {
    ...silentAccount,
    status,
    getOrders: async () => [waiting, { ...waiting, order: { ...waiting.order, auxPrice: '85' } }, { ...waiting, attachedTo: '7' }],
    tradeHistory: async () => [trade],
  };
  const listed = { id: 'paper', label: 'Paper', health: { tier: 'trading' } as const };
  const answer = await buildConnectorUtaReview({ listUTAs: async () => [listed], get: async () => account as never }, { mode: 'pro' });
  const review = connectorUtaReviewSchema.parse(answer);
  const latest =
    /Bought 2 AAPL at 120\.00\.\sWaits at the broker: Sell 10 AAPL ((?! more )[^])* 80\.00 USD[^]*; Sell 10 AAPL ((?! more )[^])* 85\.00 USD((?! more )[^])*\.\sNot carried out: Buy 10 F/;
  expect(formatTelegramUtaListPage(review).text).toMatch(latest);
  const { text } = formatTelegramUtaDetailPage(review.accounts[0]!);
  expect(text).toMatch(latest);
  expect(text.match(/Not carried out/g)).toHaveLength(6);
});

test('beside an order that waits, only what still needs its owner is told, below that', async () => {
  const happened = {
    refused: 'Buy 10 F at the market → refused: Closed',
    stopEnded: 'Sell 3 SPY once the price falls to 80',
    positionChanged: 'Your 1 AAPL is gone → Probably split',
  };
  const refused = Object.entries(happened).map(([outcome, operation]) => ({
    hash: outcome,
    timestamp: hoursAgo(3),
    outcomes: [outcome],
    operations: [operation],
  }));
  const status = async () => ({
    staged: [placing({ totalQuantity: '1', lmtPrice: '5' })],
    pendingHash: 'h',
    pendingMessage: 'Dip',
    refused,
  });
  const listed = { id: 'paper', label: 'Paper', health: { tier: 'trading' } as const };
  const account = { ...silentAccount, status } as never;
  const [review] = (await buildConnectorUtaReview({ listUTAs: async () => [listed], get: async () => account }, { mode: 'pro' })).accounts;
  expect(formatTelegramUtaDetailPage(review!).text).toMatch(
    /^Paper\nwaiting for approval\nCommit: Dip\n\n· Buy 1 AAPL [^]*\n\nApart from this: A stop has ended: Sell 3 SPY [^\n]* held without it\.$/,
  );
});

test.for([
  [8, 250, '8 operations · 1 not shown'],
  [12, 1, '12 operations · 4 not shown'],
] as const)('of %i orders of more than %i letters a page leaves some out, and says so', async ([count, length, words]) => {
  const order = placing({ totalQuantity: '1', lmtPrice: '5', ocaGroup: 'x'.repeat(length) });
  const review = await reviewOf(Array.from({ length: count }, () => order));
  const { text } = formatTelegramUtaDetailPage(review);
  expect(text.match(/^· /gm)).toHaveLength(count - review.hiddenOperationCount);
  expect(text).toContain(`\n\n${words}.\nApprove from Brivora → `);
});

/** Of ten accounts, something waits in the last one. In the first, a restart has cut off a commit and dropped another, and shares were split. */
async function oneOfTen(id: string) {
  const waits = id === 'account 9' && {
    staged: [placing({ totalQuantity: '1', lmtPrice: '5' })],
    pendingHash: 'h',
    pendingMessage: 'Buy',
  };
  const lost = id === 'account 0' && {
    dropped: { hash: 'x', message: 'Buy two', timestamp: '' },
    cutOff: { hash: 'y', message: 'Sell', timestamp: '' },
    refused: [
      {
        hash: 'y',
        message: 'Sell',
        timestamp: '',
        operations: ['Sell 3 AAPL → not sent: it was late.', 'Buy 1 SPY → not sent: it was late.'],
      },
      { hash: 'z', message: '', timestamp: '', operations: ['Your 2 SPY are gone → Probably split'], outcomes: ['positionChanged'] },
    ],
  };
  const status = async () => ({ staged: [], pendingHash: null, pendingMessage: null, head: null, commitCount: 0, ...waits, ...lost });
  const show = async () => ({ operations: [placing({ totalQuantity: '2', lmtPrice: '5' })] });
  return { ...silentAccount, status, show, getOrders: async () => [], tradeHistory: async () => [] } as never;
}

test('an account in which something waits comes before idle ones, and what a restart has stopped or others have changed is told', async () => {
  const health = { tier: 'trading' } as const;
  const ids = Array.from({ length: 10 }, (_, index) => `account ${index}`);
  const review = await buildConnectorUtaReview(
    { listUTAs: async () => ids.map((id) => ({ id, label: id, health })), get: oneOfTen },
    { mode: 'pro' },
  );
  const { accounts, waitingCount, hiddenAccountCount } = connectorUtaReviewSchema.parse(review);
  expect([accounts[0]?.id, accounts[1]?.id, waitingCount, hiddenAccountCount]).toEqual(['account 9', 'account 0', 1, 2]);
  expect(accounts[1]?.note).toMatch(
    /being sent: Sell 3 AAPL → not sent: it was late; Buy 1 SPY → not sent: it was late\.\nNot sent, since this account was connected anew before it went out: Buy 2 AAPL.*\.\nYour 2 SPY are gone\. Probably split\./,
  );
});
