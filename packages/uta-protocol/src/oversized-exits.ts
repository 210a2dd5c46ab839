// The exits that find too little to end once the price has come to them.
import { Decimal } from 'decimal.js';
import {
  exitGroups,
  groupsWithoutRoom,
  hasExits,
  isExit,
  isExitPair,
  isStop,
  largestOf,
  ordersAdding,
  ordersEnding,
  ordersReducing,
  placeOnWay,
  unfilledSumOfGroups,
  type GroupWithRoom,
  type PositionEnd,
  type SizedOrder,
} from './exits.ts';
import {
  cannotOpenPosition,
  decimalIfSet,
  decimalOrZero,
  holdingKey,
  isAtMarket,
  isCombination,
  limitsLoss,
  positionsEndedBy,
  sizeToEnd,
  unfilledQuantity,
  type Amount,
  type AnyOpenOrder,
  type PositionSize,
  type HeldPosition,
} from './holding.ts';

const [zero, endless] = [new Decimal(0), new Decimal(Infinity)];

type SizedPosition = PositionSize & Pick<HeldPosition, 'contract' | 'avgCostSource'>;

/**
 * The orders that are to end a position, for more than is there for them once their price is reached: sales, and purchases that buy back. They would
 * turn the position round, or end the next one, which is no fault of those that are to open one, such as a written option. A stop and what is to take the
 * profit may be for the same: the price comes to one of them, and the other is too much from then on. Of coins an exchange then sells nothing, and the
 * owner believes that they are guarded: a part was taken as a fee, or another order keeps them.
 */
export const oversizedExits = <O extends AnyOpenOrder>(orders: readonly O[], positions: readonly SizedPosition[]): SizedOrder<O>[] =>
  [...Map.groupBy(orders, ({ contract }) => holdingKey(contract)).values()].flatMap((ofHolding) =>
    ['SELL', 'BUY'].flatMap((action) => {
      const end = { contract: ofHolding[0]!.contract, action };
      const sizeFor = (side: string) =>
        Decimal.sum(0, ...positionsEndedBy({ ...end, order: { action: side } }, positions).map(({ quantity }) => decimalOrZero(quantity)));
      const held = sizeFor(action);
      const below = held.isZero() ? sizeFor(action === 'SELL' ? 'BUY' : 'SELL') : zero; // what waits to be bought buys that back first
      const mayEnd = (one: O) => one.order.action === action && !one.attachedTo && !one.opensPosition;
      const entries = plainEntries(ofHolding, end);
      // As long as neither has filled, the upper order of a range may be to open a position, and be for more than the lower one.
      const mayOpen = (one: O) => one.opensPosition === undefined && one.order.orderType === 'LMT' && entries.length > 0;
      const exits = ofHolding.filter((one) => mayEnd(one) && (held.gt(0) || (isExit(one) && !mayOpen(one))));
      if (exits.length === 0 || end.contract.secType === 'CASH' || isCombination(end.contract)) return [];
      const findTooLarge = end.contract.secType === 'CRYPTO' ? salesWithoutCoins : exitsWithoutRoom;
      const rooms = new Map(findTooLarge(exits, held.sub(below), entries).flatMap(({ group, room }) => group.map((one) => [one, room])));
      return exits.flatMap((order) => {
        const [room, filled] = [rooms.get(order), decimalOrZero(order.order.filledQuantity)];
        if (!room) return [];
        return room.gt(0)
          ? [{ order, totalQuantity: room.add(filled).toFixed() }]
          : [{ order, totalQuantity: '0', ...(held.gt(0) && { isBehindOthers: true }) }];
      });
    }),
  );

/** Orders of which one ends the others, as one. */
interface Turn<O> {
  group: O[];
  size: Decimal;
  /** Highest for those to which the price comes first. */
  place: number;
}

const alikeRank = ([first]: readonly AnyOpenOrder[]): string => `${first && cannotOpenPosition(first) ? 0 : 1} ${first?.orderId}`;

/** Puts orders that are alike in the same order, however they are listed. */
function compareAlike(one: readonly AnyOpenOrder[], other: readonly AnyOpenOrder[]): number {
  return alikeRank(one) < alikeRank(other) ? -1 : 1;
}

/** A stop from an exchange's own app may end a position whatever its size is. */
const sizeOfExit = (one: AnyOpenOrder): Decimal =>
  cannotOpenPosition(one) && !decimalIfSet(one.order.totalQuantity) ? endless : unfilledQuantity(one.order);

/** In the order in which a price comes to them that goes up (1) or down (-1). */
function inTurn<O extends AnyOpenOrder>(orders: readonly O[], way: 1 | -1): Turn<O>[] {
  return exitGroups(orders)
    .map((group) => ({
      group,
      size: largestOf(group.map(sizeOfExit)),
      place: Math.max(...group.map((one) => placeOnWay(one, way))),
    }))
    .toSorted((one, other) => other.place - one.place || compareAlike(one.group, other.group));
}

