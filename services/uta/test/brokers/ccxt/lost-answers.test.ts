import { pause } from '@corvask/base/clock.ts';
import type { PeerFault } from '@corvask/testing/faulty-peer.ts';
import { okxKeys } from '@corvask/testing/okx-exchange.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test, vi } from 'vitest';
import { UnifiedTradingAccount } from '../../../src/domain/trading/unified-trading-account.ts';
import { expectFoundAndCancelled, expectOnePurchase } from '../lost-answers-fixture.ts';
import { openAtOkx } from './okx-account-fixture.ts';

/**
 * A purchase at 90 while the market stands at 100, so it waits until a test lowers the price.
 */
const limit = { nerithId: 'okx|SOL/USDT', action: 'BUY', orderType: 'LMT', totalQuantity: '1', lmtPrice: '90' } as const;
/**
 * The limit price is set to undefined to undo the one copied from above. A purchase stop at 110
 * also waits, but the exchange keeps it in its other list, "algos".
 */
const stop = { ...limit, orderType: 'STP', lmtPrice: undefined, auxPrice: '110' } as const;
/**
 * Open at its end on purpose of matching: it also covers paths that go on after "order", so one
 * fault serves for limit orders and stops.
 */
const placeOrderRequest = /^POST trade\/order/;
/**
 * This also matches the list of pending orders, whose path begins in the same way. A fault on it
 * closes both ways of looking an order up.
 */
const readOrderRequest = /^GET trade\/order/;
const systemBusy = { text: '{"code":"50013","msg":"System is busy, please try again later.","data":[]}' };
const serviceError = { text: '{"code":"59999","msg":"Service error","data":[]}' };
const forbidden = { text: '{"code":403,"message":"Forbidden"}', status: 403 };
const proxyError = { text: '{"error":"upstream"}' };
/**
 * The refusal sits in the entry of the order, not at the top. It means that an order with this id
 * is there, so it has to count as placed.
 */
const duplicateClientId = { text: '{"code":"1","data":[{"ordId":"","sCode":"51016","sMsg":"Client order ID already exists."}]}' };

/**
 * The request is left out of the faults because the test adds it. The number is how many orders
 * the exchange has in the end, whatever the account was told.
 */
type Case = [name: string, faults: Omit<PeerFault, 'request'>[], status: string, orders: number, error?: RegExp];

// The pairs matter here: the same 429 or 403 means "rejected" if the order didn't arrive and
// "submitted" if it did. The answer alone can't decide that, so the account has to look the order
// up. Only a connection that breaks without a trace of the order leaves "unknown".
test.for<Case>([
  ['in time', [], 'submitted', 1],
  ['by a rate limit', [{ act: 429 }], 'rejected', 0, /429/],
  ['by a rate limit for its second copy', [{ act: 429, when: 'after' }], 'submitted', 1],
  ['by a proxy that forbids it', [{ act: forbidden }], 'rejected', 0, /^Forbidden/],
  ['by a proxy that forbids its second copy', [{ act: forbidden, when: 'after' }], 'submitted', 1],
  ['by a proxy in its own words, but it arrived', [{ act: proxyError, when: 'after' }], 'submitted', 1],
  ['by a broken connection, and it never arrived', [{ act: 'drop' }], 'unknown', 0, /outcome unknown/],
  ['by a broken connection, but it arrived', [{ act: 'drop', when: 'after' }], 'submitted', 1],
  ['by an error page, but it arrived', [{ act: 503, when: 'after' }], 'submitted', 1],
  ['by a page that says 200, but it arrived', [{ act: { text: '<html>' }, when: 'after' }], 'submitted', 1],
  ['by half an answer, but it arrived', [{ act: { text: '{"code":"0","data":[{"ordId":' }, when: 'after' }], 'submitted', 1],
  ['by an answer without an order, but it arrived', [{ act: { text: '{"code":"0","data":[]}' }, when: 'after' }], 'submitted', 1],
  ['by "busy", but it arrived', [{ act: systemBusy, when: 'after' }], 'submitted', 1],
  ['by "service error", but it arrived', [{ act: serviceError, when: 'after' }], 'submitted', 1],
  ['by "it is there already", since somebody on the way has sent it twice', [{ act: duplicateClientId, when: 'after' }], 'submitted', 1],
])('an order that is answered %s', async ([, faults, status, orders, error]) => {
  // Limit orders and stops are placed and looked up in different ways, so each case runs for both,
  // on an account of its own.
  for (const order of [limit, stop]) {
    await using opened = await openAtOkx();
    const { okx, account, push } = opened;
    for (const fault of faults) okx.fail({ ...fault, request: placeOrderRequest });
    account.stagePlaceOrder(order);
    const { submitted, rejected } = await push();
    const [result] = [...submitted, ...rejected];
    // Adding up both lists lets one number serve for either kind of order.
    expect([result?.status, okx.orders.length + okx.algos.length]).toEqual([status, orders]);
    if (error) expect(result?.error).toMatch(error);
    // A lost answer must not lead to a second placement, which could buy twice.
    expect(okx.requests.filter((request) => request.startsWith('POST trade/order'))).toHaveLength(1);
    // Where the order was refused or is unknown, there is no order to cancel.
    if (status !== 'submitted') continue;
    // The cancellation shows that the id found after the lost answer really belongs to the order
    // at the exchange.
    account.stageCancelOrder({ orderId: result?.orderId ?? '' });
    expect((await push()).submitted).toMatchObject([{ status: 'cancelled' }]);
    expect([...okx.orders, ...okx.algos].map(({ state }) => state)).toEqual(['canceled']);
  }
});

