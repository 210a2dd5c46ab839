// The exits that find too little to end once the price has come to them.
import { filledMembers } from '@corvask/base/filled-members.ts';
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
  marginApart,
  mayOpenAfterOthers,
  positionsEndedBy,
  sizeToEnd,
  unfilledQuantity,
  type Amount,
  type AnyOpenOrder,
  type PositionSize,
  type HeldPosition,
} from './holding.ts';
import { WayBack } from './way-back.ts';
import { compareAlike, inTurn, sizeOfExit, waysOf, type Turn } from './way-of-price.ts';

const [zero, endless] = [new Decimal(0), new Decimal(Infinity)];

type SizedPosition = PositionSize &
  Pick<HeldPosition, 'contract' | 'avgCostSource' | 'risk'> & { marketPrice?: Amount; priceStatus?: unknown };

/** Whether the price of a position has gone past the limit of an order that ends it, as over night or in a crash. */
export function isPastLimit(exit: AnyOpenOrder, positions: readonly SizedPosition[]): boolean {
  const { order } = exit;
  const [position] = positionsEndedBy(exit, positions);
  const [limit, price] = [order.lmtPrice, position?.marketPrice].map(decimalIfSet);
  if (!position || position.priceStatus || !limit || !price?.gt(0)) return false;
  return order.action === endingSide(position) && (order.action === 'SELL' ? limit.gt(price) : limit.lt(price));
}

/** The orders that are to end what is held of one instrument, or what is owed. */
interface HoldingExits<O> {
  exits: O[];
  /** Below zero while it is to be bought back first. */
  held: Decimal;
  entries: O[];
  limitsMayOpen: boolean;
}

const exitsOfHoldings = <O extends AnyOpenOrder>(orders: readonly O[], positions: readonly SizedPosition[]): HoldingExits<O>[] =>
  [...Map.groupBy(orders, (one) => `${holdingKey(one.contract)} ${marginApart(one, positions)}`).values()].flatMap((ofHolding) =>
    ['SELL', 'BUY'].flatMap((action) => {
      const marginMode = marginApart(ofHolding[0]!, positions);
      const end = { contract: ofHolding[0]!.contract, action, ...(marginMode && { marginMode }) };
      const sizeFor = (side: string) =>
        Decimal.sum(0, ...positionsEndedBy({ ...end, order: { action: side } }, positions).map(({ quantity }) => decimalOrZero(quantity)));
      const held = sizeFor(action);
      const below = held.isZero() ? sizeFor(action === 'SELL' ? 'BUY' : 'SELL') : zero; // what waits to be bought buys that back first
      const plain = plainEntries(ofHolding, end);
      const entries = end.contract.secType === 'CRYPTO' ? plain : entriesOf(ofHolding, end); // the coins of a bid with exits are for these
      // As long as neither has filled, the upper order of a range may be to open a position, and be for more than the lower one. What was just placed in an
      // exchange's app is for a short one: the ledger soon knows whether there was a position.
      const isEither = plain.length > 0 || end.contract.secType === 'CRYPTO_PERP';
      const mayOpen = (one: O) => isEither && one.opensPosition === undefined && one.order.orderType === 'LMT' && !cannotOpenPosition(one);
      // A stop whose limit the price has jumped past waits for its return: until then another one is not too much. Coins are kept for it.
      const isPassed = (one: O) => one.order.orderType === 'STP LMT' && end.contract.secType !== 'CRYPTO' && isPastLimit(one, positions);
      const exits = ofHolding.filter((one) => mayEnd(one, end) && (held.gt(0) ? !isPassed(one) : isExit(one) && !mayOpen(one)));
      if (exits.length === 0 || end.contract.secType === 'CASH' || isCombination(end.contract)) return [];
      const limitsMayOpen = positionsEndedBy(exits[0]!, positions).some((one) => one.limitsMayOpen);
      return { exits, held: held.sub(below), entries, limitsMayOpen };
    }),
  );

const withMargin = <O extends AnyOpenOrder>(order: O, positions: readonly SizedPosition[]) => ({
  order,
  ...filledMembers({ marginApart: marginApart(order, positions) }),
});

