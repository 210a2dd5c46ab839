/*
 * Runs a trading account against a simulated Alpaca and checks that the account's ledger and the
 * broker's orders agree after changes, cancellations, refusals, splits and fills. A test stages
 * drafts, and push commits all that are staged and sends them as one batch, in which the fate of
 * one draft can decide whether a later one is sent. The tests then often alter the simulated
 * broker directly, by price, status or failure, and let orderSync read the result before they look
 * at account.git. Most orders are spread from the shared limit and stop, so their size of 5 and
 * their prices run through the expectations.
 */
import { randomUUID } from 'node:crypto';
import { pause } from '@corvask/base/clock.ts';
import { Decimal } from 'decimal.js';
import { eventually } from '@corvask/testing/eventually.ts';
import { plainFormats } from '@corvask/uta-protocol/number-formats.ts';
import { sentenceOf } from '@corvask/uta-protocol/order-words.ts';
import { outcomeReport } from '@corvask/uta-protocol/outcome-words.ts';
import { weigh } from '@corvask/uta-protocol/weigh.ts';
import { expect, test, vi } from 'vitest';
import { jsonFormOf } from '../../../src/domain/trading/git/commit-record.ts';
import { openAtAlpaca } from './alpaca-account-fixture.ts';

/**
 * Shares are bought at 100 unless a test sets a price, so this purchase at 90 waits until the
 * price falls or its limit is raised.
 */
const limit = { nerithId: 'alpaca|AAPL', action: 'BUY', orderType: 'LMT', totalQuantity: '5', lmtPrice: '90', tif: 'GTC' } as const;
type Opened = Awaited<ReturnType<typeof openAtAlpaca>>;

/** A change puts a new order in the place of the old one, and its id is never told. */
const changes: [string, (opened: Opened, orderId: string) => unknown][] = [
  [
    'here, when the answer was lost',
    async ({ alpaca, account, push }, orderId) => {
      // The change reaches Alpaca and only its answer is dropped, so a second order exists
      // although the account was never told its id.
      alpaca.fail({ request: /^PATCH/, act: 'drop', when: 'after' });
      const answered = Promise.withResolvers<void>();
      alpaca.delayAnswer(/^PATCH/, answered.promise);
      account.stageModifyOrder({ orderId, lmtPrice: '95' });
      const pushing = push();
      await vi.waitFor(() => expect(alpaca.orders).toHaveLength(2), { interval: 1, timeout: 60_000 }); // the clock runs fast
      // The answer is held back until the lookups fail too. Otherwise the account could find the
      // new order by asking, and the push would not end as unknown.
      alpaca.fail({ request: /^GET orders/, act: 503, times: 1000 });
      answered.resolve();
      expect((await pushing).rejected).toMatchObject([{ status: 'unknown' }]);
      alpaca.heal();
      // The caller syncs next, so the connection has to be back before this change counts as done.
      await eventually(() => expect(account.health).toBe('healthy'));
    },
  ],
  ['at the page of Alpaca', ({ alpaca }, orderId) => alpaca.replace(orderId, { limit_price: '95' })],
  [
    'at the page of Alpaca, twice and half-way',
    ({ alpaca }, orderId) => {
      // Two shares are filled on the first order, and the next two carry the other 3. The ledger
      // has to add 2 + 3 along a chain of three orders to reach 5.
      alpaca.fill(orderId, 2);
      alpaca.replace(alpaca.replace(orderId, { limit_price: '80', qty: '3' }).id, { limit_price: '95' });
    },
  ],
];

