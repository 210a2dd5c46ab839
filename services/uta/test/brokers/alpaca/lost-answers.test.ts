/*
 * Breaks requests to a simulated Alpaca, before or after they take effect, and checks what the
 * account says of the order. A fault with `when: 'after'` lets the request arrive and spoils just
 * the answer, so the account has to look the order up; if lookups fail as well, the result is
 * unknown until a later sync. The tests arm a fault, stage an operation and push it, then heal the
 * exchange where it needs to be asked again.
 */
import { pause } from '@corvask/base/clock.ts';
import { alpacaKeys } from '@corvask/testing/alpaca-exchange.ts';
import type { PeerFault } from '@corvask/testing/faulty-peer.ts';
import { expect, test } from 'vitest';
import { expectFoundAndCancelled, expectOnePurchase } from '../lost-answers-fixture.ts';
import { openAtAlpaca } from './alpaca-account-fixture.ts';

const limit = { nerithId: 'alpaca|AAPL', action: 'BUY', orderType: 'LMT', totalQuantity: '1', lmtPrice: '90', tif: 'GTC' } as const;
const withExits = { ...limit, takeProfit: { price: '120' }, stopLoss: { price: '80' } };
const placeOrderRequest = /^POST orders$/;
const forbidden = { text: '{"code":403,"message":"Forbidden"}', status: 403 };
const duplicateClientId = { text: '{"code":40010001,"message":"client_order_id must be unique"}', status: 422 };

/**
 * `status` and `orders` are what is expected, not given: the status of the result, and how many
 * copies of the plain order Alpaca holds afterwards.
 */
type Case = [name: string, fault: Omit<PeerFault, 'request'> | undefined, status: string, orders: number, error?: RegExp];

test.for<Case>([
  ['in time', undefined, 'submitted', 1],
  ['by a rate limit', { act: 429 }, 'rejected', 0, /too many requests/],
  ['by a rate limit for its second copy', { act: 429, when: 'after' }, 'submitted', 1],
  ['by a proxy that forbids it', { act: forbidden }, 'rejected', 0, /^Forbidden/],
  ['by the page of a proxy', { act: 404 }, 'rejected', 0, /^Alpaca answered 404$/],
  ['by a proxy that forbids its second copy', { act: forbidden, when: 'after' }, 'submitted', 1],
  ['by a broken connection, and it never arrived', { act: 'drop' }, 'unknown', 0, /other side closed.*outcome unknown/],
  ['by a broken connection, but it arrived', { act: 'drop', when: 'after' }, 'submitted', 1],
  ['by nothing, and it never arrived', { act: 'hang' }, 'unknown', 0, /no answer within 15 s.*outcome unknown/],
  ['by nothing, but it arrived', { act: 'hang', when: 'after' }, 'submitted', 1],
  ['by an error page, but it arrived', { act: 500, when: 'after' }, 'submitted', 1],
  ['by "bad gateway", and it never arrived', { act: 502 }, 'unknown', 0, /outcome unknown/],
  ['by "maintenance", but it arrived', { act: 503, when: 'after' }, 'submitted', 1],
  ['by somebody on the way who forbids it, but it arrived', { act: 403, when: 'after' }, 'submitted', 1],
  ['by a page that says 200, but it arrived', { act: { text: '<html>' }, when: 'after' }, 'submitted', 1],
  ['by half an answer, but it arrived', { act: { text: '{"id":"904837e3-3b76' }, when: 'after' }, 'submitted', 1],
  ['by an answer without an order, but it arrived', { act: { text: '{}' }, when: 'after' }, 'submitted', 1],
  ['by "it is there already", since somebody on the way has sent it twice', { act: duplicateClientId, when: 'after' }, 'submitted', 1],
  ['by "null", but it arrived', { act: { text: 'null' }, when: 'after' }, 'submitted', 1],
])('an order that is answered %s', async ([, fault, status, count, error]) => {
  for (const order of [limit, withExits]) {
    await using opened = await openAtAlpaca();
    const { alpaca, account, push } = opened;
    if (fault) alpaca.fail({ ...fault, request: placeOrderRequest });
    account.stagePlaceOrder(order);
    const { submitted, rejected } = await push();
    // One operation was staged, so the first of both lists together is its result, whichever way
    // it went.
    const [result] = [...submitted, ...rejected];
    // With exits Alpaca holds three orders, the purchase and its two exits: a count of 1 becomes 1
    // * (1 + 2) = 3, while 0 stays 0.
    const exits = order === withExits ? 2 : 0;
    expect([result?.status, alpaca.orders.length]).toEqual([status, count * (1 + exits)]);
    if (error) expect(result?.error).toMatch(error);
    // Exactly one, even where the outcome is unknown: a second request might buy twice.
    expect(alpaca.requests.filter((request) => placeOrderRequest.test(request))).toHaveLength(1);
    if (status !== 'submitted') continue;
    expect(account.git.getPendingOrderIds()).toHaveLength(1 + exits);
    // Cancelling the purchase has to take its exits along, which is why the set below may hold one
    // status alone.
    account.stageCancelOrder({ orderId: result?.orderId ?? '' });
    expect((await push()).submitted).toMatchObject([{ status: 'cancelled' }]);
    expect(new Set(alpaca.orders.map((sent) => sent.status))).toEqual(new Set(['canceled']));
  }
});