/**
 * The orders that are to end a position, for more than is there for them once the price has gone straight to them: sales, and purchases that buy back. They would
 * turn the position round, or end the next one, which is no fault of those that are to open one, such as a written option. A stop and what is to take the
 * profit may be for the same: the price comes to one of them, and the other is too much from then on. Of coins an exchange then sells nothing, and the
 * owner believes that they are guarded: a part was taken as a fee, or another order keeps them.
 */
export const oversizedExits = <O extends AnyOpenOrder>(orders: readonly O[], positions: readonly SizedPosition[]): SizedOrder<O>[] =>
  exitsOfHoldings(orders, positions).flatMap(({ exits, held, entries }) => {
    const findTooLarge = exits[0]!.contract.secType === 'CRYPTO' ? salesWithoutCoins : exitsWithoutRoom;
    const tooLarge = findTooLarge(exits, held, entries).toSorted((one, other) => other.room.cmp(one.room));
    const rooms = new Map(tooLarge.flatMap(({ group, room }) => group.map((one) => [one, room]))); // the least on both ways counts
    return exits.flatMap((order) => {
      const [room, filled] = [rooms.get(order), decimalOrZero(order.order.filledQuantity)];
      if (!room || sizeOfExit(order).lte(room)) return []; // another one of its group is larger
      const sized = withMargin(order, positions);
      return room.gt(0)
        ? [{ ...sized, totalQuantity: room.add(filled).toFixed() }]
        : [{ ...sized, totalQuantity: '0', ...(held.gt(0) && sizeOfExit(order).lte(held) && { isBehindOthers: true }) }];
    });
  });

/**
 * Of a perpetual, the exits that open a position after others that only reduce it, also where the price has been to these and turns, and those that take
 * profit, too, which are for too much. They came with an entry, or from an exchange's app: placed anew they only reduce what is held, and none of that is
 * left without a stop.
 */
export const exitsToPlaceAnew = <O extends AnyOpenOrder>(orders: readonly O[], positions: readonly SizedPosition[]): SizedOrder<O>[] =>
  exitsOfHoldings(orders, positions).flatMap((holding) => {
    const { exits, held, entries } = holding;
    if (exits[0]!.contract.secType !== 'CRYPTO_PERP' || held.lte(0)) return [];
    // What is placed anew leaves less to the others.
    let [before, after] = [exits, exitsPlacedAnew(holding)];
    while (after !== before) [before, after] = [after, exitsPlacedAnew({ ...holding, exits: after })];
    if (after === exits) return [];
    const stillTooLarge = new Set(exitsWithoutRoom(after, held, entries).flatMap(({ group }) => group)); // it would sell what a bid brings a stop for
    return exits.flatMap((order, index) =>
      after[index] === order || stillTooLarge.has(after[index]!)
        ? []
        : { ...withMargin(order, positions), totalQuantity: Decimal.min(sizeOfExit(order), held).toFixed(), isToPlaceAnew: true as const },
    );
  });

/** The exits once those only reduce the position that would open one. The same list where none would. */
function exitsPlacedAnew<O extends AnyOpenOrder>({ exits, entries, held, limitsMayOpen }: HoldingExits<O>): O[] {
  const opening = exits.filter(mayOpenAfterOthers);
  if (exits.length === 1 || opening.length === 0) return exits;
  const [loss, profit] = waysOf(exits, entries, exits[0]!.order).map(({ turns }) => turns) as [Turn<O>[], Turn<O>[]];
  const onWay = [loss, profit].flatMap((turns) => exitsOnWay(turns, held));
  const found = [
    ...onWay
      .filter(({ group, isTooLarge }) => isTooLarge && (opening.length < exits.length || group.some(isExitPair)))
      .flatMap(({ group }) => group),
    ...exitsAfterTurn(loss, profit, held),
    ...exitsAfterTurn(profit, loss, held),
  ];
  const isToPlace = (one: O) => mayOpenAfterOthers(one) && !(limitsMayOpen && one.order.orderType === 'LMT'); // that would be the same again
  const tooLarge = new Set(found.filter(isToPlace));
  return tooLarge.size === 0 ? exits : exits.map((one) => (tooLarge.has(one) ? { ...one, onlyReduces: true } : one));
}

