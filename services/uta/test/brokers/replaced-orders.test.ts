// Between the commit that replaces an order and the owner's approval the order may fill.
import { pause } from '@corvask/base/clock.ts';
import type { PlaceOrderParams } from '@corvask/uta-protocol/order-params.ts';
import { refusedResult } from '@corvask/uta-protocol/order-sending.ts';
import { sentenceOf } from '@corvask/uta-protocol/order-words.ts';
import { weigh } from '@corvask/uta-protocol/weigh.ts';
import { Decimal } from 'decimal.js';
import { describe, expect, test } from 'vitest';
import type { UnifiedTradingAccount } from '../../src/domain/trading/unified-trading-account.ts';
import { jsonFormOf } from '../../src/domain/trading/git/commit-record.ts';
import { openAtAlpaca as openAlpaca } from './alpaca/alpaca-account-fixture.ts';
import { openAtOkx as openOkx } from './ccxt/okx-account-fixture.ts';
import { openAtGateway as openGateway } from './ibkr/gateway-account-fixture.ts';

interface Venue extends AsyncDisposable {
  account: UnifiedTradingAccount;
  nerithId: string;
  setPrice: (price: number) => void;
  /** Of the order that was placed last. */
  fill: (quantity: number) => void;
}

const venues: [name: string, open: () => Promise<Venue>][] = [
  [
    'Alpaca',
    async () => {
      const opened = await openAlpaca({ cash: '100000' });
      const { alpaca } = opened;
      const fill = (quantity: number) => alpaca.fill(alpaca.orders.at(-1)!.id, quantity);
      return { ...opened, nerithId: 'alpaca|AAPL', setPrice: (price) => alpaca.setPrice('AAPL', price), fill };
    },
  ],
  [
    'Interactive Brokers',
    async () => {
      const opened = await openGateway({ cash: '100000' });
      const { gateway } = opened;
      const fill = (quantity: number) => gateway.fill(gateway.orders.at(-1)!.permId, quantity);
      return { ...opened, nerithId: 'ibkr|265598', setPrice: (price) => gateway.setPrice(265598, price), fill };
    },
  ],
  [
    'OKX',
    async () => {
      const opened = await openOkx();
      const { okx } = opened;
      const fill = (quantity: number) => okx.fill(okx.orders.at(-1)!.ordId, String(quantity));
      return { ...opened, nerithId: 'okx|SOL/USDT', setPrice: (price) => okx.setPrice('SOL-USDT', price), fill };
    },
  ],
];