/** Exits in turn, with what the price has opened by then. */
function inTurnWithOpened<O extends AnyOpenOrder>(exits: readonly O[], entries: readonly AnyOpenOrder[], way: 1 | -1) {
  const toCome = inTurn(entries, way);
  let opened = zero;
  return inTurn(exits, way).map((turn) => {
    while (toCome[0] && toCome[0].place >= turn.place) opened = opened.add(toCome.shift()!.size);
    return { ...turn, opened };
  });
}

/** Whether exits came with an order that has filled: they are for none that is yet to fill. */
const isForHeld = (exits: readonly AnyOpenOrder[]): boolean => exits.every((one) => one.entryHasEnded);

interface Course {
  held: Decimal;
  /** What opens more of the position on the way. */
  entries: readonly AnyOpenOrder[];
  way: 1 | -1;
  /** What is planned to be opened before, although its price lies the other way. */
  planned?: Decimal;
}

/** The exits that find too little once the price has come to them. Of what is held, and what the price opens on its way, the first take their part first. */
function exitsFindingTooLittle<O extends AnyOpenOrder>(
  exits: readonly O[],
  { held, entries, way, planned = zero }: Course,
): GroupWithRoom<O>[] {
  let [whole, taken, takenOfHeld] = [zero, zero, zero];
  const tooLarge = inTurnWithOpened(exits, entries, way).flatMap(({ group, size, opened }) => {
    whole = held.add(planned).add(opened);
    const room = isForHeld(group) ? Decimal.min(whole.sub(taken), held.sub(takenOfHeld)) : whole.sub(taken);
    const isTooLarge = group.every(cannotOpenPosition)
      ? (isForHeld(group) ? held : whole).lte(0) && !group.every((one) => one.endsWithPosition)
      : size.gt(room);
    if (isTooLarge) return [{ group, room }];
    taken = taken.add(Decimal.min(size, room));
    if (isForHeld(group)) takenOfHeld = takenOfHeld.add(Decimal.min(size, room));
    return [];
  });
  // Made smaller, they leave the others what these are for, if there is as much.
  const rest = whole.sub(taken);
  return rest.gt(0) ? tooLarge.map(({ group, room }) => ({ group, room: Decimal.min(room, rest) })) : tooLarge;
}

/** Stops and what is to take the profit count apart: the price comes to one of them. */
function waysOf<O extends AnyOpenOrder>(exits: readonly O[], entries: readonly O[], { action }: { action: string }) {
  const [breakouts, bids] = [entries.filter(isStop), entries.filter((one) => !isStop(one))];
  const [stops, others] = [exits.filter((one) => isStop(one) || isAtMarket(one.order)), exits.filter((one) => !isStop(one))];
  const [loss, profit] = action === 'BUY' ? ([1, -1] as const) : ([-1, 1] as const);
  return [
    { exits: stops, entries: bids, way: loss, planned: unfilledSumOfGroups(breakouts) },
    { exits: others, entries: breakouts, way: profit, planned: unfilledSumOfGroups(bids) },
  ];
}

const exitsWithoutRoom = <O extends AnyOpenOrder>(orders: readonly O[], held: Decimal, entries: readonly O[]): GroupWithRoom<O>[] =>
  waysOf(orders, entries, orders[0]!.order).flatMap(({ exits, ...course }) => exitsFindingTooLittle(exits, { held, ...course }));

/** What was held, and the orders as they were for it, before a plan changed any of that. */
export interface HeldBefore {
  held?: Amount | undefined;
  orders?: readonly AnyOpenOrder[] | undefined;
}

/**
 * Of the exits of a position, the part that is for what the price opens on its way to them: the stop of a ladder is for its lower bids, too. Together that is
 * as much as they were for besides what was held `before`.
 */
export function partsToCome<O extends AnyOpenOrder>(
  orders: readonly O[],
  end: PositionEnd,
  { held, orders: ordersBefore = orders }: HeldBefore = {},
): ReadonlyMap<O, Decimal> {
  const parts = new Map<O, Decimal>();
  if (end.contract.secType === 'CRYPTO') return parts; // no exchange takes a stop for more coins than are there
  const waiting = plainEntries(orders, end).filter(({ order }) => !order.orderType?.startsWith('TRAIL')); // these may come last
  if (waiting.length === 0) return parts;
  const exitsIn = <Order extends AnyOpenOrder>(some: readonly Order[]) => [...ordersEnding(some, end), ...ordersReducing(some, end)];
  const waysBefore = waysOf(exitsIn(ordersBefore), [], end);
  for (const [index, { exits, entries, way }] of waysOf(exitsIn(orders), waiting, end).entries()) {
    const besidesHeld = Decimal.max(0, unfilledSumOfGroups(waysBefore[index]!.exits).sub(decimalOrZero(held)));
    let taken = zero;
    for (const { group, size, opened } of inTurnWithOpened(exits, entries, way)) {
      const part = isForHeld(group) || group.some(isExitPair) ? zero : Decimal.min(size, Decimal.min(opened, besidesHeld).sub(taken));
      for (const one of group) parts.set(one, part);
      taken = taken.add(part);
    }
  }
  return parts;
}

