// Orders wait that end a position, and the price goes straight up or down through all of them. Where the page is silent, nobody ends up with one on the other side; where
// it names orders as too much, nobody does who follows it, and all that he holds keeps the stops that it had. `EXIT_RUNS=3000` tries more histories.
import { pause } from '@corvask/base/clock.ts';
import type { OpenOrder } from '@corvask/uta-protocol/broker.ts';
import { isStop, unfilledSumOfGroups, type SizedOrder } from '@corvask/uta-protocol/exits.ts';
import { isCancelledWith } from '@corvask/uta-protocol/holding.ts';
import { opensBesides } from '@corvask/uta-protocol/order-words.ts';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { jsonFormOf } from '../../src/domain/trading/git/commit-record.ts';
import { readWeighed } from './page-reading-fixture.ts';
import { venues, type Venue } from './venues-fixture.ts';

const act = fc.oneof(
  {
    weight: 6,
    arbitrary: fc.record({
      do: fc.constantFrom('enter' as const, 'exit' as const),
      orderType: fc.constantFrom('MKT', 'LMT', 'LMT', 'STP', 'STP'),
      size: fc.constantFrom(1, 2, 3, 3, 6),
      distance: fc.integer({ min: 1, max: 25 }),
      exits: fc.subarray(['takeProfit', 'stopLoss']),
    }),
  },
  {
    weight: 2,
    arbitrary: fc.record({ do: fc.constantFrom('close' as const, 'close there' as const), size: fc.integer({ min: 1, max: 4 }) }),
  },
);
const sides = {
  long: { entry: 'BUY', exit: 'SELL', sign: 1 },
  short: { entry: 'SELL', exit: 'BUY', sign: -1 },
} as const;
type Side = keyof typeof sides;
type Act = typeof act extends fc.Arbitrary<infer Step> ? Step : never;

const send = async ({ account }: Venue) => account.push(account.commit('test').hash);

/** Each order has a price of its own: of two at the same one the exchange chooses. Gives those to which the price can come. */
async function perform(venue: Venue, side: Side, step: Act, index: number): Promise<number[]> {
  const { account, nerithId } = venue;
  if (!('orderType' in step)) {
    const [position] = await account.broker.getPositions();
    if (position?.side !== side || position.quantity.lt(step.size)) return [];
    if (step.do === 'close there') venue.trade?.(-sides[side].sign * step.size);
    else {
      account.stageClosePosition({ nerithId, qty: `${step.size}` });
      await send(venue);
    }
    return [];
  }
  const { size, exits } = step;
  const isEntry = step.do === 'enter';
  if (!isEntry && side === 'short' && (await account.broker.getPositions()).length === 0) return []; // a purchase is to open a position then
  const orderType = isEntry || step.orderType !== 'MKT' ? step.orderType : 'STP';
  const distance = step.distance + index / 10;
  const { entry, exit, sign } = sides[side];
  const price = 100 + (isEntry === (orderType === 'STP') ? sign : -sign) * distance;
  const ownDistance = sign * (distance + size + 2);
  const ownExits = { takeProfit: { price: 100 + ownDistance }, stopLoss: { price: 100 - ownDistance } };
  const ownExitsOf = (names: readonly string[]) => Object.entries(ownExits).filter(([name]) => names.includes(name));
  const brought = isEntry && orderType !== 'STP' ? ownExitsOf(exits) : [];
  const order = {
    nerithId,
    action: isEntry ? entry : exit,
    orderType,
    tif: 'GTC',
    totalQuantity: `${size}`,
    ...(orderType === 'LMT' && { lmtPrice: `${price}` }),
    ...(orderType === 'STP' && { auxPrice: `${price}` }),
    ...Object.fromEntries(brought),
  } as const;
  await account.assertTradeFeasible({ place: order });
  account.stagePlaceOrder(order);
  const [weighed] = await readWeighed(account, jsonFormOf(account.git.status().staged));
  // Who reads on its card that an exit is for more than he holds leaves it.
  if (!isEntry && opensBesides(weighed!.words)) await account.reject('no', account.commit('test').hash);
  else await send(venue);
  return [price, ...brought.map(([, own]) => own.price)];
}

/** Of what is held, how much has a stop. */
const guardedIn = (orders: readonly OpenOrder[], side: Side, held: number): number =>
  Math.min(
    held,
    unfilledSumOfGroups(orders.filter((one) => one.order.action === sides[side].exit && isStop(one) && !one.attachedTo)).toNumber(),
  );

