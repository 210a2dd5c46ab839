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
  endingSide,
  holdingKey,
  isAtMarket,
  isCombination,
  positionsEndedBy,
  sizeToEnd,
  unfilledQuantity,
  type Amount,
  type AnyOpenOrder,
  type PositionSize,
  type HeldPosition,
} from './holding.ts';

const [zero, endless] = [new Decimal(0), new Decimal(Infinity)];

type SizedPosition = PositionSize & Pick<HeldPosition, 'contract' | 'avgCostSource'> & { marketPrice?: Amount; priceStatus?: unknown };

/** Whether the price of a position has gone past the limit of an order that ends it, as over night or in a crash. */
export function isPastLimit(exit: AnyOpenOrder, positions: readonly SizedPosition[]): boolean {
  const { order } = exit;
  const [position] = positionsEndedBy(exit, positions);
  const [limit, price] = [order.lmtPrice, position?.marketPrice].map(decimalIfSet);
  if (!position || position.priceStatus || !limit || !price?.gt(0)) return false;
  return order.action === endingSide(position) && (order.action === 'SELL' ? limit.gt(price) : limit.lt(price));
}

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
      const entries = plainEntries(ofHolding, end);
      // As long as neither has filled, the upper order of a range may be to open a position, and be for more than the lower one. What was just placed in an
      // exchange's app is for a short one: the ledger soon knows whether there was a position.
      const isEither = entries.length > 0 || end.contract.secType === 'CRYPTO_PERP';
      const mayOpen = (one: O) => isEither && one.opensPosition === undefined && one.order.orderType === 'LMT' && !cannotOpenPosition(one);
      // A stop whose limit the price has jumped past waits for its return: until then another one is not too much. Coins are kept for it.
      const isPassed = (one: O) => one.order.orderType === 'STP LMT' && end.contract.secType !== 'CRYPTO' && isPastLimit(one, positions);
      const exits = ofHolding.filter((one) => mayEnd(one, end) && (held.gt(0) ? !isPassed(one) : isExit(one) && !mayOpen(one)));
      if (exits.length === 0 || end.contract.secType === 'CASH' || isCombination(end.contract)) return [];
      const findTooLarge = end.contract.secType === 'CRYPTO' ? salesWithoutCoins : exitsWithoutRoom;
      const tooLarge = findTooLarge(exits, held.sub(below), entries).toSorted((one, other) => other.room.cmp(one.room));
      const rooms = new Map(tooLarge.flatMap(({ group, room }) => group.map((one) => [one, room]))); // the least on both ways counts
      return exits.flatMap((order) => {
        const [room, filled] = [rooms.get(order), decimalOrZero(order.order.filledQuantity)];
        if (!room || sizeOfExit(order).lte(room)) return []; // another one of its group is larger
        return room.gt(0)
          ? [{ order, totalQuantity: room.add(filled).toFixed() }]
          : [{ order, totalQuantity: '0', ...(held.gt(0) && sizeOfExit(order).lte(held) && { isBehindOthers: true }) }];
      });
    }),
  );

const mayEnd = (one: AnyOpenOrder, { action }: { action: string }): boolean =>
  one.order.action === action && !one.attachedTo && !one.opensPosition;

/** Orders of which one ends the others, as one. */
interface Turn<O> {
  group: O[];
  size: Decimal;
  /** Highest for those to which the price comes first. */
  place: number;
  /** Whether they open more of the position. The others end it. */
  opens: boolean;
}

const alikeRank = ([first]: readonly AnyOpenOrder[]): string => `${first && cannotOpenPosition(first) ? 0 : 1} ${first?.orderId}`;

/** Puts orders that are alike in the same order, however they are listed. */
function compareAlike(one: readonly AnyOpenOrder[], other: readonly AnyOpenOrder[]): number {
  return alikeRank(one) < alikeRank(other) ? -1 : 1;
}

/** A stop from an exchange's own app may end a position whatever its size is. */
const sizeOfExit = (one: AnyOpenOrder): Decimal =>
  cannotOpenPosition(one) && !decimalIfSet(one.order.totalQuantity) ? endless : unfilledQuantity(one.order);

/** What a price that goes up (1) or down (-1) comes to until the last exit, in that order. What opens a position comes before an exit at the same price. */
function inTurn<O extends AnyOpenOrder>(exits: readonly O[], entries: readonly O[], way: 1 | -1): Turn<O>[] {
  const opening = exitGroups(entries);
  const turns = [...opening, ...exitGroups(exits)].map((group, index) => ({
    group,
    size: largestOf(group.map(sizeOfExit)),
    place: Math.max(...group.map((one) => placeOnWay(one, way))),
    opens: index < opening.length,
  }));
  turns.sort((one, other) => other.place - one.place || Number(other.opens) - Number(one.opens) || compareAlike(one.group, other.group));
  return turns.slice(0, turns.findLastIndex(({ opens }) => !opens) + 1);
}

/** Stops and what is to take the profit count apart: the price comes to one of them. What opens more on the other way is `planned` to have come before. */
function waysOf<O extends AnyOpenOrder>(exits: readonly O[], entries: readonly O[], { action }: { action: string }) {
  const [breakouts, bids] = [entries.filter(isStop), entries.filter((one) => !isStop(one))];
  const [stops, others] = [exits.filter((one) => isStop(one) || isAtMarket(one.order)), exits.filter((one) => !isStop(one))];
  const [loss, profit] = action === 'BUY' ? ([1, -1] as const) : ([-1, 1] as const);
  return [
    { exits: stops, turns: inTurn(stops, bids, loss), planned: unfilledSumOfGroups(breakouts) },
    { exits: others, turns: inTurn([...others, ...exits.filter(isExitPair)], breakouts, profit), planned: unfilledSumOfGroups(bids) },
  ] as const;
}