test('an order that is refused says why, in the words of the exchange and without a key', async () => {
  await using opened = await openAtOkx();
  const { okx, account, push } = opened;
  account.stagePlaceOrder({ ...limit, totalQuantity: '100000' });
  const [refused] = (await push()).rejected;
  expect(refused?.error).toBe('Order failed. Insufficient balance.');
  // The exchange repeats the key in its message, and the account has to blank it out before
  // anybody reads the error.
  okx.fail({ request: placeOrderRequest, act: { text: `{"code":"50111","msg":"Invalid key ${okxKeys.apiKey}","data":[]}` } });
  account.stagePlaceOrder(limit);
  expect((await push()).rejected[0]?.error).toBe('Invalid key [REDACTED]');
});

// The columns are the name, the change (undefined for a cancellation), whether it took effect, the
// price at which the order is filled afterwards, and the words the ledger ends with.
test.for([
  ['a change that has arrived', { lmtPrice: '91' }, true, undefined, 'waits at the broker'],
  ['a change that has not', { lmtPrice: '91' }, false, undefined, 'refused'],
  ['a change whose order is filled before anybody looks', { lmtPrice: '91' }, true, 90, 'changed, and since then filled: 1 at 90'],
  ['a cancellation that has arrived', undefined, true, undefined, 'cancelled'],
  ['a cancellation that has not', undefined, false, undefined, 'refused'],
  ['a cancellation that came too late', undefined, false, 90, 'too late'],
] as const)('%s is no open question any more once its order tells of it', async ([, changes, hasArrived, price, words]) => {
  await using opened = await openAtOkx();
  const { okx, account, clock, push } = opened;
  account.stagePlaceOrder(limit);
  // The default is reached only if no order was submitted, and then the test fails here instead of
  // going on with an empty id.
  const [{ orderId = '' } = expect.unreachable()] = (await push()).submitted;
  const { broker } = account;
  const [modifyOrder, cancelOrder] = [broker.modifyOrder.bind(broker), broker.cancelOrder.bind(broker)];
  // The account gets the same lost answer in either case. Whether the change took effect can be
  // learnt only from the order itself.
  const loseAnswer = async (act: () => Promise<unknown>) => {
    if (hasArrived) await act();
    return { success: false, wasLost: true, error: 'outcome unknown' } as const;
  };
  broker.modifyOrder = (...change) => loseAnswer(() => modifyOrder(...change));
  broker.cancelOrder = (id) => loseAnswer(() => cancelOrder(id));
  if (changes) account.stageModifyOrder({ orderId, ...changes });
  else account.stageCancelOrder({ orderId });
  const { hash, rejected } = await push();
  expect(rejected).toMatchObject([{ status: 'unknown' }]);
  const outcomes = () => account.git.status().refused?.flatMap((commit) => commit.outcomes);
  expect(outcomes()).toEqual(['unknown']);
  // At 90 the purchase is filled, also when its limit was raised to 91 before. Hence "1 at 90" and
  // not 91.
  if (price) okx.setPrice('SOL-USDT', price);
  const isTold = hasArrived || price !== undefined;
  // One minute is enough if the order shows what happened. If it merely looks as before, the
  // change might still be on its way, so it takes up to seven minutes until it counts as refused.
  for (let minutes = isTold ? 1 : 7; minutes > 0; minutes -= 1) {
    await clock.advance(60_000);
    await account.orderSync.sync();
  }
  expect([outcomes(), account.git.log({ hash })[0]?.operations[0]?.change]).toEqual([
    isTold ? undefined : ['refused'],
    expect.stringContaining(`→ ${words}`),
  ]);
  // The saved result of the commit is settled too, not just the list of open questions.
  expect(account.git.show(hash)?.results).not.toMatchObject([{ status: 'unknown' }]);
  // The oldest commit is the purchase. Its own change, once it shows, must not be told there as
  // one that somebody else has made.
  expect(account.git.log().at(-1)?.operations[0]?.change).not.toContain('changed at the broker');
});