/** The exits that find too little on the way back, wherever the price turns. */
function exitsAfterTurn<O extends AnyOpenOrder>(there: readonly Turn<O>[], back: readonly Turn<O>[], held: Decimal): O[] {
  const wayBack = new WayBack(back);
  const endingWithPosition = back.flatMap(({ group }) => group.filter((one) => one.endsWithPosition));
  return exitsOnWay(there, held).flatMap(({ group, left }) => {
    for (const one of left.isZero() ? [...group, ...endingWithPosition.splice(0)] : group) wayBack.end(one);
    return left.lt(held) ? wayBack.findTooLarge(left) : [];
  });
}

const mayEnd = (one: AnyOpenOrder, { action }: { action: string }): boolean =>
  one.order.action === action && !one.attachedTo && !one.opensPosition;

/** Whether exits came with an order that has filled: they are for none that is yet to fill. */
const isForHeld = (exits: readonly AnyOpenOrder[]): boolean => exits.every((one) => one.entryHasEnded);

interface ExitOnWay<O> {
  group: O[];
  isTooLarge: boolean;
  /** What it leaves to others. */
  left: Decimal;
}

/** What the exits find once the price has come to them. Of what is held, and what the price opens on its way, the first take their part first. */
function exitsOnWay<O extends AnyOpenOrder>(turns: readonly Turn<O>[], held: Decimal): ExitOnWay<O>[] {
  const exits: ExitOnWay<O>[] = [];
  let [whole, left, reserved] = [held, held, zero];
  for (const { group, size, opens, isReserved } of turns) {
    if (opens) {
      [whole, left] = [whole.add(size), left.add(size)];
      if (isReserved) reserved = reserved.add(size);
      continue;
    }
    const room = left.sub(reserved);
    const isTooLarge =
      reserved.isZero() && group.every(cannotOpenPosition)
        ? whole.lte(0) && !group.every((one) => one.endsWithPosition)
        : !isReserved && size.gt(room);
    if (isReserved) reserved = reserved.sub(size);
    if (!isTooLarge) left = Decimal.max(0, left.sub(size)); // what only reduces it takes what there is
    if (group.length > 0) exits.push({ group, isTooLarge, left: left.sub(reserved) });
  }
  return exits;
}

/** The exits that find too little. Made smaller, they share what the others leave, also those that come later. */
function exitsFindingTooLittle<O extends AnyOpenOrder>(turns: readonly Turn<O>[], held: Decimal): GroupWithRoom<O>[] {
  const exits = exitsOnWay(turns, held);
  let least = endless;
  for (const exit of exits.toReversed()) exit.left = least = Decimal.min(least, exit.left);
  let given = zero;
  return exits.flatMap(({ group, isTooLarge, left }) => {
    if (!isTooLarge) return [];
    const room = Decimal.max(0, left.sub(given));
    given = given.add(room);
    return { group, room };
  });
}

/** What waits for the market to open trades before a price comes to the others: it sells what is held now, and what it buys is there for them. */
function exitsWithoutRoom<O extends AnyOpenOrder>(exits: readonly O[], held: Decimal, entries: readonly O[]): GroupWithRoom<O>[] {
  const { atOpen = [], later = [] } = Object.groupBy(exits, ({ order }) => (isAtMarket(order) ? 'atOpen' : 'later'));
  const heldThen = held.sub(unfilledSumOfGroups(atOpen));
  const ways = waysOf(later, entries, exits[0]!.order);
  return [...exitsFindingTooLittle(inTurn(atOpen, [], 1), held), ...ways.flatMap(({ turns }) => exitsFindingTooLittle(turns, heldThen))];
}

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
  const waiting = plainEntries(orders, end);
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
 * For some sales that wait, the exchange keeps the coins, and the others share the rest, stops and profits apart. While none are held, sales may be for those
 * of a purchase that waits.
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
  const onEachWay = [sharing.filter(isStop), sharing.filter((one) => !isStop(one) || isExitPair(one))];
  const free = held.sub(kept);
  const idle = onEachWay
    .flatMap((some) => groupsWithoutRoom(inOrder(some), free, sizeOf))
    .filter(({ group, room }) => room.gt(0) || largestOf(group.map(sizeOf)).gt(free)); // a second stop for all finds all sold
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
