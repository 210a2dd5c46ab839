/*
 * Runs orders, changes and cancellations against a gateway that is told to fail in chosen ways,
 * and checks what the account concludes when the answer is an error, a dropped connection or
 * silence. A test arms a fault with `gateway.fail`, stages one operation and pushes it, then
 * compares the pushed result with what the gateway really holds. The fault has to be armed before
 * the push, and `gateway.heal` ends it where later steps need working lookups. The results kept
 * apart are submitted, rejected and unknown, the last for an order whose fate could not be
 * established.
 */
import type { GatewayFault } from '@corvask/testing/ibkr-gateway.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { expectFoundAndCancelled, expectOnePurchase } from '../lost-answers-fixture.ts';
import { openAtGateway } from './gateway-account-fixture.ts';

/**
 * A buy that the tests expect to rest at the gateway, so that it can still be looked up, changed
 * or cancelled afterwards. One test moves the price to 90 to have it filled.
 */
const limit = { nerithId: 'ibkr|265598', action: 'BUY', orderType: 'LMT', totalQuantity: '1', lmtPrice: '90' } as const;
/**
 * Setting `lmtPrice` to undefined removes the limit inherited from the spread, so the order
 * carries only its trigger price of 110.
 */
const stop = { ...limit, orderType: 'STP', lmtPrice: undefined, auxPrice: '110' } as const;

/**
 * Reads the error of the first result in the newest commit, or undefined if there is none. This
 * shows what was recorded even when the push itself throws.
 */
const ledgerError = ({ git }: Awaited<ReturnType<typeof openAtGateway>>['account']) => git.exportState().commits.at(-1)?.results[0]?.error;

/**
 * `orders` counts what the gateway holds after the push, independently of the `status` the account
 * reports. Without `error`, the message isn't checked.
 */
type Case = [name: string, fault: Omit<GatewayFault, 'request'> | undefined, status: string, orders: number, error?: RegExp];

// Faults without `when: 'after'` keep the order from arriving, which is why those rows expect 0
// orders. The same drop or silence gives 'unknown' with 0 orders, but 'submitted' with 1 when the
// order did arrive.
test.for<Case>([
  ['in time', undefined, 'submitted', 1],
  [
    'by a rejection',
    { act: { code: 201, message: 'Order rejected - reason:No trading permissions.' } },
    'rejected',
    0,
    /^Order rejected - reason:No/,
  ],
  [
    'by an error',
    { act: { code: 321, message: 'The API interface is currently in Read-Only mode.' } },
    'rejected',
    0,
    /^The API interface .* mode\.$/,
  ],
  ['by an error that is only a warning', { act: { code: 10349, message: 'Order TIF was set to DAY.' }, when: 'after' }, 'submitted', 1],
  ['by a broken connection, and it never arrived', { act: 'drop' }, 'unknown', 0, /outcome unknown/],
  ['by a broken connection, but it arrived', { act: 'drop', when: 'after' }, 'submitted', 1],
  ['by nothing, and it never arrived', { act: 'silence' }, 'unknown', 0, /outcome unknown/],
  ['by nothing, but it arrived', { act: 'silence', when: 'after' }, 'submitted', 1],
])('an order that is answered %s', async ([, fault, status, orders, error]) => {
  // Each order gets its own gateway, so the fault and the counts of orders and requests start
  // afresh for the stop.
  for (const order of [limit, stop]) {
    await using opened = await openAtGateway();
    const { gateway, account, push } = opened;
    if (fault) gateway.fail({ ...fault, request: 'order' });
    account.stagePlaceOrder(order);
    const { submitted, rejected } = await push();
    // The expected status decides which list holds the result, so both are joined. One staged
    // order gives one entry.
    const [result] = [...submitted, ...rejected];
    expect([result?.status, gateway.orders.length]).toEqual([status, orders]);
    if (error) expect(result?.error).toMatch(error);
    // Sending again after a lost answer could buy twice, so exactly one order request may go out,
    // whatever the outcome.
    expect(gateway.requests.filter((request) => request === 'order')).toHaveLength(1);
    if (status !== 'submitted') continue;
    // A dropped connection leaves the account unhealthy for a while, and the cancellation below
    // needs it back.
    await eventually(() => expect(account.health).toBe('healthy'));
    account.stageCancelOrder({ orderId: result?.orderId ?? '' });
    expect((await push()).submitted).toMatchObject([{ status: 'cancelled' }]);
    expect(gateway.orders).toMatchObject([{ status: 'Cancelled' }]);
  }
});