test('a change that the exchange doesn’t show yet is not told as taken back there', async () => {
  await using opened = await openAtOkx();
  const { account, broker, push } = opened;
  account.stagePlaceOrder({ ...limit, lmtPrice: '80' });
  const { orderId = '' } = (await push()).submitted[0]!;
  const ordersBefore = await broker.getOrders([orderId]);
  // Stands for an exchange that lags behind: while the change to 82 is pushed, each look still
  // shows the order at 80.
  const reading = vi.spyOn(broker, 'getOrders').mockResolvedValue(ordersBefore);
  account.stageModifyOrder({ orderId, lmtPrice: '82' });
  await push();
  reading.mockRestore();
  account.stageModifyOrder({ orderId, lmtPrice: '84' });
  await push();
  // "From 82 to 84" is the point. Had the ledger believed the late look, the second change would
  // start from 80.
  expect(account.git.log().map(({ operations }) => operations[0]?.change)).toEqual([
    expect.stringMatching(/^Change the limit price from 82 to 84/),
    expect.stringMatching(/^Change the limit price from 80 to 82/),
    expect.stringMatching(/^Buy 1 .* → changed, and waits at the broker$/),
  ]);
});

test('an order that never arrived is no open question for longer than minutes, nor after restarts, and told if it arrives after all', async () => {
  await using opened = await openAtOkx();
  const { okx, clock, push } = opened;
  // The order does arrive, but the exchange will deny it below for as long as the fault lasts.
  okx.fail({ request: placeOrderRequest, act: 'drop', when: 'after' });
  const notThere = { text: '{"code":"51603","msg":"Order does not exist","data":[]}' };
  okx.fail({ request: readOrderRequest, act: notThere, times: Infinity });
  // Reads the account through "opened" each time, because a restart puts another one in its place.
  const outcomes = () => opened.account.git.status().refused?.flatMap((commit) => commit.outcomes);
  opened.account.stagePlaceOrder(limit);
  const { hash } = await push();
  expect(outcomes()).toEqual(['unknown']);
  await pause(3 * 60_000, clock);
  expect(outcomes()).toEqual(['refused']);
  expect(opened.account.git.orderHistory()).toMatchObject([{ status: 'rejected' }]);
  expect(opened.account.git.log({ hash })[0]?.operations[0]?.change).toMatch(/→ refused: The order has not arrived/);
  // After the restart the exchange can't be asked at all, so the refusal has to come from what was
  // saved.
  okx.fail({ request: readOrderRequest, act: 503, times: Infinity });
  await opened.restart();
  expect(outcomes()).toEqual(['refused']);
  okx.heal();
  await opened.account.orderSync.observeExternalOrders();
  // The order is there after all: it waits again, and the owner is told because he had been told
  // that it was refused.
  expect([outcomes(), opened.account.git.getPendingOrderIds()]).toMatchObject([['turnedUp'], [{}]]);
  await opened.restart();
  expect(outcomes()).toEqual(['turnedUp']);
});

test('a sale that never arrived is told so at once, also where no stop was cancelled for it', async () => {
  await using opened = await openAtOkx();
  const { okx, account, push } = opened;
  account.stagePlaceOrder({ ...limit, orderType: 'MKT', lmtPrice: undefined });
  await push();
  okx.fail({ request: placeOrderRequest, act: 503 });
  account.stageClosePosition({ nerithId: limit.nerithId });
  // The push itself brings the final answer. An "unknown" here would leave the owner waiting to
  // learn whether he still holds the coin.
  expect((await push()).rejected).toMatchObject([{ status: 'rejected', error: 'The order has not arrived at the broker' }]);
});

test('an order that nobody can look up is found later, followed and can be cancelled', async () => {
  await using opened = await openAtOkx();
  const { okx, account, push } = opened;
  okx.fail({ request: placeOrderRequest, act: 'drop', when: 'after' });
  // The lookups fail as well, so the push has to end without knowing what became of the order.
  okx.fail({ request: readOrderRequest, act: 503, times: 1000 });
  account.stagePlaceOrder(limit);
  expect((await push()).rejected[0]?.error).toMatch(/lost: .*outcome unknown/);
  okx.heal();
  await expectFoundAndCancelled(opened);
});