describe.for(venues)('at %s', ([, open]) => {
  const order = { action: 'BUY', orderType: 'LMT', totalQuantity: '10', lmtPrice: '95', tif: 'GTC' } as const;

  /** Places an order, has a commit replace it, lets something happen and approves the commit. Gives what was sent and is held. */
  async function replace(
    placed: Omit<PlaceOrderParams, 'nerithId'>,
    next: object,
    happens: (venue: Venue, orderId: string) => unknown,
    before: (venue: Venue) => unknown = () => undefined,
  ) {
    await using venue = await open();
    const { account, nerithId } = venue;
    const push = () => account.push(account.commit('test').hash);
    if (placed.action === 'SELL') {
      account.stagePlaceOrder({ nerithId, action: 'BUY', orderType: 'MKT', totalQuantity: '10' });
      await push();
    }
    account.stagePlaceOrder({ nerithId, ...placed });
    const { orderId = '' } = (await push()).submitted[0] ?? {};
    before(venue);
    account.stageCancelOrder({ orderId }, await account.assertChangeFeasible({ cancel: { orderId } }));
    account.stagePlaceOrder({ nerithId, ...placed, ...next });
    await happens(venue, orderId);
    const { submitted, rejected } = await push();
    const held = (await account.reader.getPositions()).find(({ contract }) => contract.nerithId === nerithId);
    return { sent: submitted.length, errors: rejected.map(({ error }) => error), held: held ? Number(held.quantity) : 0 };
  }

  test('an order that nothing has happened to is replaced', async () => {
    expect(await replace(order, { lmtPrice: '97' }, () => undefined)).toEqual({ sent: 2, errors: [], held: 0 });
  });

  test.for([
    [10, (venue: Venue) => venue.setPrice(94), '. Nothing is left of it to cancel, and no other one takes its place.'],
    [6, (venue: Venue) => venue.fill(6), ', so no other one takes its place. Cancel it by itself if it is to go.'],
  ] as const)('%i that were bought meanwhile are not bought twice', async ([held, happens, advice]) => {
    const errors = [`Not sent: the order has filled ${held}${advice}`, `Not sent: the order that it was to replace has filled ${held}.`];
    expect(await replace(order, { lmtPrice: '97' }, happens)).toEqual({ sent: 0, errors, held });
  });

  test('a stop that has sold is followed by no other, which would open a position', async () => {
    const stop = { ...order, action: 'SELL', orderType: 'STP', lmtPrice: undefined, auxPrice: '90' } as const;
    const outcome = await replace(stop, { auxPrice: '88' }, ({ setPrice }) => setPrice(89));
    expect(outcome).toMatchObject({ sent: 0, errors: { length: 2 }, held: 0 });
  });

  test.for(['has sold all', 'stays as it was'])('no part is sold where the stop %s that was to be made smaller for it', async (what) => {
    await using venue = await open();
    const { account, nerithId } = venue;
    const push = () => account.push(account.commit('test').hash);
    const sale = { ...order, nerithId, action: 'SELL', lmtPrice: undefined } as const;
    account.stagePlaceOrder({ ...sale, action: 'BUY', orderType: 'MKT' });
    account.stagePlaceOrder({ ...sale, orderType: 'STP', auxPrice: '90' });
    const orderId = (await push()).submitted[1]?.orderId ?? '';
    account.stageModifyOrder({ orderId, totalQuantity: '7' });
    account.stagePlaceOrder({ ...sale, orderType: 'MKT', totalQuantity: '3' });
    if (what === 'has sold all') venue.setPrice(89);
    else account.broker.modifyOrder = async () => refusedResult('Not now');
    expect((await push()).rejected).toMatchObject([{}, { error: expect.stringContaining('could not be changed first') }]);
  });

  test.for([
    ['a purchase', {}, 94, 10],
    ['a stop', { action: 'SELL', orderType: 'STP', lmtPrice: undefined, auxPrice: '90' }, 89, 0],
  ] as const)('%s that has filled right before an agent would replace it is followed by no other', async ([, terms, price, held]) => {
    const outcome = replace(
      { ...order, ...terms },
      {},
      () => undefined,
      ({ setPrice }) => setPrice(price),
    );
    expect(await outcome).toMatchObject({ sent: 0, errors: { length: 2 }, held });
  });

  test('what an order had filled before speaks against no order for the rest', async () => {
    const rest = { totalQuantity: '6', lmtPrice: '97' };
    const outcome = replace(
      order,
      rest,
      () => undefined,
      ({ fill }) => fill(4),
    );
    expect(await outcome).toEqual({ sent: 2, errors: [], held: 4 });
  });

  test('an order that fills while it is cancelled is not followed by the other one', async () => {
    const outcome = await replace(order, { lmtPrice: '97' }, ({ account: { broker }, setPrice }) => {
      const cancel = broker.cancelOrder.bind(broker);
      broker.cancelOrder = async (orderId) => {
        setPrice(94);
        return cancel(orderId);
      };
    });
    expect(outcome).toMatchObject({
      errors: expect.arrayContaining(['Not sent: the order that it was to replace has filled 10.']),
      held: 10,
    });
  });

  test('an order that has ended with nothing filled is in the way of no other', async () => {
    const { errors } = await replace(order, { lmtPrice: '97' }, ({ account }, orderId) => account.broker.cancelOrder(orderId));
    expect(errors.join()).not.toContain('Not sent'); // some brokers refuse the second cancellation
  });
});