/** The order arrives, its answer does not, and it can't be looked up until the gateway heals. */
async function loseOrder({ gateway, account, push }: Awaited<ReturnType<typeof openAtGateway>>): Promise<void> {
  gateway.fail({ request: 'order', act: 'drop', when: 'after' });
  // `skip: 1` lets the first lookup through, the one made before the order is sent. Failing that
  // one would stop the order from being sent at all. Every later lookup fails until `heal`, so the
  // push can only end as 'unknown'.
  gateway.fail({ request: 'open orders', act: 'drop', skip: 1, times: Infinity });
  account.stagePlaceOrder(limit);
  expect((await push()).rejected).toMatchObject([{ status: 'unknown' }]);
}

test('an order that nobody can look up is found later, followed and can be cancelled', async () => {
  await using opened = await openAtGateway();
  const { gateway, account } = opened;
  await loseOrder(opened);
  expect(ledgerError(account)).toMatch(/lost: .*outcome unknown/);
  gateway.heal();
  await expectFoundAndCancelled(opened);
});

test('the exits of a purchase that the gateway has forgotten over night are not taken for that', async () => {
  await using opened = await openAtGateway({ cash: '100000' });
  const { gateway, clock } = opened;
  // The purchase and its two exits are three order requests. Skipping two means the answer to the
  // last is lost, after all three have arrived.
  gateway.fail({ request: 'order', act: 'drop', when: 'after', skip: 2 });
  gateway.fail({ request: 'open orders', act: 'drop', skip: 1, times: Infinity });
  const exits = { takeProfit: { price: '120' }, stopLoss: { price: '80' } };
  opened.account.stagePlaceOrder({ ...limit, ...exits, lmtPrice: '101' });
  expect((await opened.push()).rejected).toMatchObject([{ status: 'unknown' }]);
  await opened.restart(() => {
    gateway.heal();
    // Removes the first order, the purchase, and leaves its exits as the only orders to be found.
    gateway.orders.shift();
  });
  // Eight hours pass before the account looks for orders again.
  await clock.advance(8 * 60 * 60_000);
  await opened.account.orderSync.observeExternalOrders();
  const { git } = opened.account;
  // The remaining exits must not be matched to the purchase, so it stays 'unknown' instead of
  // taking over their state.
  expect(git.orderHistory().find(({ side }) => side === 'BUY')).toMatchObject({ status: 'unknown' });
});

test('an error about an order is no refusal as long as the gateway tells of no orders', async () => {
  await using opened = await openAtGateway();
  const { gateway, account, push } = opened;
  gateway.fail({ request: 'order', act: { code: 10349, message: 'Order TIF was set to DAY.' } });
  // With working lookups, an error and no order at the gateway count as a rejection. Here the
  // lookups after the first fail too, so the error alone can't prove that the order is absent, and
  // the result stays 'unknown'.
  gateway.fail({ request: 'open orders', act: { code: 321, message: 'Error validating request.' }, skip: 1, times: Infinity });
  account.stagePlaceOrder(limit);
  expect((await push()).rejected).toMatchObject([{ status: 'unknown', error: expect.stringMatching(/outcome unknown/) }]);
});

test('an order that is filled before anybody finds it is one purchase at its price', async () => {
  await using opened = await openAtGateway();
  const { gateway } = opened;
  await loseOrder(opened);
  // The price reaches the limit of 90 while lookups still fail. Healing first could let the
  // account find the order open, before it is filled.
  gateway.setPrice(265598, 90);
  gateway.heal();
  await expectOnePurchase(opened, limit.nerithId);
});

