// The owner sells all that he holds, or an agent closes it and does what the answer says, beside whatever waits. Then the price goes up and down
// by half: nobody is short by an order that was left there, and what is bought anew was named before. `CLOSE_RUNS=1000` tries more histories.
import { pause } from '@corvask/base/clock.ts';
import { succeeds } from '@corvask/base/error-code.ts';
import type { JsonOperation } from '@corvask/uta-protocol/account-readings.ts';
import { unfilledQuantity } from '@corvask/uta-protocol/holding.ts';
import { Decimal } from 'decimal.js';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { jsonFormOf } from '../../src/domain/trading/git/commit-record.ts';
import { closeAtOnce } from '../../src/domain/trading/one-shot-order.ts';
import { readWeighed } from './page-reading-fixture.ts';
import { venues, type Venue } from './venues-fixture.ts';

/**
 * Three of four actions are purchases, so histories lean towards a long position while short ones
 * still occur. With at least 2 to an order, half of a single filled one is still a whole unit.
 */
const order = fc.record({
  action: fc.constantFrom('BUY' as const, 'BUY' as const, 'BUY' as const, 'SELL' as const),
  orderType: fc.constantFrom('MKT', 'LMT', 'LMT', 'STP', 'TRAIL'),
  totalQuantity: fc.integer({ min: 2, max: 6 }),
  at: fc.integer({ min: 85, max: 115 }),
  hasExits: fc.boolean(),
});
/**
 * Of ten steps about five place an order, four fill one and one moves the price. Fills are
 * frequent because a history without a position checks nothing.
 */
const act = fc.oneof(
  { weight: 5, arbitrary: fc.record({ do: fc.constant('place' as const), order }) },
  { weight: 4, arbitrary: fc.record({ do: fc.constant('fill' as const), index: fc.nat({ max: 3 }) }) },
  { weight: 1, arbitrary: fc.record({ do: fc.constant('price' as const), at: fc.integer({ min: 90, max: 110 }) }) },
);
/**
 * Taken from the generator itself, so that a new kind of step there is also asked of `perform`.
 */
type Act = typeof act extends fc.Arbitrary<infer Step> ? Step : never;

/** Of the stops that the sale of a half leaves at Bybit, the price comes last to one that only reduces the position. */
const stopsInTurn = (
  [
    ['SELL', 'STP', 2, false],
    ['BUY', 'MKT', 3, false],
    ['SELL', 'STP', 4, false],
    ['BUY', 'MKT', 2, true],
  ] as const
).map(([action, orderType, totalQuantity, hasExits]): Act => ({
  do: 'place',
  order: { action, orderType, totalQuantity, at: 85, hasExits },
}));

/**
 * Everything staged so far goes out in one commit, so callers that need orders to arrive one after
 * another must call this between them.
 */
async function send({ account }: Venue) {
  return account.push(account.commit('test').hash);
}

async function perform(venue: Venue, step: Act): Promise<void> {
  const { account, nerithId } = venue;
  if (step.do === 'price') venue.setPrice(step.at);
  else if (step.do === 'fill') venue.fill(step.index);
  else {
    // `at` is the limit price for LMT and the stop price for STP; market and trailing orders
    // ignore it.
    const { at, hasExits, orderType, ...terms } = step.order;
    // Entry prices run from 85 to 115, so 75 and 125 lie beyond each of them: profit above and
    // loss below for a purchase, the reverse for a sale.
    const [profit, loss] = terms.action === 'BUY' ? [125, 75] : [75, 125];
    const place = {
      ...terms,
      nerithId,
      orderType,
      tif: 'GTC',
      ...(orderType === 'LMT' && { lmtPrice: at }),
      ...(orderType === 'STP' && { auxPrice: at }),
      ...(orderType === 'TRAIL' && { trailingPercent: 20 }),
      ...(hasExits && /MKT|LMT/.test(orderType) && { takeProfit: { price: profit }, stopLoss: { price: loss } }),
    };
    // A refusal throws here, before staging, so that an impossible step leaves nothing behind for
    // the next commit.
    await account.assertTradeFeasible({ place });
    account.stagePlaceOrder(place);
    await send(venue);
  }
}