test.for(changes)('an order that was changed %s goes on as one order', async ([, change]) => {
  // Run twice, since the successor may be seen first while it waits or only once it has filled.
  for (const isSeenWaiting of [false, true]) {
    await using opened = await openAtAlpaca();
    const { alpaca, account, push } = opened;
    account.stagePlaceOrder(limit);
    const { orderId = '' } = (await push()).submitted[0]!;
    await change(opened, orderId);
    // Three ways by which the account can come upon the successor: its own orders, orders from
    // elsewhere, and positions. None of them may count it as a second purchase.
    const syncAll = async () => {
      await account.orderSync.sync();
      await account.orderSync.observeExternalOrders();
      await account.reader.getPositions();
    };
    if (isSeenWaiting) {
      await syncAll();
      // The ledger and the reader both go on using the first id, although Alpaca now lists the
      // order under another one.
      expect(account.git.getPendingOrderIds()).toMatchObject([{ orderId }]);
      expect(await account.reader.getOrders([orderId])).toMatchObject([{ orderId, orderState: { status: 'Submitted' } }]);
    }
    alpaca.setPrice('AAPL', 95);
    await syncAll();
    // The second round has nothing new to find and must not record the fill again; the history of
    // trades is checked for exactly one purchase.
    await syncAll();
    // toMatchObject wants arrays of equal length, so the rest of the history is matched with
    // itself and only the newest entry is really checked.
    expect(account.git.orderHistory()).toMatchObject([
      { orderId, status: 'filled', filledQty: '5' },
      ...account.git.orderHistory().slice(1),
    ]);
    const trades = account.git.tradeHistory();
    expect(trades).toMatchObject([{ side: 'BUY', quantity: '5', source: 'order' }]);
    // Adds up what was paid over the whole chain of orders. The price in the ledger times 5 must
    // give the same sum, which makes it an average weighted by the size of each fill.
    const value = alpaca.orders.reduce((sum, { filled, average }) => sum.add(filled.mul(average)), alpaca.orders[0]!.filled.mul(0));
    expect(Number(trades[0]?.price) * 5).toBe(value.toNumber());
    expect(String(account.git.costBasis(limit)?.qty)).toBe('5');
  }
});

test('an order that fills while a change made elsewhere is on its way does not seem to wait for ever', async () => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, push } = opened;
  account.stagePlaceOrder(limit);
  const { orderId = '' } = (await push()).submitted[0]!;
  const waiting = alpaca.replace(orderId, { limit_price: '80' });
  const next = alpaca.replace(waiting.id, { limit_price: '85' });
  // The chain is now 90, 80, 85, with the middle order caught between waiting and replaced. The
  // account must still show one waiting order under the first id.
  waiting.status = 'pending_replace';
  expect(await account.reader.getWaitingOrders()).toMatchObject([{ orderId }]);
  Object.assign(waiting, { status: 'new' });
  // The change to 85 fails and the order at 80 lives on, so a price of 80 fills the middle of the
  // chain. Following the chain to its end would find only a rejected order.
  Object.assign(next, { status: 'rejected' });
  alpaca.setPrice('AAPL', 80);
  await account.orderSync.sync();
  expect(account.git.orderHistory()).toMatchObject([{ orderId, status: 'filled', filledQty: '5' }]);
});

test('an order that was changed here is never told as cancelled', async () => {
  await using opened = await openAtAlpaca();
  const { account, push } = opened;
  account.stagePlaceOrder(limit);
  const { orderId = '' } = (await push()).submitted[0]!;
  account.stageModifyOrder({ orderId, lmtPrice: '95' });
  const [changed] = (await push()).submitted;
  expect((await account.orderSync.sync()).updates).toMatchObject([{ orderId, replacedBy: changed?.orderId }]);
  // Collects the commit messages and the words of every operation, since either could call the
  // replaced order cancelled.
  const told = account.git.log().flatMap(({ message, operations }) => [message, ...operations.map(({ change }) => change)]);
  expect(told.filter((words) => words?.endsWith(' cancelled'))).toEqual([]);
});