test('an order that is refused says why, in the words of Alpaca and without a key', async () => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, push } = opened;
  // 100,000 shares at 90 cost 9,000,000, more than the account can pay.
  account.stagePlaceOrder({ ...limit, totalQuantity: '100000' });
  expect((await push()).rejected[0]?.error).toBe('insufficient buying power');
  // The answer holds the keys themselves, so a message that quoted it whole would give them away.
  alpaca.fail({ request: placeOrderRequest, act: { text: JSON.stringify(alpacaKeys) } });
  account.stagePlaceOrder(limit);
  const told = JSON.stringify(await push());
  for (const key of Object.values(alpacaKeys)) expect(told).not.toContain(key);
});

test('an order that nobody can look up is found later, followed and can be cancelled', async () => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, push } = opened;
  alpaca.fail({ request: placeOrderRequest, act: 'drop', when: 'after' });
  // Lookups fail too, so the push can't learn whether the order arrived and has to say that the
  // outcome is unknown.
  alpaca.fail({ request: /^GET orders/, act: 503, times: 1000 });
  account.stagePlaceOrder(limit);
  expect((await push()).rejected[0]?.error).toMatch(/lost: .*outcome unknown/);
  alpaca.heal();
  await expectFoundAndCancelled(opened);
});

test('whoever asks what became of an order whose answer was lost gets the answer at once', async () => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, push } = opened;
  alpaca.fail({ request: placeOrderRequest, act: 'drop', when: 'after' });
  alpaca.fail({ request: /^GET orders/, act: 503, times: 1000 });
  // Nothing sets a price in this test, yet the order ends as filled, so 110 has to be a limit that
  // fills on arrival.
  account.stagePlaceOrder({ ...limit, lmtPrice: '110' });
  await push();
  expect(account.git.orderHistory()).toMatchObject([{ status: 'unknown' }]);
  account.orderSync.stop(); // by itself it would look again later
  alpaca.heal();
  await account.orderSync.syncWithUnanswered();
  expect(account.git.orderHistory()).toMatchObject([{ status: 'filled', filledQty: '1', clientOrderId: expect.any(String) }]);
});

test('an order that is filled before anybody finds it is one purchase at its price', async () => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, push } = opened;
  alpaca.fail({ request: placeOrderRequest, act: 'drop', when: 'after' });
  alpaca.fail({ request: /^GET orders/, act: 503, times: 1000 });
  account.stagePlaceOrder(limit);
  expect((await push()).rejected[0]?.error).toMatch(/outcome unknown/);
  // The price reaches the limit of 90 while lookups still fail, so the account first finds the
  // order when it is already filled.
  alpaca.setPrice('AAPL', 90);
  alpaca.heal();
  await expectOnePurchase(opened, limit.nerithId);
});

test.for([
  ['drop', 'Alpaca did not answer: other side closed'],
  [504, 'Alpaca did not answer a question before it'],
] as const)('a question that goes on failing with %s before an order leaves no doubt about the order', async ([act, reason]) => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, push } = opened;
  // The question about the asset comes before the order. Nine failures outlast the repeated
  // attempts, and the push gives up with no order sent.
  alpaca.fail({ request: /assets/, act, times: 9 });
  account.stagePlaceOrder(limit);
  expect((await push()).rejected[0]?.error).toBe(`Nothing was sent: ${reason}`);
  expect(alpaca.orders).toEqual([]);
});

test('a change that is answered after a minute, with a new order, is never said to have come to nothing', async () => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, clock, push } = opened;
  account.stagePlaceOrder(limit);
  const { orderId = '' } = (await push()).submitted[0]!;
  // The answer is held for a minute of the test's clock, longer than the 15 s that an unanswered
  // order is given in the cases above.
  alpaca.delayAnswer(/^PATCH/, pause(60_000, clock));
  account.stageModifyOrder({ orderId, lmtPrice: '91' });
  const { hash } = await push();
  for (let minute = 0; minute < 10; minute += 1) {
    await pause(60_000, clock);
    await account.orderSync.sync();
  }
  // Even ten syncs later the ledger must not claim that the change failed, because Alpaca did
  // carry it out.
  expect(account.git.show(hash)?.results).toMatchObject([{ status: 'unknown' }]);
});

test.for([
  ['a change', /^PATCH/, { lmtPrice: '91' }],
  ['a cancellation', /^DELETE/, undefined],
] as const)('%s whose answer is lost is told by the order', async ([, request, changes]) => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, push } = opened;
  account.stagePlaceOrder(limit);
  const { orderId = '' } = (await push()).submitted[0]!;
  // Both rounds use the same `orderId`. That works only in this order: the lost request of the
  // first leaves the order as it was, while the second replaces or cancels it.
  for (const when of ['before', 'after'] as const) {
    alpaca.fail({ request, act: 'drop', when, times: when === 'before' ? 99 : 1 }); // a cancellation goes out again and again
    if (changes) account.stageModifyOrder({ orderId, ...changes });
    else account.stageCancelOrder({ orderId });
    const { submitted, rejected } = await push();
    alpaca.heal();
    if (when === 'before') expect(rejected[0]?.error).toMatch(/as it was \(Submitted\)/);
    else expect(submitted).toMatchObject([{ orderId: alpaca.orders.at(-1)!.id }]);
  }
  // A change makes a new order at Alpaca and marks the old one replaced, so there are two entries;
  // a cancellation leaves the one.
  const states = alpaca.orders.map(({ status, limit: price }) => `${status} at ${String(price)}`);
  expect(states).toEqual(changes ? ['replaced at 90', 'new at 91'] : ['canceled at 90']);
});