/** What is read of a close before it goes out, after these changes. */
async function readClose({ account, nerithId }: Venue, qty?: string, changes: object[] = []) {
  const contract = jsonFormOf(account.identity.resolve(nerithId));
  // The changes stand before the close, so that it is weighed as if they had been made already.
  // Without `qty` the operation names no quantity and means the whole position.
  const operations = [...changes, { action: 'closePosition', contract, ...(qty && { quantity: qty }) }] as JsonOperation[];
  // The close was put last, so its reading is the last one, whatever number of changes precedes
  // it.
  return (await readWeighed(account, operations)).at(-1)!;
}

/** What keeps a close here since the position has filled another order meanwhile. */
const isSmallerNow = (answer: string) => /no (?:open )?position|exceeds the open/i.test(answer);

/** What he reads of a sale, and the sale as he has read it. */
async function readSale(venue: Venue, qty: string | undefined) {
  const { account, nerithId } = venue;
  // The first reading only tells which exits could be made smaller instead of being cancelled.
  const { exitsToReduce } = await readClose(venue, qty);
  const reduceFirst: { orderId: string; totalQuantity: string }[] = [];
  for (const { order: exit, totalQuantity } of exitsToReduce) {
    const modify = { orderId: exit.orderId, totalQuantity };
    // A reduction that the account would refuse is left out, so the second reading weighs that
    // exit at its full size.
    if (await succeeds(account.assertChangeFeasible({ modify }))) reduceFirst.push(modify);
  }
  const changes = reduceFirst.map(({ orderId, ...change }) => ({ action: 'modifyOrder', orderId, changes: change }));
  // Read again with the reductions in place: an exit that fits once it is smaller need no longer
  // be cancelled, and the warnings are those of the plan that is really sent.
  const { ordersInTheWay, warnings } = await readClose(venue, qty, changes);
  const cancelFirst = ordersInTheWay.map(({ orderId }) => orderId);
  // The sale is returned as a function and keeps the lists as read. Callers can thus let something
  // happen between reading and selling, or have several windows read before one of them sells.
  return { warnings, sell: () => closeAtOnce(account, 'Out', { nerithId, cancelFirst, reduceFirst, ...(qty && { qty }) }, Infinity) };
}

/** For how much orders wait that turn the position round in any case: their owner has read so before they went out. */
async function sizeToTurn({ account, nerithId, size }: Venue): Promise<number> {
  const orders = await account.reader.getWaitingOrders([nerithId], { isFresh: true });
  // The comparison with zero is made first, so this picks sales against a long position and
  // purchases against a short one, each with what is still unfilled.
  const sizes = orders.flatMap(({ order: one, opensPosition }) =>
    opensPosition && (one.action === 'SELL') === size() > 0 ? unfilledQuantity(one).toNumber() : [],
  );
  // Only an order larger than the position turns it by itself. Beside a short 10, purchases of 25,
  // 20 and 40 add up to 85; one of 8 would add nothing.
  return sizes.filter((one) => one > Math.abs(size())).reduce((sum, one) => sum + one, 0);
}

/**
 * Gives the warnings he read, as an empty string when there were none. Undefined means that the
 * sale no longer applies: the position has become too small, or a part could not be sold in three
 * attempts. Failing to sell all of it throws instead.
 */
async function sellAsOwner(venue: Venue, qty: string | undefined, meanwhile: () => void): Promise<string | undefined> {
  for (let attempt = 1; ; attempt += 1) {
    const { warnings, sell } = await readSale(venue, qty);
    // Happens once, after he has read and before he sells, so the first sale rests on a reading
    // that may be out of date.
    if (attempt === 1) meanwhile();
    const sold = await sell();
    // An answer that is ok can still hold rejected orders, so both are asked before he counts as
    // out.
    if (sold.ok && sold.result.rejected.length === 0) return warnings.join('\n');
    if (isSmallerNow(JSON.stringify(sold))) return undefined;
    await pause(6000, venue.clock); // he reads anew
    if (attempt === 3 && qty) return undefined; // he is told so, and can still sell all
    if (attempt === 3) throw new Error(`The owner is not out: ${JSON.stringify(sold)}`);
  }
}