// The refusal comes at once or after a quarter of an hour, by which time the change has already
// been synced once as taken.
test.for([0, 15])('a change that is refused %i minutes after it was taken leaves the order as it was', async (minutes) => {
  for (const fills of [true, false]) {
    await using opened = await openAtAlpaca();
    const { alpaca, account, clock, push } = opened;
    account.stagePlaceOrder(limit);
    const { orderId = '' } = (await push()).submitted[0]!;
    // Has to come before the change is sent: the replacement then stays unconfirmed, and the test
    // sets both statuses by hand.
    alpaca.setSlowReplacements();
    account.stageModifyOrder({ orderId, totalQuantity: '6' });
    await push();
    await account.orderSync.sync();
    await pause(minutes * 60_000, clock);
    const [old, changed] = alpaca.orders;
    old!.status = 'new';
    changed!.status = 'rejected';
    if (fills) alpaca.setPrice('AAPL', 90);
    await account.orderSync.sync();
    await account.orderSync.sync();
    const words = / → refused: this change was not made, and the order stayed as it was$/;
    expect(account.git.status().refused).toMatchObject([{ operations: [expect.stringMatching(words)] }]);
    // The quantity is 5 again and not the 6 that was asked for, whether the old order has filled
    // or still waits.
    expect(account.git.orderHistory()).toMatchObject([{ orderId, status: fills ? 'filled' : 'submitted', quantity: '5' }]);
    // When nothing was filled, the first id must still work for a cancellation.
    if (fills) expect(account.git.tradeHistory()).toMatchObject([{ side: 'BUY', quantity: '5', price: '90' }]);
    else expect((await account.cancelAtOnce({ orderId }, 'Cancel')).submitted).toMatchObject([{ status: 'cancelled' }]);
  }
});

test('a stop that was moved, and is rejected once its price is reached, is told as ended', async () => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, clock, push } = opened;
  account.stagePlaceOrder({ ...limit, orderType: 'MKT', tif: 'DAY', lmtPrice: undefined });
  // stop is declared further down. That works because the tests run only after the whole module
  // has been evaluated.
  account.stagePlaceOrder(stop);
  const orderId = (await push()).submitted[1]?.orderId ?? '';
  account.stageModifyOrder({ orderId, auxPrice: '85' });
  await push();
  await pause(60_000, clock);
  await account.orderSync.sync();
  // This replacement was in force for a minute before it was rejected, so it ends the stop. In the
  // test above the change was never confirmed, and the old order went on.
  alpaca.orders.at(-1)!.status = 'rejected';
  await account.orderSync.sync();
  expect(account.git.status().refused).toMatchObject([{ outcomes: ['stopEnded'] }]);
});

test('a part is sold once Alpaca has made the stop smaller, which it confirms before', async () => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, clock, push } = opened;
  account.stagePlaceOrder({ ...limit, orderType: 'MKT', tif: 'DAY', lmtPrice: undefined });
  account.stagePlaceOrder(stop);
  const orderId = (await push()).submitted[1]?.orderId ?? '';
  alpaca.setSlowReplacements();
  // The stop holds all 5 shares. It has to shrink to 3 before the other 2 are free to be sold, so
  // the sale waits for Alpaca's confirmation.
  account.stageModifyOrder({ orderId, totalQuantity: '3' });
  account.stageClosePosition({ nerithId: limit.nerithId, qty: '2' });
  // Not awaited yet, since it can end only after the change is confirmed below. Awaiting it here
  // would leave nobody to confirm.
  const pushing = push();
  // The third order, after the purchase and the first stop, is the smaller stop. Its arrival shows
  // that the change was sent.
  while (alpaca.orders.length < 3) await pause(10, clock);
  await pause(1000, clock);
  const [, old, changed] = alpaca.orders;
  Object.assign(old!, { status: 'replaced', replacedBy: changed!.id });
  changed!.status = 'new';
  expect((await pushing).submitted).toMatchObject([{ orderId: changed!.id }, { status: 'filled', filledQty: '2' }]);
});