test('an order that another agent has changed into a new one meanwhile is replaced as at brokers that keep its id', async () => {
  await using opened = await openAlpaca({ cash: '100000' });
  const { account, alpaca, push } = opened;
  const order = { nerithId: 'alpaca|AAPL', action: 'BUY', orderType: 'LMT', totalQuantity: '10', lmtPrice: '90', tif: 'GTC' } as const;
  account.stagePlaceOrder(order);
  const { orderId = '' } = (await push()).submitted[0] ?? {};
  account.git.setDraftAuthor(account.stageCancelOrder({ orderId }), 'Ada');
  account.git.setDraftAuthor(account.stagePlaceOrder({ ...order, lmtPrice: '97' }), 'Ada');
  account.git.setDraftAuthor(account.stageModifyOrder({ orderId, lmtPrice: '95' }), 'Ben');
  expect(await account.push(account.commit('Ben', 'Ben').hash)).toMatchObject({ rejected: [] });
  expect(await account.push(account.commit('Ada', 'Ada').hash)).toMatchObject({ rejected: [] });
  expect(alpaca.orders.filter(({ status }) => status === 'new').map(({ limit }) => String(limit))).toEqual(['97']);
});

test('who still has a stop before him as it was reads what it has become, also by its former id', async () => {
  await using opened = await openAlpaca({ cash: '100000' });
  const { account, push } = opened;
  const nerithId = 'alpaca|AAPL';
  account.stagePlaceOrder({ nerithId, action: 'BUY', orderType: 'MKT', totalQuantity: '9' });
  account.stagePlaceOrder({ nerithId, action: 'SELL', orderType: 'STP', auxPrice: '80', totalQuantity: '9', tif: 'GTC' });
  const [, { orderId = '' } = {}] = (await push()).submitted;
  const moved = await account.changeAtOnce({ orderId, auxPrice: '88' }, 'From another window', Infinity);
  const change = [{ action: 'modifyOrder', orderId, changes: { auxPrice: '90' } } as const];
  const readings = await account.operationReader.read(change, { once: true });
  const [weighed] = weigh(change, { ...readings, limits: [], isPaper: false, now: Date.now() }).operations;
  expect(sentenceOf(weighed!.words)).toMatch(/the stop price from 88 to 90: Sell 9 AAPL(?!.*has ended)/);
  expect(await account.reader.getOrders([orderId])).toMatchObject([{ replacedBy: moved.submitted[0]?.orderId }]);
  expect(account.git.orderHistory()).toContainEqual(expect.objectContaining({ firstOrderId: orderId, stopPrice: '88' }));
});

test.for([
  ['cancelled', 1],
  ['cancelled', 2],
  ['changed', 1],
  ['changed', 2],
] as const)('an agent buys nothing in the place of an order that the owner has %s after draft %i of it', async ([what, draftCount]) => {
  await using opened = await openGateway({ cash: '100000' });
  const { account, clock, push } = opened;
  const order = { nerithId: 'ibkr|265598', action: 'BUY', orderType: 'LMT', totalQuantity: '10', lmtPrice: '90', tif: 'GTC' } as const;
  account.stagePlaceOrder(order);
  const { orderId = '' } = (await push()).submitted[0] ?? {};
  const drafts = [() => account.stageCancelOrder({ orderId }), () => account.stagePlaceOrder({ ...order, lmtPrice: '101' })];
  for (const draft of drafts.splice(0, draftCount)) account.draft(draft, { by: '@agent' });
  await pause(60_000, clock);
  if (what === 'cancelled') await account.cancelAtOnce({ orderId }, 'No');
  else await account.changeAtOnce({ orderId, lmtPrice: '85' }, 'Lower', Infinity);
  for (const draft of drafts) account.draft(draft, { by: '@agent' });
  const { rejected } = await account.push(account.commit('Closer to the price', '@agent').hash, '@agent');
  expect(rejected).toContainEqual(expect.objectContaining({ action: 'placeOrder', error: expect.stringContaining('meanwhile') }));
  expect(await account.broker.getPositions()).toEqual([]);
});