test('a question that goes on failing before an order leaves no doubt about the order', async () => {
  await using opened = await openAtGateway();
  const { gateway, account, push } = opened;
  // The fault has no `skip`, so it already hits the lookup that precedes the order. The order is
  // never sent, and the ledger can say so plainly instead of 'outcome unknown'.
  gateway.fail({ request: 'open orders', act: 'drop', times: 9 });
  account.stagePlaceOrder(limit);
  await push().catch(() => undefined); // the account is offline for a moment
  expect(ledgerError(account)).toBe('Nothing was sent: The gateway has closed the connection');
  expect(gateway.orders).toEqual([]);
});

test('an order whose exits were cut off is taken back, never left without them', async () => {
  await using opened = await openAtGateway();
  const { gateway, account, push } = opened;
  // The purchase passes as the skipped request and the next one, an exit, is dropped before it
  // arrives. The gateway is left with the purchase alone, which must end up cancelled.
  gateway.fail({ request: 'order', act: 'drop', skip: 1 });
  account.stagePlaceOrder({ ...limit, takeProfit: { price: '120' }, stopLoss: { price: '80' } });
  expect((await push()).rejected[0]?.error).toMatch(/exits did not reach the broker/);
  expect(gateway.orders).toMatchObject([{ status: 'Cancelled', limit: '90' }]);
});

test.for([
  ['a change', 'order', { lmtPrice: '91' }],
  ['a cancellation', 'cancel', undefined],
] as const)('%s whose answer is lost is told by the order', async ([, request, changes]) => {
  await using opened = await openAtGateway();
  const { gateway, account, push } = opened;
  account.stagePlaceOrder(limit);
  const { orderId = '' } = (await push()).submitted[0]!;
  // 'before' has to come first: it leaves the order as it was, so the same order can be used
  // again. A cancellation that took effect in the first round would leave nothing to cancel in the
  // second.
  for (const when of ['before', 'after'] as const) {
    gateway.fail({ request, act: 'drop', when, times: when === 'before' ? 99 : 1 }); // a cancellation goes out again and again
    if (changes) account.stageModifyOrder({ orderId, ...changes });
    else account.stageCancelOrder({ orderId });
    const { submitted, rejected } = await push();
    // Clears what is left of the 99 failures, which would otherwise carry over into the 'after'
    // round.
    gateway.heal();
    // The lost request never arrived, so the order still shows its old state and the operation is
    // rejected with that state named. In the other round the order itself shows the effect, and
    // the operation counts as submitted.
    if (when === 'before') expect(rejected[0]?.error).toMatch(/as it was \(Submitted\)/);
    else expect(submitted).toHaveLength(1);
    await eventually(() => expect(account.health).toBe('healthy'));
  }
  expect(gateway.orders).toMatchObject([changes ? { status: 'Submitted', limit: '91' } : { status: 'Cancelled' }]);
});

test('a change that is answered by a warning has been made', async () => {
  await using opened = await openAtGateway();
  const { gateway, account, push } = opened;
  account.stagePlaceOrder(limit);
  const { orderId = '' } = (await push()).submitted[0]!;
  // The warning comes back but the change to 91 does not arrive, so the warning's text becomes the
  // error. Below, the same warning follows a change to 92 that did arrive, and that one is
  // submitted. The code of the answer therefore doesn't decide the outcome; the state of the order
  // does.
  gateway.fail({ request: 'order', act: { code: 10349, message: 'Order TIF was set to DAY.' } });
  account.stageModifyOrder({ orderId, lmtPrice: '91' });
  expect((await push()).rejected[0]?.error).toBe('Order TIF was set to DAY.');
  gateway.fail({ request: 'order', act: { code: 10349, message: 'Order TIF was set to DAY.' }, when: 'after' });
  account.stageModifyOrder({ orderId, lmtPrice: '92' });
  expect((await push()).submitted).toHaveLength(1);
  expect(gateway.orders).toMatchObject([{ limit: '92' }]);
});