test('an order that was changed elsewhere is changed and cancelled by the id that is known', async () => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, push } = opened;
  account.stagePlaceOrder(limit);
  const { orderId = '' } = (await push()).submitted[0]!;
  alpaca.replace(orderId, { limit_price: '80' });
  account.stageModifyOrder({ orderId, lmtPrice: '85' });
  const [changed] = (await push()).submitted;
  alpaca.replace(changed?.orderId ?? '', { limit_price: '86' });
  account.stageCancelOrder({ orderId: changed?.orderId ?? '' });
  expect((await push()).submitted).toMatchObject([{ status: 'cancelled' }]);
  // Both known ids were out of date when they were used, yet each request reached the order then
  // in force. Only the last of the chain is canceled.
  expect(alpaca.orders.map(({ limit: price, status }) => `${String(price)} ${status}`)).toEqual([
    '90 replaced',
    '80 replaced',
    '85 replaced',
    '86 canceled',
  ]);
});

test('an exit is held against the purchase that it waits for, not against the price', async () => {
  await using opened = await openAtAlpaca();
  const { account, push } = opened;
  const exits = { takeProfit: { price: '95' }, stopLoss: { price: '80' } };
  account.stagePlaceOrder({ ...limit, lmtPrice: '90', tif: 'GTC', ...exits });
  const [entry] = (await push()).submitted;
  const exitId = (kind: string) => entry!.legs!.find((leg) => leg.kind === kind)!.orderId;
  // Only asks whether a change could be made and stages nothing. That is why the stop loss still
  // counts as 80 below, although 85 was found feasible before.
  const assertChangeFeasible = (orderId: string, prices: object) => account.assertChangeFeasible({ modify: { orderId, ...prices } });
  await assertChangeFeasible(exitId('stopLoss'), { auxPrice: '85' });
  // 92 lies under the market's 100, where a sale would go through at once, but above the 90 at
  // which the shares are to be bought. Only the second comparison counts before the entry has
  // filled.
  await assertChangeFeasible(exitId('takeProfit'), { lmtPrice: '92' });
  await expect(assertChangeFeasible(exitId('stopLoss'), { auxPrice: '91' })).rejects.toThrow('a stop loss at 91 would sell at once');
  // The same rule from the other side: with the entry at 79, the stop loss at 80 would already be
  // past when the purchase is made.
  await expect(assertChangeFeasible(entry!.orderId!, { lmtPrice: '79' })).rejects.toThrow('a stop loss at 80 would sell at once');
  await expect(assertChangeFeasible(exitId('stopLoss'), { takeProfit: '92' })).rejects.toThrow('Change the order that takes it');
  await account.assertChangeFeasible({ cancel: { orderId: exitId('stopLoss') } });
  // This draft is staged and not sent, and is still counted: the exits end with their entry, so a
  // later change to one of them has nothing left to act on.
  account.stageCancelOrder({ orderId: entry!.orderId! });
  await expect(assertChangeFeasible(exitId('takeProfit'), { totalQuantity: '13' })).rejects.toThrow('ends with a draft before this one');
});

test('exits that were moved still end each other, and sell once', async () => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, push } = opened;
  // Leaves the key lmtPrice out altogether, so the market order has no limit to carry along.
  const { lmtPrice: _, ...atMarket } = limit;
  account.stagePlaceOrder({ ...atMarket, orderType: 'MKT', takeProfit: { price: '120' }, stopLoss: { price: '80' } });
  const [bought] = (await push()).submitted;
  const [profit, stop] = bought!.legs!;
  // The second argument lists drafts that go before this one. Cancelling the take profit ends the
  // stop as well, so moving the stop after it is refused.
  const moved = account.assertChangeFeasible({ modify: { orderId: stop!.orderId, auxPrice: '90' } }, [
    { action: 'cancelOrder', orderId: profit!.orderId },
  ]);
  await expect(moved).rejects.toThrow('ends with a draft before this one');
  for (const { orderId, kind } of bought!.legs!)
    account.stageModifyOrder({ orderId, ...(kind === 'takeProfit' ? { lmtPrice: '115' } : { auxPrice: '90' }) });
  expect((await push()).rejected).toEqual([]);
  // 89 is under the moved stop at 90 but above the old one at 80, so a sale proves that the new
  // price is in force.
  alpaca.setPrice('AAPL', 89);
  await account.orderSync.sync();
  expect(account.git.tradeHistory()).toMatchObject([{ side: 'SELL', quantity: '5', price: '89' }, { side: 'BUY' }]);
  // Nothing is pending, so the take profit ended with the stop. Had it stayed, it could have sold
  // the same 5 shares again.
  expect([account.git.getPendingOrderIds(), account.git.status().refused]).toEqual([[], undefined]);
});