test.for([
  ['when the new ones are there already', ['place', 'place', 'cancel', 'cancel'], /^No\. If that order still waits, cancel it/],
  ['not when its own successor has yet to go out', ['cancel', 'place', 'cancel', 'place'], /^No$/],
] as const)('the owner is told to cancel an old stop that stays, %s', async ([, steps, error]) => {
  await using opened = await openGateway({ cash: '100000' });
  const { account, push } = opened;
  const stop = { nerithId: 'ibkr|265598', action: 'SELL', orderType: 'STP', totalQuantity: '1', tif: 'GTC' } as const;
  account.stagePlaceOrder({ nerithId: stop.nerithId, action: 'BUY', orderType: 'MKT', totalQuantity: '2' });
  for (const auxPrice of ['70', '80']) account.stagePlaceOrder({ ...stop, auxPrice });
  const [, ...old] = (await push()).submitted.map(({ orderId = '' }) => orderId);
  const [first, last] = old;
  const cancel = account.broker.cancelOrder.bind(account.broker);
  account.broker.cancelOrder = async (orderId) => (orderId === last ? refusedResult('No') : cancel(orderId));
  for (const step of steps) {
    if (step === 'cancel') account.stageCancelOrder({ orderId: old.shift() });
    else account.stagePlaceOrder({ ...stop, auxPrice: '85' });
  }
  const { submitted, rejected } = await push();
  expect(submitted).toContainEqual(expect.objectContaining({ orderId: first, status: 'cancelled' }));
  expect(rejected[0]).toMatchObject({ action: 'cancelOrder', error: expect.stringMatching(error) });
});

const stop = { nerithId: 'ibkr|265598', action: 'SELL', orderType: 'STP', totalQuantity: '10', auxPrice: '80', tif: 'GTC' } as const;
/** Buys ten shares, and places that stop for them. */
async function holdWithStop({ account, push }: Awaited<ReturnType<typeof openGateway>>): Promise<string> {
  account.stagePlaceOrder({ ...stop, action: 'BUY', orderType: 'MKT', auxPrice: undefined });
  account.stagePlaceOrder(stop);
  return (await push()).submitted[1]?.orderId ?? '';
}

test.for([
  ['first', /Nothing is left of it to cancel/, /^Not sent: the order stays/],
  ['last', /Nothing is left of it to cancel/, /So the old one stays/],
] as const)(
  'of two stops that are to be cancelled %s for another one, the second stays once the first has sold',
  async ([place, ...errors]) => {
    await using opened = await openGateway({ cash: '100000' });
    const { account, push, gateway } = opened;
    account.stagePlaceOrder({ ...stop, action: 'BUY', orderType: 'MKT', auxPrice: undefined });
    for (const auxPrice of ['90', '80']) account.stagePlaceOrder({ ...stop, totalQuantity: '5', auxPrice });
    const [, ...old] = (await push()).submitted.map(({ orderId = '' }) => orderId);
    const cancelOld = () => old.map((orderId) => account.stageCancelOrder({ orderId }));
    if (place === 'first') cancelOld();
    account.stagePlaceOrder({ ...stop, auxPrice: '85' });
    if (place === 'last') cancelOld();
    gateway.setPrice(265598, 89);
    const staged = jsonFormOf(account.git.status().staged);
    const readings = await account.operationReader.read(staged, { once: true });
    const { isTooLate } = weigh(staged, { ...readings, limits: [], isPaper: false, now: Date.now() });
    const { submitted, rejected } = await push();
    expect([isTooLate, submitted]).toEqual([true, []]);
    const reasons = rejected.flatMap(({ action, error }) => (action === 'cancelOrder' ? error : []));
    expect(reasons).toEqual(errors.map((error) => expect.stringMatching(error)));
    expect(await account.broker.getOpenOrders!()).toMatchObject([{ orderId: old[1] }]);
  },
);