/** Cancels or changes what each answer names, as it says, whether it refuses the close or has carried it out. */
async function closeAsAgent(venue: Venue, qty: string | undefined, meanwhile: () => void): Promise<string | undefined> {
  const { account, nerithId } = venue;
  const close = { nerithId, ...(qty && { qty }) };
  // Finds the orders by looking for each pending id in the text. The number returned tells the
  // loop whether there was anything to act on.
  const doAsTold = async (text: string) => {
    const ids = account.git.getPendingOrderIds().filter(({ orderId }) => text.includes(orderId));
    // The second group runs up to `Cancel the others`. From `Change their quantity to 7: a1.
    // Cancel the others: b2` the order a1 is changed to 7 and b2 is cancelled. Without such a
    // sentence each named order is cancelled.
    const [, totalQuantity, changed] = /Change their quantity to ([\d.]+)((?:(?!Cancel the others).)*)/.exec(text) ?? [];
    for (const { orderId } of ids) {
      if (totalQuantity && changed?.includes(orderId)) account.stageModifyOrder({ orderId, totalQuantity });
      else account.stageCancelOrder({ orderId });
    }
    if (ids.length > 0) await send(venue);
    return ids.length;
  };
  // Read before the first attempt, since these are the warnings that the outcome is later held
  // against.
  const { warnings } = await readClose(venue, qty);
  for (let attempt = 1; ; attempt += 1) {
    // A refusal by the check becomes text to act on. The handler stands beside the success branch,
    // so an error thrown while staging or sending is not taken for an answer and ends the run.
    // What happens meanwhile falls between staging and sending, and is left out when the first
    // check refuses.
    const answer = await account.assertTradeFeasible({ close }).then(
      async () => {
        account.stageClosePosition(close);
        if (attempt === 1) meanwhile();
        return send(venue);
      },
      (error: unknown) => String(error),
    );
    const isOut = typeof answer !== 'string' && answer.rejected.length === 0;
    // Warnings of submitted orders are included, because a close that went through can still name
    // orders to be cancelled or changed.
    const text =
      typeof answer === 'string'
        ? answer
        : JSON.stringify([answer.submitted, answer.rejected].flat().map(({ error, orderState }) => [error, orderState?.warningText]));
    if (isSmallerNow(text)) return undefined;
    // Done before the return below, so that advice given with a successful close is followed too.
    const count = await doAsTold(text);
    if (isOut) return warnings.join('\n');
    // When the answer names no pending order, another attempt would meet the same state, so the
    // run fails at once.
    if (attempt === 4 || count === 0) throw new Error(`The agent is not out: ${text}`);
  }
}