test('a close names the exits that hold the shares, and goes well once they are cancelled with it', async () => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, push } = opened;
  const exits = { takeProfit: { price: '120' }, stopLoss: { price: '80' } };
  const { lmtPrice: _, ...atMarket } = limit;
  account.stagePlaceOrder({ ...atMarket, orderType: 'MKT', ...exits });
  const [bought] = (await push()).submitted;
  const ids = bought!.legs!.map(({ orderId }) => orderId);
  account.stageClosePosition({ nerithId: limit.nerithId });
  const { error } = (await push()).rejected[0]!;
  expect(error).toMatch(/^The broker keeps for another order what this one would sell\. Cancel that one first: Sell 5 AAPL /);
  // Both ids have to be in the message, since the shares come free only when both exits are
  // cancelled.
  expect(ids.filter((id) => error?.includes(id))).toEqual(ids);
  // Staged ahead of the close in the same push; the order matters, because the close is refused
  // while the exits hold the shares.
  for (const orderId of ids) account.stageCancelOrder({ orderId });
  account.stageClosePosition({ nerithId: limit.nerithId });
  expect((await push()).submitted.map(({ status }) => status)).toEqual(['cancelled', 'cancelled', 'filled']);
  expect([...alpaca.positions]).toEqual([]);
});

test('an order that was changed is not cancelled or changed by its old id', async () => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, push } = opened;
  account.stagePlaceOrder(limit);
  const { orderId = '' } = (await push()).submitted[0]!;
  // All three drafts name the same id. The first gives the order a new one, so the other two are
  // refused with its name, where a change made elsewhere would be followed silently.
  account.stageModifyOrder({ orderId, totalQuantity: '6' });
  account.stageCancelOrder({ orderId });
  account.stageModifyOrder({ orderId, lmtPrice: '95' });
  const { submitted, rejected } = await push();
  const error = `The order was changed before, and is ${submitted[0]?.orderId} since: name that one`;
  expect(rejected).toMatchObject([{ error }, { error }]);
  expect(alpaca.orders.map(({ status }) => status)).toEqual(['replaced', 'new']);
});

test('who decides on an order that he has changed since it was to be cancelled reads of the one that will be', async () => {
  await using opened = await openAtAlpaca();
  const { account, push } = opened;
  account.stagePlaceOrder(limit);
  const { orderId = '' } = (await push()).submitted[0]!;
  account.stageCancelOrder({ orderId });
  // Committed but not pushed, so the cancellation waits for a decision while the owner changes the
  // order under it.
  const { hash } = account.commit('by an agent');
  await account.changeAtOnce({ orderId, lmtPrice: '95' }, 'his own', Infinity);
  const operations = jsonFormOf(account.git.status().staged);
  const readings = await account.operationReader.read(operations, { once: true });
  const [cancellation] = weigh(operations, { ...readings, limits: [], isPaper: false, now: 0 }).operations;
  expect(sentenceOf(cancellation!.words)).toMatch(/^Cancel: Buy 5 AAPL .* at 95 USD or less/); // and not of one that has ended
  // The cancellation was written with the id from before the change, and still ends the order at
  // 95 that the owner has read about.
  expect((await account.push(hash)).submitted).toMatchObject([{ status: 'cancelled' }]);
});

