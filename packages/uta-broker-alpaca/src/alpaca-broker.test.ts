/*
 * Runs the Alpaca broker against a simulated Alpaca and checks both sides: what the broker
 * answers, and what has reached the simulated order book or gone out as requests. Two shared
 * suites come first, fed with a fresh broker and a function or handles that show or move the
 * venue. The tests after them mostly start with `open`, which adds a short way to place an order
 * and a view of the order bodies that were sent. Each test opens its own pair, so orders, prices
 * and injected faults do not leak into the next one. A fault or delay has to be set on `alpaca`
 * before the call that is to meet it.
 */
import { randomUUID } from 'node:crypto';
import { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import { alpacaKeys } from '@corvask/testing/alpaca-exchange.ts';
import type { AlpacaOrder } from '@corvask/testing/alpaca-book.ts';
import { describeAbilities, type ArrivedOrder } from '@corvask/testing/order-abilities-suite.ts';
import { describeBroker } from '@corvask/testing/broker-suite.ts';
import { Decimal } from 'decimal.js';
import { describe, expect, test } from 'vitest';
import { configSchema } from './alpaca-settings.ts';
import { unopenedAlpaca, openAlpaca } from './opened-alpaca-fixture.ts';

/** What has arrived, in the words of an order. */
function arrivedOrderOf({
  side,
  type,
  timeInForce,
  qty,
  notional,
  limit: lmtPrice,
  stop,
  trail,
  extendedHours,
  legs,
}: AlpacaOrder): ArrivedOrder {
  // The book's own names for order types, turned back into those the broker was given. A type that
  // is not in this table would come out as undefined, since the `!` below checks nothing at run
  // time.
  const orderTypes: Record<string, string> = { market: 'MKT', limit: 'LMT', stop: 'STP', stop_limit: 'STP LMT', trailing_stop: 'TRAIL' };
  // The legs are told apart by type and not by position: a plain limit takes the profit, while
  // `stop` and `stop_limit` both limit the loss. Either may be missing.
  const [profit, loss] = [legs.find((leg) => leg.type === 'limit'), legs.find((leg) => leg.type.startsWith('stop'))];
  // `auxPrice` carries two things: the trigger of a stop order, or the distance in money of a
  // trailing one. A trail in percent has a field of its own.
  const amounts = { totalQuantity: qty, cashQty: notional, lmtPrice, auxPrice: stop ?? trail?.price, trailingPercent: trail?.percent };
  // Fields that were not sent are left out instead of being set to undefined, so a comparison sees
  // just what arrived. `toFixed` writes plain digits, where `String` would turn a Decimal of
  // 0.0000001 into 1e-7.
  return {
    action: side.toUpperCase(),
    orderType: orderTypes[type]!,
    tif: timeInForce.toUpperCase(),
    ...Object.fromEntries(Object.entries(amounts).flatMap(([name, amount]) => (amount ? [[name, amount.toFixed()]] : []))),
    ...(extendedHours && { outsideRth: true }),
    ...(legs.length > 0 && {
      tpsl: {
        ...(profit && { takeProfit: { price: String(profit.limit) } }),
        ...(loss && { stopLoss: { price: String(loss.stop), ...(loss.limit && { limitPrice: String(loss.limit) }) } }),
      },
    }),
  };
}

// The same suite runs once for a share and once for a coin, as the two differ in what orders they
// allow.
describe.for(['AAPL', 'BTC/USD'])('%s:', (symbol) =>
  describeAbilities('Alpaca', async () => {
    const { alpaca, broker } = await openAlpaca();
    alpaca.setPrice(symbol, 100);
    // A holding of 10, bought at the price set above, gives sell orders something to sell.
    alpaca.positions.set(symbol, { qty: new Decimal(10), average: new Decimal(100) });
    // How many orders of the book have been reported so far; `arrived` moves it forward.
    let seen = 0;
    return {
      broker,
      contract: broker.resolveNativeKey(symbol),
      arrived() {
        // Only what came after the last call counts. With 2 orders in the book and `seen` at 1,
        // the slice starts at the second; a call with nothing new gets an empty array.
        const [order] = alpaca.orders.slice(seen);
        seen = alpaca.orders.length;
        return order === undefined ? [] : [arrivedOrderOf(order)];
      },
      async [Symbol.asyncDispose]() {},
    };
  }),
);

describeBroker('Alpaca', async () => {
  const { alpaca, broker } = await openAlpaca();
  return {
    broker,
    contract: broker.resolveNativeKey('AAPL'),
    venue: { setPrice: (price) => alpaca.setPrice('AAPL', price), fill: alpaca.fill },
    async [Symbol.asyncDispose]() {},
  };
});

/**
 * Amounts stay strings in the tables, so that the digits written there are the ones compared, with
 * no detour through a floating-point number.
 */
type Amounts = Partial<Record<'totalQuantity' | 'cashQty' | 'lmtPrice' | 'auxPrice' | 'trailingPercent' | 'trailStopPrice', string>>;

/**
 * Opens a broker with its simulated venue and adds `place` and `sentOrders`, both bound to that
 * one pair.
 */
async function open(options: Parameters<typeof openAlpaca>[0] = {}) {
  const opened = await openAlpaca(options);
  const { broker } = opened;
  // Places an order by the symbol's native key. `tif` is DAY unless `more` says otherwise, and the
  // amounts are spread last, so they win over a field of the same name in `more`.
  const place = (key: string, action: Order['action'], orderType: string, amounts: Amounts, more: Partial<Order> = {}, exits?: object) => {
    const given = Object.fromEntries(Object.entries(amounts).map(([name, amount]) => [name, new Decimal(amount)]));
    return broker.placeOrder(broker.resolveNativeKey(key), copyOrder({ action, orderType, tif: 'DAY', ...more, ...given }), exits);
  };
  // Reads the bodies of all POST requests so far, in the order they went out. Changes go out as
  // PATCH and are not in this list.
  const sentOrders = () => opened.requests.filter(({ method }) => method === 'POST').map(({ body }) => JSON.parse(body) as object);
  return { ...opened, place, sentOrders };
}

const one = { totalQuantity: '1' };
/**
 * The simulated AAPL trades at 100, so a buy limit of 90 does not fill and the order stays open
 * for the tests that change or cancel it.
 */
const limit = { ...one, lmtPrice: '90' };

// Each row holds the key, side, type, amounts and further fields of an order, and then the body
// expected for it. Symbol, side and client id are the same in form for each row and are added in
// the test itself.
test.for<[string, Order['action'], string, Amounts, Partial<Order>, object]>([
  ['AAPL', 'BUY', 'MKT', one, {}, { type: 'market', qty: '1', time_in_force: 'day' }],
  ['AAPL', 'BUY', 'MKT', { cashQty: '250.5' }, {}, { type: 'market', notional: '250.5', time_in_force: 'day' }],
  ['AAPL', 'BUY', 'MKT', { totalQuantity: '0.123456789' }, {}, { type: 'market', qty: '0.123456789', time_in_force: 'day' }],
  [
    'PENY',
    'BUY',
    'LMT',
    { totalQuantity: '5', lmtPrice: '0.4567' },
    { tif: 'GTC' },
    { type: 'limit', qty: '5', limit_price: '0.4567', time_in_force: 'gtc' },
  ],
  ['AAPL', 'BUY', 'LMT', limit, { tif: 'IOC' }, { type: 'limit', qty: '1', limit_price: '90', time_in_force: 'ioc' }],
  [
    'AAPL',
    'SELL',
    'LMT',
    { ...one, lmtPrice: '110' },
    { outsideRth: true },
    { type: 'limit', qty: '1', limit_price: '110', time_in_force: 'day', extended_hours: true },
  ],
  [
    'AAPL',
    'BUY',
    'STP LMT',
    { ...one, auxPrice: '110', lmtPrice: '111' },
    {},
    { type: 'stop_limit', qty: '1', stop_price: '110', limit_price: '111', time_in_force: 'day' },
  ],
  ['AAPL', 'BUY', 'TRAIL', { ...one, auxPrice: '2.5' }, {}, { type: 'trailing_stop', qty: '1', trail_price: '2.5', time_in_force: 'day' }],
  [
    'AAPL',
    'BUY',
    'TRAIL',
    { ...one, trailingPercent: '5' },
    {},
    { type: 'trailing_stop', qty: '1', trail_percent: '5', time_in_force: 'day' },
  ],
  [
    'BTC/USD',
    'BUY',
    'LMT',
    { totalQuantity: '0.001', lmtPrice: '40000' },
    { tif: 'GTC' },
    { type: 'limit', qty: '0.001', limit_price: '40000', time_in_force: 'gtc' },
  ],
])('%s %s %s %o %o is sent as it was approved, and reads the same', async ([key, action, orderType, amounts, more, sent]) => {
  const { broker, place, sentOrders } = await open();
  const placed = await place(key, action, orderType, amounts, more);
  expect(placed).toMatchObject({ success: true });
  const clientId = expect.stringMatching(/^[\da-f]{32}$/);
  // `toEqual` on the whole list asks for exactly one request and for no field beyond these: an
  // `extended_hours: true` that nobody asked for would fail here.
  expect(sentOrders()).toEqual([{ symbol: key, side: action.toLowerCase(), client_order_id: clientId, ...sent }]);
  const { order } = (await broker.getOrder(placed.orderId ?? ''))!;
  // Only the amounts that the row gave are read back, as strings, so a digit lost on the way out
  // or back shows up as a difference.
  const read = Object.fromEntries(Object.keys(amounts).map((name) => [name, String(order[name as keyof Order])]));
  expect([order.action, order.orderType, read]).toEqual([action, orderType, amounts]);
});

// The amounts lie just off what the instrument allows. A price of 90.001 falls between the steps
// 90 and 90.01, while PENY has finer steps, so 0.45678 falls between 0.4567 and 0.4568. The
// message has to name the neighbours instead of rounding silently.
test.for<[string, Order['action'], string, Amounts, Partial<Order>, RegExp]>([
  ['AAPL', 'BUY', 'LMT', { ...one, lmtPrice: '90.001' }, {}, /the nearest is 90 or 90.01/],
  ['PENY', 'BUY', 'LMT', { ...one, lmtPrice: '0.45678' }, {}, /the nearest is 0.4567 or 0.4568/],
  ['WHOL', 'BUY', 'MKT', { totalQuantity: '1.5' }, {}, /no multiple of 1: the nearest is 1 or 2/],
  ['AAPL', 'BUY', 'LMT', { ...limit, totalQuantity: '1.5' }, { tif: 'GTC' }, /GTC is not possible here for STK LMT in fractions: use DAY/],
  ['BTC/USD', 'BUY', 'MKT', { totalQuantity: '0.00001' }, { tif: 'GTC' }, /below the smallest order of 0.0001/],
  ['NONE', 'BUY', 'MKT', one, {}, /no NONE that can be traded/],
])('%s %s %s %o %o is refused before it is sent', async ([key, action, orderType, amounts, more, reason]) => {
  const { place, sentOrders } = await open();
  expect(await place(key, action, orderType, amounts, more)).toEqual({ success: false, error: expect.stringMatching(reason) });
  // The refusal must come from the broker itself: an empty list means that no POST went out at
  // all.
  expect(sentOrders()).toEqual([]);
});

describe('exits', () => {
  const exits = { takeProfit: { price: '120' }, stopLoss: { price: '80', limitPrice: '79' } };

  test('have ids of their own, and stay when the day of the order is over', async () => {
    const { broker, place, sentOrders } = await open();
    // A market order fills at once here, so the entry is done and just its two exits remain open.
    const placed = await place('AAPL', 'BUY', 'MKT', one, { tif: 'GTC' }, exits);
    expect(placed.legs).toMatchObject([{ kind: 'takeProfit' }, { kind: 'stopLoss' }]);
    expect(sentOrders()).toMatchObject([
      {
        order_class: 'bracket',
        time_in_force: 'gtc',
        take_profit: { limit_price: '120' },
        stop_loss: { stop_price: '80', limit_price: '79' },
      },
    ]);
    // The legs come back in the order of the ids asked for. They sell what the entry bought, and
    // they carry GTC, so they outlast the trading day.
    const legs = await broker.getOrders(placed.legs!.map(({ orderId }) => orderId));
    expect(legs.map(({ order }) => [order.action, order.orderType, order.tif])).toEqual([
      ['SELL', 'LMT', 'GTC'],
      ['SELL', 'STP LMT', 'GTC'],
    ]);
    // The filled entry must not be listed as open any more, but both exits must be.
    expect((await broker.getOpenOrders?.())?.map(({ orderId }) => orderId)).toEqual(placed.legs!.map(({ orderId }) => orderId));
  });

  test('are one where only one was asked for', async () => {
    const { place, sentOrders } = await open();
    expect(await place('AAPL', 'BUY', 'LMT', limit, { tif: 'GTC' }, { stopLoss: { price: '80' } })).toMatchObject({
      success: true,
      legs: [{ kind: 'stopLoss' }],
    });
    // One exit makes the class `oto`, while two make it `bracket`, as in the test above.
    expect(sentOrders()).toMatchObject([{ order_class: 'oto', stop_loss: { stop_price: '80' } }]);
  });
});

describe('the list of open orders', () => {
  test('holds them all, however many pages Alpaca makes of them', async () => {
    const { alpaca, broker, place } = await open();
    await place('AAPL', 'BUY', 'LMT', limit);
    const [first] = alpaca.orders;
    // With the first order this makes 1101. The copies differ in nothing but the id, so paging can
    // rely on no other field to tell two of them apart.
    alpaca.orders.push(...Array.from({ length: 1100 }, () => ({ ...first!, id: randomUUID() })));
    const openOrders = (await broker.getOpenOrders?.()) ?? [];
    // Comparing the full list of ids in order catches an order that is lost, repeated or moved at
    // the border between two pages.
    expect(openOrders.map(({ orderId }) => orderId)).toEqual(alpaca.orders.map(({ id }) => id));
    expect(await broker.cancelOrder(openOrders[50]!.orderId)).toMatchObject({ success: true });
  });

  test('tells which orders Alpaca cancels with another one, also after a restart and a change', async () => {
    const { alpaca, broker, connectAgain, place } = await open();
    const exits = { takeProfit: { price: '120' }, stopLoss: { price: '80' } };
    await place('AAPL', 'BUY', 'MKT', one, { tif: 'GTC' }, exits);
    const entry = await place('AAPL', 'BUY', 'LMT', limit, { tif: 'GTC' }, exits);
    await place('AAPL', 'BUY', 'LMT', limit);
    // A second connection to the same venue, which has not placed these orders itself and still
    // has to know how they belong together.
    const next = connectAgain();
    // `next` is listed twice on purpose: its first pass ends with a change to a stop, and its
    // second pass checks that the links still hold after that change.
    for (const reader of [broker, next, next]) {
      const openOrders = (await reader.getOpenOrders?.()) ?? [];
      const cancelledTogetherWith = (orderId: string) =>
        openOrders.filter((other) => other.cancelledWith?.includes(orderId)).map((other) => other.orderId);
      const ended = openOrders.map(({ orderId }) => cancelledTogetherWith(orderId).length);
      // Six orders are open. The plain limit takes none with it: 0. The first entry is filled, so
      // its two exits take each other: 1, 1. The second entry is still open, and it and its two
      // exits each take the other two: 2, 2, 2.
      expect(ended.toSorted((a, b) => a - b)).toEqual([0, 1, 1, 2, 2, 2]);
      const stop = cancelledTogetherWith(openOrders[0]!.orderId)[0]!;
      if (reader === next) expect(await reader.modifyOrder(stop, { auxPrice: new Decimal(81) })).toMatchObject({ success: true });
    }
    // The list is read anew because a change makes another order with another id, so ids from
    // before the loop may be out of date.
    const openOrders = await next.getOpenOrders?.();
    const [stop] = openOrders!.filter(({ cancelledWith }) => cancelledWith?.includes(entry.orderId ?? ''));
    await next.cancelOrder(entry.orderId ?? '');
    // The venue's own book is asked here, which shows that the announced link is what really
    // happens when the entry is cancelled.
    expect(alpaca.orders.find(({ id }) => id === stop?.orderId)?.status).toBe('canceled');
  });
});

test('a share that is traded from today on can be sold today', async () => {
  const { alpaca, place } = await open();
  const asset = alpaca.assets.get('AAPL')!;
  asset.isHalted = true;
  expect(await place('AAPL', 'BUY', 'MKT', one)).toMatchObject({ success: false, error: 'Alpaca does not trade AAPL at the moment' });
  // The same broker is used for both tries, so it must not hold on to the earlier answer that the
  // share is halted.
  asset.isHalted = false;
  expect(await place('AAPL', 'BUY', 'MKT', one)).toMatchObject({ success: true });
});

test('what is held of a share that is traded whole is sold as far as it goes', async () => {
  const { alpaca, broker } = await open();
  const share = broker.resolveNativeKey('WHOL');
  alpaca.positions.set('WHOL', { qty: new Decimal('10.0342'), average: new Decimal(30) });
  // WHOL trades in steps of 1, so of 10.0342 held, 10 are sold and the warning names the 0.0342
  // that stays.
  const sold = await broker.closePosition(share);
  expect(sold).toMatchObject({ success: true, orderState: { warningText: expect.stringMatching(/^A rest of 0.0342 stays/) } });
  // Now 0.0342 is left, less than one whole share. The second attempt fails with a reason and adds
  // no order, which is why the book below holds a single order of 10.
  expect(await broker.closePosition(share)).toMatchObject({ success: false, error: expect.stringMatching(/^The position is 0.0342: /) });
  expect(alpaca.orders.map(({ qty }) => String(qty))).toEqual(['10']);
});

describe('a change', () => {
  test('makes another order, and the old one is cancelled', async () => {
    const { alpaca, broker, place } = await open();
    // A buy stop at 110 lies above the price of 100, so it has not triggered and the order can
    // still be changed.
    const { orderId = '' } = await place('AAPL', 'BUY', 'STP LMT', { ...one, auxPrice: '110', lmtPrice: '111' });
    const changed = await broker.modifyOrder(orderId, {
      auxPrice: new Decimal(112),
      lmtPrice: new Decimal(113),
      totalQuantity: new Decimal(2),
    });
    // The caller gets the id of the replacement, the second order in the book. The old id stays
    // readable and is told as cancelled.
    expect(changed).toMatchObject({ success: true, orderId: alpaca.orders[1]!.id, orderState: { status: 'Submitted' } });
    expect(await broker.getOrder(orderId)).toMatchObject({ orderId, orderState: { status: 'Cancelled' } });
    const { order } = (await broker.getOrder(changed.orderId ?? ''))!;
    expect([order.auxPrice, order.lmtPrice, order.totalQuantity].map(String)).toEqual(['112', '113', '2']);
  });

  test('that Alpaca takes and then does not make is no success', async () => {
    const { alpaca, broker, place } = await open();
    const { orderId = '' } = await place('AAPL', 'BUY', 'LMT', limit);
    // The request for the change is accepted, but no replacement follows. The broker therefore
    // cannot take the acceptance as proof and has to look at the order afterwards.
    alpaca.refuseReplacements();
    expect(await broker.modifyOrder(orderId, { lmtPrice: new Decimal(91) })).toEqual({
      success: false,
      error: 'The order was not changed: it is Submitted',
    });
  });

  // The first two rows name a field that a limit order does not let change. The third names one
  // that could be changed, and is refused because 1 of the 3 has filled.
  test.for([
    [{ orderType: 'MKT' }, /orderType of this order cannot be changed/],
    [{ auxPrice: new Decimal(5) }, /auxPrice of this order cannot be changed/],
    [{ lmtPrice: new Decimal(91) }, /has filled 1 already/],
  ] as const)('%o of an order that is filled in part is refused before it is sent', async ([changes, reason]) => {
    const { alpaca, broker, place } = await open();
    const { orderId = '' } = await place('AAPL', 'BUY', 'LMT', { ...limit, totalQuantity: '3' });
    alpaca.fill(orderId, 1);
    expect(await broker.modifyOrder(orderId, changes)).toEqual({ success: false, error: expect.stringMatching(reason) });
    // A replacement would have been a second order in the book.
    expect(alpaca.orders).toHaveLength(1);
  });
});

test('a change that comes after the last fill is no success, whatever Alpaca has answered', async () => {
  const { alpaca, broker, place } = await open();
  const { orderId = '' } = await place('AAPL', 'BUY', 'LMT', limit);
  const answered = Promise.withResolvers<void>();
  // The answer to the change is held back, which leaves time to alter the book between the venue's
  // work and the broker's look at the result.
  alpaca.delayAnswer(/^PATCH/, answered.promise);
  const changing = broker.modifyOrder(orderId, { lmtPrice: new Decimal(91) });
  // Waiting for the second order makes sure that the change has reached the venue; without it, the
  // next line could run too early and be overwritten.
  await expect.poll(() => alpaca.orders.length).toBe(2);
  // Makes the book look as if the last fill had won: the first order is filled and points to no
  // replacement.
  Object.assign(alpaca.orders[0]!, { status: 'filled', replacedBy: undefined });
  answered.resolve();
  expect(await changing).toEqual({ success: false, error: 'The order was not changed: it is Filled' });
});

test('the quantity of an order with exits is not changed, since theirs would stay', async () => {
  const { alpaca, broker, place } = await open();
  const { orderId = '', legs } = await place('AAPL', 'BUY', 'LMT', limit, { tif: 'GTC' }, { stopLoss: { price: '80' } });
  // The rule holds from both ends, for the entry and for its exit, since a new quantity on one
  // would no longer match the other.
  for (const id of [orderId, legs![0]!.orderId]) {
    const refused = { success: false, error: expect.stringMatching(/with exits/) };
    expect(await broker.modifyOrder(id, { totalQuantity: new Decimal(5) })).toEqual(refused);
  }
  expect(await broker.modifyOrder(orderId, { lmtPrice: new Decimal(91) })).toMatchObject({ success: true });
  // Three orders of 1: the entry, its stop, and the replacement with the new price.
  expect(alpaca.orders.map(({ qty }) => String(qty))).toEqual(['1', '1', '1']);
});

test('an order goes to no other instrument than the one that was approved', async () => {
  const { alpaca, place } = await open();
  const other = { symbol: 'AAPD', class: 'us_equity', tradable: true, fractionable: true };
  // The question for AAPL is answered with another, perfectly tradable share. The broker has to
  // compare the symbol in the answer, because nothing else about it looks wrong.
  alpaca.fail({ request: /assets/, act: { text: JSON.stringify(other) } });
  expect(await place('AAPL', 'BUY', 'MKT', one)).toMatchObject({ success: false });
  expect(alpaca.orders).toEqual([]);
});

test('an order for which no connection comes about is tried again, and then told as not sent', async () => {
  const { alpaca, place } = await open();
  // With `times: Infinity` no retry can get through, so the broker has to give up and may say for
  // certain that nothing was sent.
  alpaca.fail({ request: /^POST orders$/, act: 'away', times: Infinity });
  expect(await place('AAPL', 'BUY', 'MKT', one)).toEqual({
    success: false,
    error: 'Nothing was sent: Alpaca cannot be reached at the moment',
    retryAfterMs: 0,
  });
  alpaca.heal();
  // This fault passes, so one call to `place` succeeds by trying again; the single order in the
  // book shows that the retry did not double it.
  alpaca.fail({ request: /^POST orders$/, act: 'away' });
  expect(await place('AAPL', 'BUY', 'MKT', one)).toMatchObject({ success: true });
  expect(alpaca.orders).toHaveLength(1);
});

test('a cancellation whose question is lost asks again, also while another order goes out', async () => {
  const { alpaca, broker, place } = await open();
  const { orderId = '' } = await place('AAPL', 'BUY', 'LMT', limit);
  const placed = Promise.withResolvers<void>();
  alpaca.delayAnswer(new RegExp(orderId), placed.promise);
  // `after` drops the connection once the venue has done its work, so the broker cannot know from
  // this request whether the order is cancelled.
  alpaca.fail({ request: new RegExp(orderId), act: 'drop', when: 'after' });
  const cancelled = broker.cancelOrder(orderId);
  // The cancellation is still held back here and is only released below. If placing an order
  // waited for it, this line would never finish.
  await place('AAPL', 'BUY', 'LMT', limit);
  placed.resolve();
  expect(await cancelled).toMatchObject({ success: true });
});

test('several options that somebody trades as one are no share without a name', async () => {
  const { alpaca, broker } = await open();
  // An order of several legs carries an empty symbol and side. It is left out of the list, and it
  // must not make the whole reading fail either.
  const spread = { id: 'a', symbol: '', asset_class: '', side: '', type: 'limit', time_in_force: 'day', qty: '1', order_class: 'mleg' };
  alpaca.fail({ request: /^GET orders$/, act: { text: JSON.stringify([spread]) } });
  expect(await broker.getOpenOrders?.()).toEqual([]);
});

// In a URL path `.` and `..` are folded away and an empty segment adds nothing, so the address of
// one order could turn into that of the whole list.
test.for(['.', '..', '', 'no-such-order'])(
  'the order id "%s" never becomes part of an address, where it could mean all orders',
  async (orderId) => {
    const { alpaca, broker, place } = await open();
    await place('AAPL', 'BUY', 'LMT', limit);
    // Counting from here leaves out the requests for opening and placing. After it, none of the
    // three calls may send anything.
    const before = alpaca.requests.length;
    expect(await broker.cancelOrder(orderId)).toMatchObject({ success: false });
    expect(await broker.modifyOrder(orderId, { lmtPrice: new Decimal(91) })).toMatchObject({ success: false });
    expect(await broker.getOrder(orderId)).toBeUndefined();
    expect(alpaca.requests.slice(before)).toEqual([]);
  },
);

test('a coin is sold whole although the fee was taken from it, and too little to sell is no position', async () => {
  const { alpaca, broker, place } = await open({ cryptoFee: '0.0025' });
  await place('BTC/USD', 'BUY', 'MKT', { totalQuantity: '0.01' }, { tif: 'GTC' });
  const coin = broker.resolveNativeKey('BTC/USD');
  const [position] = await broker.getPositions();
  // The fee of 0.0025 is taken in coin: 0.01 less 0.000025 leaves 0.009975.
  expect([position?.contract.localSymbol, String(position?.quantity)]).toEqual(['BTC/USD', '0.009975']);
  expect(await broker.closePosition(coin, new Decimal('0.00995'))).toMatchObject({ success: true });
  // 0.009975 less 0.00995 leaves 0.000025, below the smallest order of 0.0001. The venue still
  // holds it, but the broker does not list what nobody could sell.
  expect(await broker.getPositions()).toEqual([]);
  expect(String(alpaca.positions.get('BTC/USD')?.qty)).toBe('0.000025');
});

test('outside the hours of the exchange an order for shares waits, and can be cancelled, but not changed', async () => {
  const { alpaca, broker, place } = await open();
  alpaca.setMarketOpen(false);
  expect(await broker.getMarketClock()).toMatchObject({ isOpen: false, nextOpen: new Date('2030-01-02T14:30:00Z') });
  const { orderId = '', orderState } = await place('AAPL', 'BUY', 'MKT', one);
  expect(orderState?.status).toBe('Submitted');
  const changes = { totalQuantity: new Decimal(2) };
  const error = expect.stringContaining('once the market is open');
  // `requestProblem` tells beforehand what `modifyOrder` would answer, and the two must agree word
  // for word.
  expect(await broker.requestProblem?.({ action: 'modifyOrder', orderId, changes })).toEqual(error);
  expect(await broker.modifyOrder(orderId, changes)).toEqual({ success: false, error });
  expect(await broker.cancelOrder(orderId)).toMatchObject({ success: true, orderState: { status: 'Cancelled' } });
});

test('a short position has a size and a side, and is bought back', async () => {
  const { alpaca, broker, place } = await open();
  // Nothing is held, so selling 2 at 100 opens a short position.
  await place('AAPL', 'SELL', 'MKT', { totalQuantity: '2' });
  alpaca.setPrice('AAPL', 90);
  const [short] = await broker.getPositions();
  // Size and value are positive and the side says which way it goes. At 90 the two are worth 180,
  // and the fall of 10 on each makes a gain of 20.
  expect(short).toMatchObject({ side: 'short', avgCost: '100', marketPrice: '90', marketValue: '180', unrealizedPnL: '20' });
  expect(String(short?.quantity)).toBe('2');
  expect(await broker.closePosition(short!.contract)).toMatchObject({ orderState: { status: 'Filled' } });
  // Buying back at 90 turns the gain into cash: the account started with 100000 and now has
  // 100020.
  expect(await broker.getAccount()).toMatchObject({ baseCurrency: 'USD', netLiquidation: '100020', totalCashValue: '100020' });
});

describe('the way to Alpaca', () => {
  test.for([
    [true, 'paper-api.alpaca.markets'],
    [false, 'api.alpaca.markets'],
  ] as const)('with paper %s asks %s and no other place to trade', async ([paper, host]) => {
    const { broker, requests, place } = await open({ paper });
    await place('AAPL', 'BUY', 'MKT', one);
    // Quotes come from a host of their own, which is the same for paper and real money; only the
    // host for trading changes.
    await broker.getQuote(broker.resolveNativeKey('AAPL'));
    expect(new Set(requests.map(({ url }) => url.host))).toEqual(new Set([host, 'data.alpaca.markets']));
    // The two halves disagree about paper. Opening must fail for good, as trying again cannot
    // help, and no request may go to the trading host of the first half.
    const mixed = unopenedAlpaca({ paper }, { paper: !paper });
    await expect(mixed.broker.init()).rejects.toMatchObject({ code: 'CONFIG', permanent: true });
    expect(mixed.requests.map(({ url }) => url.host)).not.toContain(host);
  });

  test('is paper unless real money was asked for, and needs both keys', () => {
    expect(configSchema.parse(alpacaKeys)).toMatchObject({ paper: true });
    // A key made of blanks counts as missing, just like one that is not there.
    for (const missing of [{ apiKey: ' ' }, { apiSecret: undefined }])
      expect(configSchema.safeParse({ ...alpacaKeys, ...missing }).success).toBe(false);
  });

  test('that breaks is no empty account and no wrong key', async () => {
    const { alpaca, broker } = await open();
    // Each of these has to end as an error worth trying again. An empty list would read as an
    // account that holds nothing, and a permanent error as bad keys, even for a 403.
    for (const act of [{ text: '<html>' }, { text: '' }, 403, 429, 502, 'drop', 'hang'] as const) {
      alpaca.fail({ request: /positions/, act });
      await expect(broker.getPositions()).rejects.toMatchObject({ code: 'NETWORK', permanent: false });
    }
  });

  // These answers are valid JSON, so parsing alone does not catch them. decimal.js accepts the
  // text NaN without throwing, so that has to be checked for separately.
  test.for([
    ['account', '{}'],
    ['account', '{"equity":"100"}'],
    ['account', '{"equity":"NaN","cash":"1"}'],
    ['positions', '[{"symbol":"AAPL","asset_class":"us_equity","side":"long"}]'],
    ['positions', '[{"symbol":"AAPL","asset_class":"us_equity","side":"long","qty":"NaN"}]'],
  ] as const)('that gives %s without its amounts, %s, gives nothing', async ([request, text]) => {
    const { alpaca, broker } = await open();
    alpaca.fail({ request: new RegExp(request), act: { text } });
    await expect(request === 'account' ? broker.getAccount() : broker.getPositions()).rejects.toThrow(/does not tell|NaN/);
  });

  test('is not walked more often than Alpaca allows, but an order never waits for it', async () => {
    const { alpaca, broker, clock, place } = await open();
    // Loads what is known about the share first, so that this does not count in the time measured
    // below.
    await broker.getContractDetails(broker.resolveNativeKey('AAPL'));
    const started = clock.elapsed();
    // Each read asks for a different random id, so no two can share an answer and all 200 need
    // their own turn. They are not awaited yet, so they are queued when the order comes.
    const reads = Array.from({ length: 200 }, () => broker.getOrder(randomUUID()));
    expect(await place('AAPL', 'BUY', 'LMT', limit)).toMatchObject({ success: true });
    // Closing has to read the positions first, and that read must not wait behind the others
    // either. The limit order is unfilled, so there is nothing to close.
    expect(await broker.closePosition(broker.resolveNativeKey('AAPL'))).toMatchObject({ error: 'No position in AAPL' });
    expect(await broker.cancelOrder(alpaca.orders[0]!.id)).toMatchObject({ success: true });
    expect(clock.elapsed() - started).toBeLessThan(5000);
    await Promise.all(reads);
    // The reads themselves are spread over almost a minute, which shows that the order overtook a
    // queue that was really there.
    expect(clock.elapsed() - started).toBeGreaterThan(55_000);
  });

  test('is walked once for equal questions, and again after a change', async () => {
    const { alpaca, broker, place } = await open();
    const answered = Promise.withResolvers<void>();
    alpaca.delayAnswer(/^GET positions/, answered.promise);
    // All 300 calls ask the same while the first answer is held back, so they can share one
    // request.
    const before = Array.from({ length: 300 }, () => broker.getPositions());
    await place('AAPL', 'BUY', 'MKT', one);
    // The order has changed the positions, so this call may not join the request still under way;
    // it needs a second one to see the new holding.
    expect(await broker.getPositions()).toHaveLength(1);
    answered.resolve();
    // The earlier calls get the answer from before the order: 300 empty lists, which flatten to
    // one.
    expect((await Promise.all(before)).flat()).toEqual([]);
    expect(alpaca.requests.filter((request) => request === 'GET positions')).toHaveLength(2);
  });
});

test('shares and coins are found by symbol and by name', async () => {
  const { broker } = await open();
  const search = async (pattern: string) => (await broker.searchContracts(pattern)).map(({ contract }) => contract.localSymbol);
  // Case does not matter, and a blank pattern finds nothing instead of everything. AAPD does not
  // contain `aapl`, so its symbol alone would not have brought it up.
  expect(await Promise.all(['aapl', 'AAP', 'bitcoin', 'btc', ' '].map(search))).toEqual([
    ['AAPL', 'AAPD'],
    ['AAPL', 'AAPD'],
    ['BTC/USD'],
    ['BTC/USD'],
    [],
  ]);
  // Typed in by hand, the contract has only a symbol and a kind; the broker has to complete it to
  // the pair BTC/USD.
  const typed = Object.assign(new Contract(), { symbol: 'btc', secType: 'CRYPTO' });
  expect(await broker.getContractDetails(typed)).toMatchObject({
    contract: { localSymbol: 'BTC/USD' },
    minTick: '0.01',
    minSize: '0.0001',
  });
  expect(() => broker.resolveNativeKey('AAPL300118C00090000')).toThrow('is not traded here');
});

test('bars come from all pages, the newest of them with a limit', async () => {
  const { broker } = await open();
  for (const key of ['AAPL', 'BTC/USD']) {
    const contract = broker.resolveNativeKey(key);
    const [start, end] = [new Date('2024-03-01T00:00:00Z'), new Date('2024-05-01T00:00:00Z')];
    const bars = (await broker.getHistorical?.(contract, { interval: '1h', start, end })) ?? [];
    // March and April have 61 days, so hourly bars number 61 * 24 = 1464, plus one because both
    // ends are included: 1465.
    expect([bars.length, bars[0]?.timestamp, bars.at(-1)?.timestamp]).toEqual([61 * 24 + 1, start, end]);
    // Without a start, the limit counts back from the end: the result is the last 1200 bars, still
    // from old to new.
    expect(await broker.getHistorical?.(contract, { interval: '1h', end, limit: 1200 })).toEqual(bars.slice(-1200));
  }
});

test('an offer that is missing is not the last price', async () => {
  const { broker } = await open();
  const quote = await broker.getQuote(broker.resolveNativeKey('AAPL'));
  expect(quote).toMatchObject({ last: '100', bid: '100', volume: '1234' });
  // The field is left out altogether. Filling it with the last price of 100 would show an offer
  // that nobody has made.
  expect(quote).not.toHaveProperty('ask');
  expect(await broker.getQuote(broker.resolveNativeKey('BTC/USD'))).toMatchObject({ last: '50000' });
});

test('order books of coins have every digit', async () => {
  const { broker } = await open();
  // Sizes are compared as strings because 0.0000001, once a number, would be printed as 1e-7.
  expect(await broker.getOrderBook?.(broker.resolveNativeKey('BTC/USD'), 2)).toEqual({
    bids: [
      ['49999', '0.0000001'],
      ['49998', '0.0000002'],
    ],
    asks: [
      ['50001', '0.0000001'],
      ['50002', '0.0000002'],
    ],
    timestamp: new Date('2030-01-01T00:00:00Z'),
  });
  // For a share the failure is of the kind CONFIG and not NETWORK.
  await expect(broker.getOrderBook?.(broker.resolveNativeKey('AAPL'), 2)).rejects.toMatchObject({ code: 'CONFIG' });
});

test('options are found page by page, and cost what the chain says', async () => {
  const { broker } = await open();
  // `expiry` may be just a year and month: 203001 finds the contract of 20300118. The limit of 1
  // forces a second page.
  const filters = { expiry: '203001', right: 'C', strikeMin: 80, limit: 1 } as const;
  const first = (await broker.getOptionContracts?.('AAPL', filters)) as { nextPageToken: string };
  // The parts can be read from the symbol: 300118 is the expiry, C the right, and 00090000 the
  // strike in thousandths, so 90.
  const call = { symbol: 'AAPL300118C00090000', underlying: 'AAPL', expiry: '20300118', right: 'C', strike: 90 };
  expect(first).toMatchObject({ contracts: [{ ...call, openInterest: '237', openInterestDate: '2029-12-31' }] });
  const second = await broker.getOptionContracts?.('AAPL', { ...filters, pageToken: first.nextPageToken });
  expect(second).toMatchObject({ contracts: [{ symbol: 'AAPL300118C00110000' }] });
  // A missing token is the sign that the last page has been reached.
  expect(second).not.toHaveProperty('nextPageToken');
  // The upper bound is inclusive: with `strikeMax` at 90 the strike of 90 is still found, and that
  // of 110 is not.
  expect(await broker.getOptionChain?.('AAPL', { expiry: '20300118', right: 'C', strikeMax: 90 })).toMatchObject({
    feed: 'indicative',
    contracts: [{ ...call, quote: { bid: 1.1, ask: 1.2 }, impliedVolatility: 0.3, greeks: { delta: 0.5 } }],
  });
});