test.for(Object.keys(venues))('at %s nothing that a close has left there trades unread', async (name) => {
  // `meanwhile` is one fill or price move between reading and closing, or nothing. `moves` takes
  // the price down first, up first, or down in two steps, since the order decides which waiting
  // orders are reached first.
  const histories = fc.record({
    steps: fc.array(act, { minLength: 2, maxLength: 12 }),
    isClosed: fc.boolean(),
    isOwner: fc.boolean(),
    isHalf: fc.boolean(),
    meanwhile: fc.option(
      act.filter((step) => step.do !== 'place'),
      { nil: undefined },
    ),
    moves: fc.constantFrom([50, 150], [150, 50], [97, 50, 150]),
  });
  await fc.assert(
    fc.asyncProperty(histories, async ({ steps, isClosed, isOwner, isHalf, meanwhile, moves }) => {
      // Each history has a venue of its own, closed at the end of the run, so no order carries
      // over to the next.
      await using venue = await venues[name]!();
      await venue.account.market.learnInstrument(venue.nerithId);
      // Random histories also ask for what is impossible. Such a step is dropped and the history
      // goes on with the next.
      for (const step of steps) await perform(venue, step).catch(() => undefined);
      const before = venue.size();
      const [position] = await venue.account.broker.getPositions();
      // Rounded down to a whole unit: of 3 held 1 is sold, and of 1 nothing, in which case the
      // history is passed over.
      const half = position?.quantity.div(2).floor();
      if (!half || (isHalf && half.isZero())) return;
      await venue.account.orderSync.sync();
      // Not each venue can close its market, hence the optional call.
      if (isClosed) venue.setOpen?.(false);
      const qty = isHalf ? half.toFixed() : undefined;
      let hasTurned = false; // by an order for more than was held
      const happen = () => {
        if (meanwhile?.do === 'fill') venue.fill(meanwhile.index);
        if (meanwhile?.do === 'price') venue.setPrice(meanwhile.at);
        // The product is negative only when the sides differ: 4 held before and -2 now give -8. A
        // position that turned before the close went out is not the close's doing.
        hasTurned = venue.size() * before < 0;
      };
      // Measured before the close, while the size is still the one against which those orders were
      // read.
      const toTurn = isHalf ? await sizeToTurn(venue) : 0; // who sells all of it has closed that matter, too
      const warnings = await (isOwner ? sellAsOwner : closeAsAgent)(venue, qty, happen);
      if (warnings === undefined || hasTurned) return;
      // Opened again before the price moves, so that what waited for the opening can trade and be
      // counted.
      if (isClosed) venue.setOpen?.(true);
      const sizes = [venue.size()];
      for (const price of moves) {
        venue.setPrice(price);
        sizes.push(venue.size());
        await venue.account.orderSync.sync();
      }
      // Multiplied by the sign from before, a turned position is negative for long and short
      // alike. With a long 6 and a waiting sale of 8, a size of -8 is allowed and -9 is not.
      const turned = sizes.filter((size) => size * Math.sign(before) < -toTurn);
      // `sizes` stands on both sides only so that a failure shows the whole course of the
      // position.
      expect({ sizes, turned }).toEqual({ sizes, turned: [] });
      // After a close of everything, whatever is held at some later price must have been announced
      // in the warnings.
      if (!isHalf && sizes.some((size) => size !== 0)) expect(warnings).toMatch(/open (?:the position anew|a new one)/);
    }),
    {
      numRuns: Number(process.env['CLOSE_RUNS'] ?? 15),
      examples: [[{ steps: stopsInTurn, isClosed: false, isOwner: true, isHalf: true, meanwhile: undefined, moves: [50, 150] }]],
    },
  );
});