test('an order that is filled before anybody finds it is one purchase at its price', async () => {
  await using opened = await openAtOkx();
  const { okx, account, push } = opened;
  okx.fail({ request: placeOrderRequest, act: 'drop', when: 'after' });
  okx.fail({ request: readOrderRequest, act: 503, times: 1000 });
  account.stagePlaceOrder(limit);
  expect((await push()).rejected[0]?.error).toMatch(/outcome unknown/);
  // Filled before the exchange answers again, so the account meets the order for the first time as
  // a finished one.
  okx.setPrice('SOL-USDT', 90);
  okx.heal();
  await expectOnePurchase(opened, limit.nerithId);
});

test('a purchase that is sold again before anybody finds it is told as both', async () => {
  await using opened = await openAtOkx();
  const { okx, account, push } = opened;
  okx.fail({ request: placeOrderRequest, act: 'drop', when: 'after' });
  okx.fail({ request: readOrderRequest, act: 503, times: 1000 });
  // A limit of 100 is met by the market at once, so there is a coin to sell although the account
  // never got an answer.
  account.stagePlaceOrder({ ...limit, lmtPrice: '100' });
  await push();
  account.stageClosePosition({ nerithId: limit.nerithId });
  // The push may fail while the purchase is in doubt. What counts is what the ledger tells in the
  // end.
  await push().catch(() => undefined);
  okx.heal();
  await eventually(() =>
    expect(
      account.git
        .tradeHistory()
        .map(({ side }) => side)
        .toSorted(),
    ).toEqual(['BUY', 'SELL']),
  );
});

test('an order that a lagging exchange knows nothing of for a moment goes on waiting', async () => {
  await using opened = await openAtOkx();
  const { okx, push } = opened;
  opened.account.stagePlaceOrder(limit);
  const { orderId = '' } = (await push()).submitted[0] ?? {};
  await opened.restart();
  // The list of waiting orders is empty and the lookup below denies the order. Taken together they
  // look like an order that is gone, which a single moment must not settle.
  okx.fail({ request: /GET trade\/orders-pending/, act: { text: '{"code":"0","data":[]}' }, times: 2 });
  // The "$" keeps this fault off the list of pending orders, which has an answer of its own above.
  okx.fail({ request: /GET trade\/order$/, act: { text: '{"code":"51603","msg":"Order does not exist","data":[]}' } });
  await opened.account.orderSync.sync();
  okx.heal();
  expect(opened.account.git.getPendingOrderIds()).toMatchObject([{ orderId }]);
  opened.account.stageCancelOrder({ orderId });
  expect((await push()).submitted).toMatchObject([{ status: 'cancelled' }]);
});

test.for([false, true])(
  'a purchase counts although a proxy has forbidden its second copy, and the exchange tells of it later; after a restart: %s',
  async (restarts) => {
    await using opened = await openAtOkx();
    const { okx, clock, push } = opened;
    okx.fail({ request: placeOrderRequest, act: forbidden, when: 'after' });
    okx.fail({ request: readOrderRequest, act: { text: '{"code":"51603","msg":"Order does not exist","data":[]}' }, times: Infinity });
    opened.account.stagePlaceOrder({ ...limit, orderType: 'MKT', lmtPrice: undefined });
    // The first verdict is a refusal, and it is wrong: the first copy has already bought. The
    // purchase has to replace it later.
    expect((await push()).rejected).toMatchObject([{ error: 'Forbidden' }]);
    await pause(30_000, clock);
    if (restarts) await opened.restart();
    okx.heal();
    const bought = [{ side: 'BUY', quantity: '1', source: 'order' }];
    // The source must be "order". Booked from the balance alone, the coin would appear as
    // "reconcile" and the order would stay rejected.
    await eventually(() => expect(opened.account.git.tradeHistory()).toMatchObject(bought));
    expect(opened.account.git.orderHistory()).toMatchObject([{ status: 'filled' }]);
  },
);

