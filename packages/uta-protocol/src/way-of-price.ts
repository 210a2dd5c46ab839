// The orders to which a price comes on its way, in turn. What each of them finds there is reckoned by those who ask.
import { Decimal } from 'decimal.js';
import { exitGroups, hasExits, isExitPair, isStop, largestOf, placeOfOwnExit, placeOnWay } from './exits.ts';
import { cannotOpenPosition, decimalIfSet, isAtMarket, unfilledQuantity, type AnyOpenOrder } from './holding.ts';

const endless = new Decimal(Infinity);

/** Orders of which one ends the others, as one. */
export interface Turn<O> {
  /** None for the exits that an order brings. */
  group: O[];
  size: Decimal;
  /** Highest for those to which the price comes first. */
  place: number;
  /** Whether they open more of the position. The others end it. */
  opens: boolean;
  /** For what opens a position and brings exits for all of that, and for these exits: others must leave it to them. */
  isReserved: boolean;
}

const alikeRank = ([first]: readonly AnyOpenOrder[]): string => `${first && cannotOpenPosition(first) ? 0 : 1} ${first?.orderId}`;

/** Puts orders that are alike in the same order, however they are listed. */
export function compareAlike(one: readonly AnyOpenOrder[], other: readonly AnyOpenOrder[]): number {
  return alikeRank(one) < alikeRank(other) ? -1 : 1;
}

/** A stop from an exchange's own app may end a position whatever its size is. */
export const sizeOfExit = (one: AnyOpenOrder): Decimal =>
  cannotOpenPosition(one) && !decimalIfSet(one.order.totalQuantity) ? endless : unfilledQuantity(one.order);

/** What a price that goes up (1) or down (-1) comes to until the last exit, in that order. What opens a position comes before an exit at the same price. */
export function inTurn<O extends AnyOpenOrder>(exits: readonly O[], entries: readonly O[], way: 1 | -1): Turn<O>[] {
  const turnsOf = (orders: readonly O[], opens: boolean) =>
    exitGroups(orders).flatMap((group): Turn<O>[] => {
      const size = largestOf(group.map(sizeOfExit));
      const place = Math.max(...group.map((one) => placeOnWay(one, way)));
      const bringing = group.filter((one) => hasExits([], one));
      const placeOfOwn = Math.max(...bringing.map((one) => placeOfOwnExit(one, way) ?? -Infinity));
      const mayOpen = bringing.some((one) => !one.exitsOnlyReduce);
      const isReserved = opens && mayOpen;
      const bringsExit = Number.isFinite(placeOfOwn) && (opens || mayOpen);
      return [
        { group, size, place, opens, isReserved },
        ...(bringsExit ? [{ group: [], size, place: placeOfOwn, opens: !opens, isReserved }] : []),
      ];
    });
  const turns = [...turnsOf(entries, true), ...turnsOf(exits, false)];
  turns.sort((one, other) => other.place - one.place || Number(other.opens) - Number(one.opens) || compareAlike(one.group, other.group));
  return turns.slice(0, turns.findLastIndex(({ opens }) => !opens) + 1);
}

/** Where the price comes to once it goes against the position, and once it goes with it: to stops after lower bids, and to profits after breakouts. */
export function waysOf<O extends AnyOpenOrder>(exits: readonly O[], entries: readonly O[], { action }: { action: string }) {
  const bids = entries.filter((one) => !isStop(one) || isExitPair(one)); // such as one that is left of an earlier position
  const breakouts = entries.filter(({ order }) => isAtMarket(order) || order.orderType?.startsWith('STP')); // one that trails the price may come last
  const [stops, others] = [exits.filter((one) => isStop(one) || isAtMarket(one.order)), exits.filter((one) => !isStop(one))];
  const [loss, profit] = action === 'BUY' ? ([1, -1] as const) : ([-1, 1] as const);
  return [
    { exits: stops, turns: inTurn(stops, bids, loss) },
    { exits: others, turns: inTurn([...others, ...exits.filter(isExitPair)], breakouts, profit) },
  ] as const;
}