/** Whether exits came with an order that has filled: they are for none that is yet to fill. */
const isForHeld = (exits: readonly AnyOpenOrder[]): boolean => exits.every((one) => one.entryHasEnded);

/** The exits that find too little once the price has come to them. Of what is held, and what the price opens on its way, the first take their part first. */
function exitsFindingTooLittle<O extends AnyOpenOrder>(turns: readonly Turn<O>[], held: Decimal, planned = zero): GroupWithRoom<O>[] {
  const exits: { group: O[]; isTooLarge: boolean; left: Decimal }[] = [];
  let [whole, taken, leftOfHeld] = [held.add(planned), zero, held];
  for (const { group, size, opens } of turns) {
    if (opens) {
      whole = whole.add(size);
      continue;
    }
    const left = whole.sub(taken);
    const room = isForHeld(group) ? Decimal.min(left, leftOfHeld) : left;
    const isTooLarge = group.every(cannotOpenPosition)
      ? (isForHeld(group) ? held : whole).lte(0) && !group.every((one) => one.endsWithPosition)
      : size.gt(room);
    const ended = isTooLarge ? zero : Decimal.min(size, left); // what only reduces it takes what there is
    taken = taken.add(ended);
    if (isForHeld(group)) leftOfHeld = leftOfHeld.sub(ended);
    exits.push({ group, isTooLarge, left: whole.sub(taken) });
  }
  // Made smaller, they share what the others leave, also those that come later, but before the price opens more.
  let least = endless;
  for (const exit of exits.toReversed()) exit.left = least = Decimal.min(least, exit.left);
  let given = zero;
  return exits.flatMap(({ group, isTooLarge, left }) => {
    if (!isTooLarge) return [];
    const room = Decimal.max(0, Decimal.min(left.sub(given), isForHeld(group) ? leftOfHeld : endless));
    given = given.add(room);
    if (isForHeld(group)) leftOfHeld = leftOfHeld.sub(room);
    return { group, room };
  });
}

/** What waits for the market to open trades before a price comes to the others: it sells what is held now, and what it buys is there for them. */
function exitsWithoutRoom<O extends AnyOpenOrder>(exits: readonly O[], held: Decimal, entries: readonly O[]): GroupWithRoom<O>[] {
  const { atOpen: exitsAtOpen = [], later: laterExits = [] } = Object.groupBy(exits, whenTraded);
  const { atOpen: entriesAtOpen = [], later: laterEntries = [] } = Object.groupBy(entries, whenTraded);
  const heldThen = held.sub(unfilledSumOfGroups(exitsAtOpen)).add(unfilledSumOfGroups(entriesAtOpen));
  const ways = waysOf(laterExits, laterEntries, exits[0]!.order);
  return [
    ...exitsFindingTooLittle(inTurn(exitsAtOpen, [], 1), held),
    ...ways.flatMap(({ turns, planned }) => exitsFindingTooLittle(turns, heldThen, planned)),
  ];
}

const whenTraded = ({ order }: AnyOpenOrder) => (isAtMarket(order) ? 'atOpen' : 'later');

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
  for (const [index, { turns }] of waysOf(exitsIn(orders), waiting, end).entries()) {
    let toCome = zero;
    let besidesHeld = Decimal.max(0, unfilledSumOfGroups(waysBefore[index]!.exits).sub(decimalOrZero(held)));
    for (const { group, size, opens } of turns) {
      if (opens) toCome = toCome.add(size);
      else {
        const part = isForHeld(group) || group.some(isExitPair) ? zero : Decimal.min(size, toCome, besidesHeld);
        [toCome, besidesHeld] = [toCome.sub(part), besidesHeld.sub(part)];
        for (const one of group) parts.set(one, part);
      }
    }
  }
  return parts;
}

/** The orders that open a position and bring no exits of their own: those would end all that they open. Coins are never short. */
function plainEntries<O extends AnyOpenOrder>(orders: readonly O[], end: PositionEnd): O[] {
  return entriesOf(orders, end).filter((one) => !hasExits([], one));
}

/** The same with those that tell of exits of their own. */
function entriesOf<O extends AnyOpenOrder>(orders: readonly O[], end: PositionEnd): O[] {
  if (end.contract.secType === 'CRYPTO' && end.action === 'BUY') return [];
  const withExits = new Set(orders.flatMap(({ attachedTo }) => attachedTo ?? []));
  return ordersAdding(orders, end).filter((one) => one.opensPosition !== false && !withExits.has(one.orderId ?? ''));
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

/** Whether the price fills what opens a position before it gets to an exit of that, and this and the others on its way find then what they are to end. */
export function isOpenedBefore(
  exit: Pick<AnyOpenOrder, 'contract' | 'order'>,
  { position, openOrders }: { position: PositionSize | null | undefined; openOrders: readonly AnyOpenOrder[] },
): boolean {
  if (isAtMarket(exit.order)) return false;
  const [orders, end] = [[...openOrders, exit], { contract: exit.contract, action: exit.order.action }];
  const ways = waysOf([...ordersEnding(orders, end), ...ordersReducing(orders, end)], plainEntries(orders, end), end);
  const { turns } = ways[isStop(exit) ? 0 : 1];
  return exitsFindingTooLittle(turns, sizeToEnd(position, end)).length === 0;
}