/** The orders that open a position and bring no exits of their own: those would end all that they open. Coins are never short. */
function plainEntries<O extends AnyOpenOrder>(orders: readonly O[], end: PositionEnd): O[] {
  if (end.contract.secType === 'CRYPTO' && end.action === 'BUY') return [];
  const withExits = new Set(orders.flatMap(({ attachedTo }) => attachedTo ?? []));
  return ordersAdding(orders, end).filter((one) => one.opensPosition !== false && !hasExits([], one) && !withExits.has(one.orderId ?? ''));
}

/**
 * For some sales that wait, the exchange keeps the coins, and the others share the rest. While none are held, sales may be for those of a purchase that
 * waits.
 */
function salesWithoutCoins<O extends AnyOpenOrder>(orders: readonly O[], held: Decimal, entries: readonly O[]): GroupWithRoom<O>[] {
  const isToCome = held.isZero() && entries.length > 0;
  const sales = orders.filter(({ order, entryHasEnded }) => order.action === 'SELL' && (!isToCome || entryHasEnded)); // coins are never short
  const { keeping = [], sharing = [] } = Object.groupBy(sales, ({ keepsNothing }) => (keepsNothing ? 'sharing' : 'keeping'));
  const kept = unfilledSumOfGroups(keeping);
  const sizeOf = ({ order }: O) => unfilledQuantity(order);
  // The one that is for most is for too much, not what it leaves to another.
  const inOrder = (some: readonly O[]) =>
    exitGroups(some).toSorted((one, other) => largestOf(one.map(sizeOf)).cmp(largestOf(other.map(sizeOf))) || compareAlike(one, other));
  const idle = groupsWithoutRoom(inOrder(sharing), held.sub(kept), sizeOf).filter(
    ({ room }) => held.isZero() || room.add(kept).gt(0), // a second stop for all finds all sold
  );
  return [...groupsWithoutRoom(inOrder(keeping), held, sizeOf), ...idle];
}

/**
 * What there is for an exit once the price has come to it: with what that opens on its way, and without what other exits end before. One that trails the price
 * may come last.
 */
export function positionAtExit(
  exit: AnyOpenOrder,
  openOrders: readonly AnyOpenOrder[],
  position: PositionSize & { avgCost?: string },
): { quantity: Decimal; avgCost: Decimal | undefined } {
  const { contract, order } = exit;
  const others = openOrders.filter(
    (one) => holdingKey(one.contract) === holdingKey(contract) && (!one.orderId || one.orderId !== exit.orderId),
  );
  const otherExits = others.filter(
    (one) => one.order.action === order.action && !one.attachedTo && !one.opensPosition && !one.order.orderType?.startsWith('TRAIL'),
  );
  const bids = plainEntries(others, { contract, action: order.action });
  const { exits, entries, way } = waysOf([...otherExits, exit], bids, order).find((one) => one.exits.includes(exit))!;
  const turns = [
    ...inTurn(entries, way).map((turn) => ({ ...turn, opens: true })),
    ...inTurn(exits, way).map((turn) => ({ ...turn, opens: false })),
  ].toSorted((one, other) => other.place - one.place);
  let [quantity, avgCost] = [new Decimal(position.quantity), decimalIfSet(position.avgCost)];
  for (const { group, size, place, opens } of turns) {
    if (group.includes(exit)) break;
    const price = Math.abs(place);
    avgCost = opens ? avgCost?.mul(quantity).add(size.mul(price)).div(quantity.add(size)) : avgCost;
    quantity = opens ? quantity.add(size) : Decimal.max(0, quantity.sub(size));
  }
  return { quantity, avgCost: avgCost?.isFinite() ? avgCost : undefined };
}

/** Whether the price fills what opens a position before it gets to a stop of that, and this and the other stops find then what they are to end. */
export function isOpenedBefore(
  stop: Pick<AnyOpenOrder, 'contract' | 'order'>,
  { position, openOrders }: { position: PositionSize | null | undefined; openOrders: readonly AnyOpenOrder[] },
): boolean {
  if (!limitsLoss(stop.order.orderType)) return false;
  const [orders, end] = [[...openOrders, stop], { contract: stop.contract, action: stop.order.action }];
  const stops = [...ordersEnding(orders, end), ...ordersReducing(orders, end)].filter((one) => isStop(one) || isAtMarket(one.order));
  const entries = plainEntries(orders, end).filter((one) => !isStop(one));
  return exitsFindingTooLittle(stops, { held: sizeToEnd(position, end), entries, way: end.action === 'BUY' ? 1 : -1 }).length === 0;
}