/**
 * Sells the same 5 shares once the price falls to 80. lmtPrice is set to undefined to override the
 * 90 that comes with the spread.
 */
const stop = { ...limit, action: 'SELL', orderType: 'STP', lmtPrice: undefined, auxPrice: '80' } as const;
const oldOrderStaysText = /^Not sent: an order before it, .* was not taken/;

// The last two columns are the trigger prices of the stops that still wait at Alpaca, and one
// pattern for each refused draft, in the order of the drafts.
test.for<[string, (account: Opened['account'], oldStop: string, alpaca: Opened['alpaca']) => void, waiting: string[], refused: unknown[]]>([
  [
    'is kept when the new one is refused',
    (account, orderId) => {
      // The old stop holds all 5 shares, so a second one finds none left. The cancellation comes
      // after it and is held back, or the position would be without a stop.
      account.stagePlaceOrder({ ...stop, auxPrice: '85' });
      account.stageCancelOrder({ orderId });
    },
    ['80'],
    [/insufficient qty/, oldOrderStaysText],
  ],
  [
    'is kept when the position cannot be closed',
    (account, orderId) => {
      account.stageClosePosition({ nerithId: limit.nerithId });
      account.stageCancelOrder({ orderId });
    },
    ['80'],
    [/keeps for another order/, oldOrderStaysText],
  ],
  [
    'is kept while nobody knows whether the new one was taken',
    (account, orderId, alpaca) => {
      // The connection drops, so it is open whether the new stop exists. For the old one this
      // counts like a refusal: it stays until the answer is known.
      alpaca.fail({ request: /^POST orders/, act: 'drop' });
      account.stagePlaceOrder({ ...stop, auxPrice: '85' });
      account.stageCancelOrder({ orderId });
    },
    ['80'],
    [/outcome unknown/, /^Not sent: nobody knows yet/],
  ],
  [
    'is cancelled with a close that comes too late, since it would open a position',
    (account, orderId, alpaca) => {
      account.stageClosePosition({ nerithId: limit.nerithId });
      account.stageCancelOrder({ orderId });
      // The shares are gone between staging and sending. The stop now guards nothing, and left
      // waiting it would sell shares that nobody holds, so here a failed close does not keep it.
      alpaca.positions.clear();
    },
    [],
    [/No position in AAPL/],
  ],
  [
    'is replaced when it is cancelled first',
    (account, orderId) => {
      account.stageCancelOrder({ orderId });
      account.stagePlaceOrder({ ...stop, auxPrice: '85' });
    },
    ['85'],
    [],
  ],
  [
    'comes back when the new one is refused after it',
    (account, orderId) => {
      account.stageCancelOrder({ orderId });
      // 7 is more than the 5 held, so the new stop is refused after the old one has already been
      // cancelled. The account then places the old one again at 80.
      account.stagePlaceOrder({ ...stop, totalQuantity: '7' });
    },
    ['80'],
    [/the stop that was cancelled for it waits again/],
  ],
  [
    'is cancelled although a purchase is refused',
    (account, orderId) => {
      // 99,999 shares at 90 would cost 8,999,910. A purchase does not take the place of a stop on
      // a long position, so its refusal does not hold back the cancellation.
      account.stagePlaceOrder({ ...limit, totalQuantity: '99999' });
      account.stageCancelOrder({ orderId });
    },
    [],
    [/buying power/],
  ],
])('a stop %s', async ([, stage, waiting, refused]) => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, push } = opened;
  account.stagePlaceOrder({ ...limit, orderType: 'MKT', lmtPrice: undefined, tif: 'DAY' });
  account.stagePlaceOrder(stop);
  const oldStop = (await push()).submitted[1]?.orderId ?? '';
  stage(account, oldStop, alpaca);
  const { rejected } = await push();
  // toEqual compares the lengths too, so a refusal that the row does not list fails the test.
  expect(rejected.map(({ error }) => error)).toEqual(refused.map((error) => expect.stringMatching(error as RegExp)));
  expect(alpaca.orders.filter(({ status }) => status === 'new').map(({ stop: price }) => String(price))).toEqual(waiting);
});