test.for(Object.keys(venues))(
  'at %s a stop guards what is left of a position that is sold in parts, or its owner is told',
  async (name) => {
    // Two windows may together ask for more than the 10 held, as with 9 and 9, so one sale can
    // find too little left.
    const sales = fc.record({
      sizes: fc.array(fc.integer({ min: 1, max: 9 }), { minLength: 1, maxLength: 2 }), // from as many windows
      hasBoth: fc.boolean(),
      isClosed: fc.boolean(),
      isRefused: fc.boolean(),
      isCalledOff: fc.boolean(),
    });
    await fc.assert(
      fc.asyncProperty(sales, async ({ sizes, hasBoth, isClosed, isRefused, isCalledOff }) => {
        await using venue = await venues[name]!();
        const { account, clock, nerithId } = venue;
        const { broker } = account;
        await account.market.learnInstrument(nerithId);
        const buy = { nerithId, action: 'BUY', orderType: 'MKT', totalQuantity: '10' };
        account.stagePlaceOrder({ ...buy, ...(hasBoth && { stopLoss: { price: 75 }, takeProfit: { price: 125 } }) });
        // The stop is either attached to the purchase together with a target, or an order of its
        // own. Both variants stop at 75, so the same fall tests them.
        if (!hasBoth) account.stagePlaceOrder({ ...buy, action: 'SELL', orderType: 'STP', auxPrice: '75', tif: 'GTC' });
        await send(venue);
        await pause(5000, clock);
        if (isClosed) venue.setOpen?.(false);
        const closePosition = broker.closePosition.bind(broker);
        if (isRefused) {
          // The first call puts the real method back before it answers, so exactly one close is
          // refused and a second window's goes through.
          broker.closePosition = async () => {
            broker.closePosition = closePosition;
            return { success: false, error: 'trading is halted' };
          };
        }
        // All windows are read before one of them sells, so each knows nothing of the other's
        // sale.
        const windows = await Promise.all(sizes.map((size) => readSale(venue, `${size}`)));
        const answers = await Promise.all(windows.map(({ sell }) => sell()));
        // A stop that comes back after a refusal may be too large for what the other window sells: he is told so.
        if (isRefused && JSON.stringify(answers).includes('for more than this one leaves')) return;
        const waiting = (await broker.getOpenOrders!()) ?? [];
        // With the market closed the sales themselves still wait. Calling them off leaves more
        // held than the stop was reduced for, and the stop has to follow.
        for (const { orderId, order: one } of waiting)
          if (isCalledOff && one.orderType === 'MKT') await account.cancelAtOnce({ orderId }, 'No');
        venue.setOpen?.(true);
        await pause(60_000, clock);
        await account.orderSync.sync();
        // The owner counts as told when a refused entry has an outcome that begins with `stop`.
        const isTold = account.git.status().refused?.some(({ outcomes }) => outcomes?.some((one) => one.startsWith('stop'))) ?? false;
        venue.setPrice(50);
        // At 50 the stop at 75 has been passed. The position must not be short, and something may
        // be left exactly when the owner was told of it.
        expect([venue.size() < 0, venue.size() > 0]).toEqual([false, isTold]);
      }),
      { numRuns: Number(process.env['CLOSE_RUNS'] ?? 15) },
    );
  },
);

// Each stop shrinks by the 3 that are sold: 10 becomes 7 and 10.5 becomes 7.5. In the first row
// the stop covers half a share less than is held, before and after.
test.for([
  ['AAPL', '10', 'GTC', '7'],
  ['AAPL', '10.5', 'DAY', '7.5'],
  ['BTC/USD', '10.5', 'GTC', '7.5'],
] as const)('of 10.5 %s at Alpaca 3 are sold beside a stop for %s', async ([key, totalQuantity, tif, left]) => {
  await using opened = await venues['Alpaca']!();
  const { account, clock } = opened;
  // Only the instrument is replaced; the account and the rest are those of `opened`, which also
  // does the closing.
  const venue = { ...opened, nerithId: `alpaca|${key}` };
  const stop = { nerithId: venue.nerithId, action: 'SELL', orderType: 'STP LMT', totalQuantity, auxPrice: '80', lmtPrice: '79', tif };
  account.stagePlaceOrder({ nerithId: stop.nerithId, action: 'BUY', orderType: 'MKT', totalQuantity: '10.5' });
  account.stagePlaceOrder(stop);
  await send(venue);
  await pause(5000, clock);
  const { sell } = await readSale(venue, '3');
  expect(await sell()).toMatchObject({ ok: true, result: { rejected: [] } });
  // One order must remain, with the smaller quantity, so the stop was neither cancelled for good
  // nor doubled.
  expect((await account.broker.getOpenOrders!())?.map((open) => open.order.totalQuantity.toFixed())).toEqual([left]);
  expect(account.git.status().refused).toBeUndefined();
});

test('the stop and the profit that came with a perpetual at OKX stay for what is left once its owner has sold a part', async () => {
  await using venue = await venues['perpetuals at OKX']!();
  const { account, nerithId } = venue;
  const exits = { stopLoss: { price: '90' }, takeProfit: { price: '110' } };
  account.stagePlaceOrder({ nerithId, action: 'BUY', orderType: 'MKT', totalQuantity: '3', ...exits });
  await send(venue);
  const { warnings, sell } = await readSale(venue, '1');
  // With no warnings and nothing rejected, the exits were made smaller without the owner having to
  // act.
  expect([warnings, await sell()]).toMatchObject([[], { ok: true, result: { rejected: [] } }]);
  const left = { order: { auxPrice: new Decimal(90), totalQuantity: new Decimal(2) }, tpsl: { takeProfit: { price: '110' } } };
  // Stop and target are a single order here, for the 2 that are left of 3, and no second one may
  // stand beside it.
  expect(await account.broker.getOpenOrders!()).toMatchObject([left]);
});