test('it is found after a restart as well, and once', async () => {
  await using opened = await openAtOkx();
  const { okx, account, broker, clock, push } = opened;
  okx.fail({ request: placeOrderRequest, act: 'drop', when: 'after' });
  okx.fail({ request: readOrderRequest, act: 503, times: 1000 });
  account.stagePlaceOrder(limit);
  await push();
  await account.close();
  okx.setPrice('SOL-USDT', 90);
  okx.heal();
  // Handed from one start to the next. The first has to find the order; the second begins with a
  // ledger that already has it and must not count it again.
  let savedState = account.git.exportState();
  for (const _ of ['first', 'second']) {
    const restarted = new UnifiedTradingAccount(broker, { clock, ledger: { savedState } });
    await eventually(() => expect(restarted.git.tradeHistory()).toMatchObject([{ quantity: '1', price: '90', source: 'order' }]));
    await restarted.orderSync.observeExternalOrders();
    // Entries without an order id are left out, so one order at the exchange may appear once only.
    expect(restarted.git.orderHistory().filter(({ orderId }) => orderId)).toHaveLength(1);
    savedState = restarted.git.exportState();
    await restarted.close();
  }
});

test.for(['sleeps', 'is off'] as const)('it is found after a weekend in which the computer %s', async (rest) => {
  await using opened = await openAtOkx();
  const { okx, clock, push } = opened;
  okx.fail({ request: placeOrderRequest, act: 'drop', when: 'after' });
  okx.fail({ request: readOrderRequest, act: 503, times: Infinity });
  opened.account.stagePlaceOrder(limit);
  await push();
  // Sixty hours pass in one jump, without the looks that would otherwise take place in between.
  clock.set(60 * 60 * 60_000);
  // Asleep, the same account goes on with what it has in memory; switched off, it has to start
  // from what was saved.
  if (rest === 'is off') await opened.restart();
  await opened.account.orderSync.observeExternalOrders().catch(() => undefined); // the network comes back later
  okx.setPrice('SOL-USDT', 90);
  okx.heal();
  await opened.account.orderSync.observeExternalOrders();
  await expectOnePurchase(opened, limit.nerithId);
});

test.for(['drop', 503] as const)('a question that goes on failing with %s before an order leaves no doubt about the order', async (act) => {
  await using opened = await openAtOkx();
  const { okx, account, push } = opened;
  // A sale asks for the balance before the order is sent. If that question fails, no order has
  // left, and the error must say so instead of "outcome unknown".
  okx.fail({ request: /balance/, act, times: 9 });
  account.stagePlaceOrder({ ...stop, action: 'SELL', auxPrice: '80' });
  expect((await push()).rejected[0]?.error).toBe('Nothing was sent: OKX did not answer a question before it');
  expect(okx.algos).toEqual([]);
});

test('a clock that is wrong refuses one order and is right for the next', async () => {
  await using opened = await openAtOkx();
  const { okx, account, push } = opened;
  // One exchange of messages while the clocks agree, so that the jump of 90 seconds below comes as
  // a surprise.
  await account.reader.getPositions(); // the clock has gone wrong since
  okx.setAhead(90_000);
  account.stagePlaceOrder(limit);
  expect((await push()).rejected[0]?.error).toBe('Timestamp request expired');
  account.stagePlaceOrder(limit);
  // The test corrects nothing in between; the refusal alone has to make the account set its clock
  // right. The refused order isn't sent again by itself, so the exchange ends up with one.
  expect((await push()).submitted).toHaveLength(1);
  expect(okx.orders).toHaveLength(1);
});

test.for([
  ['a change', /amend-order/, { lmtPrice: '91' }],
  ['a cancellation', /cancel-order/, undefined],
] as const)('%s whose answer is lost is told by the order', async ([, request, changes]) => {
  await using opened = await openAtOkx();
  const { okx, account, push } = opened;
  account.stagePlaceOrder(limit);
  const { orderId = '' } = (await push()).submitted[0]!;
  // "before" has to come first: it leaves the order as it was, so that the second round still has
  // something to change or cancel.
  for (const when of ['before', 'after'] as const) {
    okx.fail({ request, act: 'drop', when, times: when === 'before' ? 99 : 1 }); // a cancellation goes out again and again
    if (changes) account.stageModifyOrder({ orderId, ...changes });
    else account.stageCancelOrder({ orderId });
    const { submitted, rejected } = await push();
    okx.heal();
    // If the request didn't arrive, the order still stands as submitted, and the error says so. If
    // it did, the changed order is proof enough and the push counts as a success.
    if (when === 'before') expect(rejected[0]?.error).toMatch(/as it was \(Submitted\)/);
    else expect(submitted).toHaveLength(1);
  }
  expect(okx.orders).toMatchObject([changes ? { state: 'live', px: '91' } : { state: 'canceled' }]);
});