test.for([
  ['refused', {}],
  ['not answered', { wasLost: true }],
] as const)('who has sold half is not told to cancel the stop of the rest, whose change was %s', async ([, answer]) => {
  await using opened = await openGateway({ cash: '100000' });
  const { account, push } = opened;
  const orderId = await holdWithStop(opened);
  account.broker.modifyOrder = async () => ({ ...refusedResult('Passed'), ...answer });
  account.stageClosePosition({ nerithId: stop.nerithId, qty: '5' });
  account.stageModifyOrder({ orderId, totalQuantity: '5', auxPrice: '85' });
  expect((await push()).rejected).toMatchObject([
    { error: expect.stringMatching(/^Passed.*\. If that order still waits, .* make it smaller$/) },
  ]);
});

test('a stop stays when the sale before it has found no buyer', async () => {
  await using opened = await openGateway({ cash: '100000' });
  const { account, push } = opened;
  const sale = { nerithId: 'ibkr|265598', action: 'SELL', orderType: 'LMT', totalQuantity: '10', lmtPrice: '101', tif: 'IOC' } as const;
  account.stagePlaceOrder({ ...sale, action: 'BUY', orderType: 'MKT', lmtPrice: undefined });
  account.stagePlaceOrder({ ...sale, orderType: 'STP', lmtPrice: undefined, auxPrice: '80', tif: 'GTC' });
  const [, { orderId = '' } = {}] = (await push()).submitted;
  account.stagePlaceOrder(sale);
  account.stageCancelOrder({ orderId });
  expect(await push()).toMatchObject({
    submitted: [{ filledQty: '0' }],
    rejected: [{ error: expect.stringMatching(/cancel it by itself if it is to go\.$/) }],
  });
  expect(await account.broker.getOpenOrders!()).toMatchObject([{ orderId }]);
});

test('a new stop that goes out before the old one is cancelled leaves nothing to warn of', async () => {
  await using opened = await openGateway({ cash: '100000' });
  const { account, push } = opened;
  const orderId = await holdWithStop(opened);
  account.stagePlaceOrder({ ...stop, auxPrice: '85' });
  account.stageCancelOrder({ orderId });
  expect((await push()).submitted.map(({ orderState }) => orderState?.warningText)).toEqual([undefined, undefined]);
});

test('an agent whose limits refuse its new stop has the old one back, which they would not let it place either', async () => {
  await using opened = await openGateway({ cash: '100000' }, [{ type: 'max-position-size', options: { maxPercentOfEquity: 5 } }]);
  const { account, push, gateway } = opened;
  const [shareId, callId] = [265598, 900002];
  gateway.book.positions.set(shareId, { size: new Decimal(100), cost: new Decimal(100) });
  gateway.book.positions.set(callId, { size: new Decimal(-1), cost: new Decimal(5) }); // a stop of an agent must not sell what covers it
  const forAll = { ...stop, totalQuantity: '100' };
  account.stagePlaceOrder(forAll);
  const [{ orderId } = {}] = (await push()).submitted;
  account.stageCancelOrder({ orderId });
  account.stagePlaceOrder({ ...forAll, auxPrice: '85' });
  const { rejected } = await account.push(account.commit('Closer').hash, '@agent');
  expect(rejected).toMatchObject([{ error: expect.stringMatching(/^\[guard:max-position-size\] .* waits again$/) }]);
  expect(await account.broker.getOpenOrders!()).toMatchObject([{ order: { auxPrice: new Decimal(80) } }]);
});