test.for(['perpetuals at OKX', 'perpetuals at Bybit', 'Interactive Brokers'])(
  'at %s the close of a part leaves the orders that are to turn the position round, and the close of all takes them along',
  async (name) => {
    await using venue = await venues[name]!();
    const { account, nerithId } = venue;
    const terms = { nerithId, tif: 'GTC' };
    // The position is short by 15, so each purchase below is larger than it and would turn it
    // round by itself.
    account.stagePlaceOrder({ ...terms, action: 'SELL', orderType: 'MKT', totalQuantity: '15' });
    await send(venue);
    account.stagePlaceOrder({ ...terms, action: 'BUY', orderType: 'LMT', lmtPrice: '90', totalQuantity: '25' });
    account.stagePlaceOrder({ ...terms, action: 'BUY', orderType: 'LMT', lmtPrice: '85', totalQuantity: '20' });
    account.stagePlaceOrder({ ...terms, action: 'BUY', orderType: 'STP', auxPrice: '120', totalQuantity: '40' });
    await send(venue);
    const sizesLeft = async () => (await account.broker.getOpenOrders!())?.map((open) => open.order.totalQuantity.toNumber());
    for (const isOwner of [true, false]) {
      // An empty string means done without warnings. Undefined, for a sale that did not apply,
      // would fail here as well.
      expect(await (isOwner ? sellAsOwner : closeAsAgent)(venue, '5', () => undefined)).toBe('');
      // The owner takes the short position from 15 to 10 and the agent from 10 to 5, while the
      // three orders keep their full quantities.
      expect([venue.size(), (await sizesLeft())?.toSorted()]).toEqual([isOwner ? -10 : -5, [20, 25, 40]]);
    }
    // Without a quantity the whole position is closed, and the three purchases would then open a
    // new one, so they are named and cancelled.
    expect(await sellAsOwner(venue, undefined, () => undefined)).toMatch(/could open a new one/);
    expect([venue.size(), await sizesLeft()]).toEqual([0, []]);
  },
);

test.for(['perpetuals at OKX', 'perpetuals at Bybit', 'Interactive Brokers'])(
  'at %s nobody is advised to change what is to turn a position round when the same plan sells a part of that',
  async (name) => {
    await using venue = await venues[name]!();
    const { account, nerithId } = venue;
    account.stagePlaceOrder({ nerithId, action: 'BUY', orderType: 'MKT', totalQuantity: '10' });
    await send(venue);
    account.stagePlaceOrder({ nerithId, action: 'SELL', orderType: 'LMT', lmtPrice: '110', totalQuantity: '15', tif: 'GTC' });
    // Staged in the same commit as the sale of 15 against a position of 10, so both are weighed as
    // one plan. The larger order is meant to turn the position, and selling 5 beside it is no
    // reason to shrink it.
    account.stageClosePosition({ nerithId, qty: '5' });
    const { submitted } = await send(venue);
    expect(submitted.map(({ orderState }) => orderState?.warningText)).toEqual([undefined, undefined]);
  },
);