/** Does what the page says: what can't be made smaller is cancelled, and placed anew, as is the stop that ends with what he cancels. */
async function obey(venue: Venue, exits: readonly SizedOrder<OpenOrder>[]): Promise<void> {
  const { account, nerithId } = venue;
  const waiting = await account.reader.getWaitingOrders();
  const placedAnew = new Set<string>();
  for (const { order: open, totalQuantity, isToPlaceAnew } of exits) {
    const { orderId, keepsQuantity, order, tpsl } = open;
    if (placedAnew.has(orderId)) continue;
    const isPlacedAnew = totalQuantity !== '0' && (isToPlaceAnew || keepsQuantity);
    if (totalQuantity === '0' || isPlacedAnew) account.stageCancelOrder({ orderId });
    else account.stageModifyOrder({ orderId, totalQuantity });
    await send(venue);
    for (const stop of totalQuantity === '0' ? waiting.filter((one) => isStop(one) && isCancelledWith(one, orderId)) : []) {
      placedAnew.add(stop.orderId);
      const size = exits.find((one) => one.order.orderId === stop.orderId)?.totalQuantity ?? stop.order.totalQuantity.toFixed();
      if (size === '0') continue;
      const terms = { orderType: 'STP', auxPrice: stop.order.auxPrice.toFixed(), totalQuantity: size };
      account.stagePlaceOrder({ nerithId, action: stop.order.action, tif: 'GTC', ...terms });
      await send(venue);
    }
    if (!isPlacedAnew) continue;
    const price = (order.orderType === 'LMT' ? order.lmtPrice : order.auxPrice).toFixed();
    const profit = isStop(open) ? tpsl?.takeProfit?.price : price;
    for (const terms of [isStop(open) && { orderType: 'STP', auxPrice: price }, profit && { orderType: 'LMT', lmtPrice: profit }]) {
      if (!terms) continue;
      account.stagePlaceOrder({ nerithId, action: order.action, tif: 'GTC', totalQuantity, ...terms });
      await send(venue);
    }
  }
}

interface History {
  side: Side;
  steps: readonly Act[];
}
interface Way {
  isUp: boolean;
  /** After so many prices of orders it goes the other way, through all that wait there: at once after none. */
  turnsAfter: number;
}

/** What comes of the same history on one way of the price. */
async function outcome(name: string, { side, steps }: History, way: Way, isObeyed = false) {
  await using venue = await venues[name]!();
  const { account, clock, nerithId } = venue;
  await account.market.learnInstrument(nerithId);
  const prices: number[] = [];
  for (const [index, step] of steps.entries()) prices.push(...(await perform(venue, side, step, index).catch(() => [])));
  await pause(10_000, clock);
  await account.orderSync.sync();
  const tooLarge = await account.reader.getOversizedExits();
  const held = Number((await account.broker.getPositions())[0]?.quantity ?? 0);
  const orders = await account.reader.getWaitingOrders();
  if (isObeyed) await obey(venue, tooLarge);
  const unguarded = isObeyed ? guardedIn(orders, side, held) - guardedIn(await account.reader.getWaitingOrders(), side, held) : 0;
  const sizes = [venue.size()];
  const onWay = prices.toSorted((one, other) => (way.isUp ? one - other : other - one));
  const isAhead = (price: number) => price > 100 === way.isUp;
  const course = [...onWay.filter(isAhead).slice(0, way.turnsAfter), 100, ...onWay.toReversed().filter((price) => !isAhead(price))];
  for (const price of course) {
    venue.setPrice(price);
    sizes.push(venue.size());
  }
  const terms = orders.map(({ order, tpsl, onlyReduces, attachedTo }) =>
    [
      order.action,
      order.totalQuantity,
      order.orderType,
      order.orderType === 'LMT' ? order.lmtPrice : order.auxPrice,
      tpsl && JSON.stringify(tpsl),
      onlyReduces && 'only reduces',
      attachedTo && 'waits for its entry',
    ]
      .filter(Boolean)
      .join(' '),
  );
  const told = tooLarge.map(
    ({ order, totalQuantity }) => `${terms[orders.findIndex(({ orderId }) => orderId === order.orderId)]} to ${totalQuantity}`,
  );
  return {
    told,
    hasTurned: sizes.some((size) => size * sides[side].sign < 0),
    unguarded,
    isLeftOver: held === 0, // then what is told would end the next position
    bringsExits: orders.some(({ order, tpsl, attachedTo }) => attachedTo || (tpsl && order.action === sides[side].entry)),
    story: `The price goes to ${course.join(', ')}, and he holds ${sizes.join(', ')}. There wait: ${terms.join('; ')}. Told: ${told.join('; ') || 'nothing'}`,
  };
}

test.for([
  ['perpetuals at OKX', 8],
  ['perpetuals at Bybit', 8],
  ['Interactive Brokers', 0], // shares may have a stop and a profit that don't end each other: once one has filled, the other is told
] as const)('at %s the page names the exits that are for too much, and no others', async ([name, latestTurn]) => {
  const history = fc.record({ side: fc.constantFrom<Side>('long', 'short'), steps: fc.array(act, { minLength: 2, maxLength: 8 }) });
  const anyWay = fc.record({ isUp: fc.boolean(), turnsAfter: fc.nat({ max: latestTurn }) });
  await fc.assert(
    fc.asyncProperty(history, anyWay, async (past, way) => {
      const { told, hasTurned, story, isLeftOver, bringsExits } = await outcome(name, past, way);
      if (bringsExits && way.turnsAfter > 0) return; // where the price turns, and then fills what brings a stop, the page tells it in between
      if (told.length === 0) {
        expect(hasTurned, story).toBe(false);
        return;
      }
      const obeyed = await outcome(name, past, way, true);
      expect([obeyed.hasTurned, obeyed.unguarded], obeyed.story).toEqual([false, 0]);
      let isTrue = hasTurned || isLeftOver || bringsExits; // another bid may make good what a stop takes from one that brings its own
      for (let turnsAfter = 0; turnsAfter <= 8 && !isTrue; turnsAfter += 1)
        for (const isUp of [true, false]) isTrue ||= (await outcome(name, past, { isUp, turnsAfter })).hasTurned;
      expect(isTrue, `False alarm. ${story}`).toBe(true);
    }),
    { numRuns: Number(process.env['EXIT_RUNS'] ?? 25) },
  );
});