test('of a stop that is back, since another one was refused, its owner reads that, and is not asked to cancel it', async () => {
  await using opened = await openAtAlpaca();
  const { account, push } = opened;
  account.stagePlaceOrder({ ...limit, orderType: 'MKT', lmtPrice: undefined, tif: 'DAY' });
  account.stagePlaceOrder(stop);
  account.stageCancelOrder({ orderId: (await push()).submitted[1]?.orderId ?? '' });
  account.stagePlaceOrder({ ...stop, totalQuantity: '7' });
  // Two drafts were staged, but the record holds a third operation at index 2: the stop that the
  // account has put back by itself.
  const { operations, results } = jsonFormOf(account.git.show((await push()).hash)!);
  const readings = { result: results[2], history: [], orders: [], isPaper: false, formats: plainFormats };
  const report = outcomeReport(operations[2]!, readings);
  expect(report).toEqual({ kind: 'waits', title: 'The stop waits again', text: expect.stringMatching(/^Sell .* 80/) });
});

test('the stop of a short position that was opened elsewhere is kept when the new one is refused', async () => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, push } = opened;
  const guard = { ...stop, action: 'BUY', auxPrice: '120' } as const;
  account.stagePlaceOrder(guard);
  const { orderId = '' } = (await push()).submitted[0]!;
  // The short position is set at the broker directly, so the account has no sale of its own that
  // explains it and must learn of it by reading positions.
  alpaca.positions.set('AAPL', { qty: new Decimal(-5), average: new Decimal(100) });
  account.stagePlaceOrder({ ...guard, auxPrice: '110', totalQuantity: '99999' });
  account.stageCancelOrder({ orderId });
  // A refused purchase held back no cancellation in the table above. Here the purchase is the
  // guard of a short position, so the old stop at 120 has to stay.
  expect((await push()).rejected).toMatchObject([{}, { error: expect.stringMatching(oldOrderStaysText) }]);
  expect(alpaca.orders.map(({ status }) => status)).toEqual(['new']);
});

test('a sale of all that is cancelled before the market opens is named by what it was to sell', async () => {
  await using opened = await openAtAlpaca({ cash: '100000' });
  const { account, push, alpaca } = opened;
  account.stagePlaceOrder({ nerithId: 'alpaca|AAPL', action: 'BUY', orderType: 'MKT', totalQuantity: '10' });
  await push();
  // With the market closed the sale waits instead of filling, which leaves something to cancel.
  alpaca.setMarketOpen(false);
  account.stageClosePosition({ nerithId: 'alpaca|AAPL' });
  // The default is evaluated only when the list is empty, and then fails the test at this spot.
  const [{ orderId = '' } = expect.unreachable()] = (await push()).submitted;
  await account.cancelAtOnce({ orderId }, 'Not now');
  // The close named no quantity, so the 10 has to come from what was held when it was sent.
  expect(account.git.log({ limit: 1 })[0]?.operations[0]?.change).toMatch(/^Cancel: Sell 10 AAPL .* → cancelled/);
});

test('the owner cancels an order also while nobody can read the account', async () => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, push } = opened;
  account.stagePlaceOrder(limit);
  const { orderId = '' } = (await push()).submitted[0]!;
  alpaca.fail({ request: /^GET (account|positions)/, act: 503, times: 1000 });
  // Reads until enough failures have turned the account offline. The errors are expected and
  // dropped; orders are not covered by the failing pattern and can still be cancelled.
  while (account.health !== 'offline') await account.reader.getAccount().catch(() => undefined);
  expect((await account.cancelAtOnce({ orderId }, 'Cancel')).submitted).toMatchObject([{ status: 'cancelled' }]);
  expect(alpaca.orders.map(({ status }) => status)).toEqual(['canceled']);
});