test.for([
  ['Interactive Brokers', 'an agent sells', { orderType: 'STP', auxPrice: '75' }],
  ['Interactive Brokers', 'the owner sells', { orderType: 'STP', auxPrice: '75' }],
  ['perpetuals at OKX', 'the owner sells', { orderType: 'TRAIL', trailingPercent: '20' }],
  ['perpetuals at Bybit', 'the owner sells', { orderType: 'STP', auxPrice: '75' }],
  ['Alpaca', 'the owner sells', { orderType: 'STP', auxPrice: '75' }],
] as const)(
  'at %s %s a part beside a purchase that has filled by half, whose own stop is for that: nothing is left, and nobody short, once the price falls',
  async ([name, who, stop]) => {
    await using venue = await venues[name]!();
    const { account, nerithId } = venue;
    const terms = { nerithId, tif: 'GTC' };
    account.stagePlaceOrder({ ...terms, action: 'BUY', orderType: 'MKT', totalQuantity: '3' });
    account.stagePlaceOrder({ ...terms, action: 'SELL', totalQuantity: '3', ...stop });
    account.stagePlaceOrder({ ...terms, action: 'BUY', orderType: 'LMT', lmtPrice: '85', totalQuantity: '2', stopLoss: { price: '75' } });
    await send(venue);
    // The purchase has its own stop, which can only cover what has filled, while the separate stop
    // was placed for the first 3.
    venue.fill(0);
    await account.orderSync.sync();
    await (who === 'the owner sells' ? sellAsOwner : closeAsAgent)(venue, '2', () => undefined);
    // Something must still be held, or a size of zero after the fall would prove nothing about the
    // stops.
    expect(venue.size()).toBeGreaterThan(0);
    // A fall to 50 passes the limit of 85 as well as the stops, so a remainder of the purchase
    // that fills on the way must be sold again too.
    venue.setPrice(50);
    expect(venue.size()).toBe(0);
  },
);

test('a trailing stop at OKX comes back for what the stop of a purchase leaves that fills while a part is sold', async () => {
  await using venue = await venues['perpetuals at OKX']!();
  const { account, nerithId } = venue;
  const terms = { nerithId, tif: 'GTC', totalQuantity: '2' };
  account.stagePlaceOrder({ ...terms, action: 'BUY', orderType: 'MKT' });
  account.stagePlaceOrder({ ...terms, action: 'SELL', orderType: 'TRAIL', trailingPercent: '20' });
  for (const lmtPrice of ['90', '85'])
    account.stagePlaceOrder({ ...terms, action: 'BUY', orderType: 'LMT', lmtPrice, stopLoss: { price: '75' } });
  await send(venue);
  // The price reaches 90 after the owner has read and before he sells, so the first purchase fills
  // in between. Of 2 + 2 held he sells 1; the purchase's own stop covers 2 of the remaining 3, and
  // the trailing stop may come back for 1.
  await sellAsOwner(venue, '1', () => venue.setPrice(90));
  expect(venue.size()).toBeGreaterThan(0);
  // The fall also passes the second purchase at 85, whose own stop at 75 has to take that quantity
  // out again.
  venue.setPrice(50);
  expect(venue.size()).toBe(0);
});

test('of two stops at Bybit the one for a lower bid comes back for no more than the other leaves, once a part is sold', async () => {
  await using venue = await venues['perpetuals at Bybit']!();
  const { account, nerithId } = venue;
  // Sent one by one in this order, so that the position and the waiting purchase exist before the
  // stops that are to cover them.
  for (const terms of [
    { action: 'BUY', orderType: 'MKT', totalQuantity: '3' },
    { action: 'BUY', orderType: 'LMT', lmtPrice: '85', totalQuantity: '3' },
    { action: 'SELL', orderType: 'STP', auxPrice: '90', totalQuantity: '2' },
    { action: 'SELL', orderType: 'STP', auxPrice: '80', totalQuantity: '4' },
  ]) {
    account.stagePlaceOrder({ nerithId, tif: 'GTC', ...terms });
    await send(venue);
  }
  await sellAsOwner(venue, '2', () => undefined);
  // The prices act on the same venue one after another, so each size builds on the one before.
  // After the sale 1 is held: the stop at 90 sells it, the purchase at 85 brings 3, and the stop
  // at 80 must sell just those 3.
  const sizes = [90, 85, 80].map((price) => {
    venue.setPrice(price);
    return venue.size();
  });
  expect(sizes).toEqual([0, 3, 0]);
});