test('an order is told with its fill at once also when Alpaca takes no more questions for a while', async () => {
  await using opened = await openAtAlpaca();
  const { account, clock, push } = opened;
  // 200 questions are started and not awaited, so they are ahead of the purchase and use up what
  // Alpaca allows for a while.
  const questions = Array.from({ length: 200 }, () => account.broker.getOrder(randomUUID()));
  account.stagePlaceOrder({ ...limit, orderType: 'MKT', lmtPrice: undefined, tif: 'DAY' });
  const started = clock.elapsed();
  expect((await push()).submitted).toMatchObject([{ status: 'filled', filledQty: '5', filledPrice: '100' }]);
  // Measured on the test's clock: if the question about the fill queued behind the others, the
  // push would take longer than these two seconds.
  expect(clock.elapsed() - started).toBeLessThan(2000);
  // The ids are random, so lookups may fail. allSettled waits for them without letting that fail
  // the test.
  await Promise.allSettled(questions);
});

test('a stop that a split has changed goes on waiting, and sells once its price is reached', async () => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, push } = opened;
  account.stagePlaceOrder({ ...limit, orderType: 'MKT', lmtPrice: undefined, tif: 'DAY' });
  account.stagePlaceOrder(stop);
  const orderId = (await push()).submitted[1]?.orderId ?? '';
  alpaca.markAsSplit(orderId);
  await account.orderSync.sync();
  // The status that the split leaves behind must not count as an end, or the ledger would stop
  // following an order that can still sell.
  expect(account.git.getPendingOrderIds()).toMatchObject([{ orderId }]);
  alpaca.setPrice('AAPL', 79);
  await account.orderSync.sync();
  expect(account.git.orderHistory()[0]).toMatchObject({ orderId, status: 'filled', filledQty: '5' });
});

test('a stop is not cancelled for a larger one that is refused while the purchase between them waits for the open', async () => {
  await using opened = await openAtAlpaca({ cash: '100000' });
  const { account, alpaca, push } = opened;
  const purchase = { nerithId: 'alpaca|AAPL', action: 'BUY', orderType: 'MKT' } as const;
  const guard = { ...purchase, action: 'SELL', orderType: 'STP', auxPrice: '80', tif: 'GTC' } as const;
  // Sends a cancellation, a purchase of 5 and a stop for the new total as one push, then returns
  // what is open at the broker, not what the ledger believes.
  const savePlan = async (orderId: string, held: number) => {
    account.stageCancelOrder({ orderId });
    account.stagePlaceOrder({ ...purchase, totalQuantity: '5' });
    account.stagePlaceOrder({ ...guard, totalQuantity: String(held + 5) });
    await push();
    return (await account.broker.getOpenOrders!())!.map((one) => ({ orderId: one.orderId, size: one.order.totalQuantity.toNumber() }));
  };
  account.stagePlaceOrder({ ...purchase, totalQuantity: '10' });
  account.stagePlaceOrder({ ...guard, totalQuantity: '10' });
  const [, { orderId = '' } = {}] = (await push()).submitted;
  alpaca.setMarketOpen(false);
  // With the market closed the purchase cannot fill, so only 10 are held and a stop for 15 is
  // refused. The same id and size show that the old stop was left in place, and that nothing else
  // waits.
  expect(await savePlan(orderId, 10)).toEqual([{ orderId, size: 10 }]);
  alpaca.setMarketOpen(true);
  // The same plan with the market open: 10 + 5 are held by the time the stop is sent, so one for
  // 15 takes the old one's place.
  expect(await savePlan(orderId, 10)).toMatchObject([{ size: 15 }]);
});
