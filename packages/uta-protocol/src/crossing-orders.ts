// The open orders with which a new one would trade: the owner would buy from himself, which many brokers refuse.
import { exitGroups, waitsForPrice } from './exits.ts';
import {
  cannotOpenPosition,
  decimalIfSet,
  endingSide,
  isAtMarket,
  isOption,
  waitsForTrigger,
  type AnyOpenOrder,
  type PositionSize,
} from './holding.ts';

/** Whether an order can trade as it waits, before anything else has happened. */
const isInMarket = (one: AnyOpenOrder): boolean => !waitsForTrigger(one.order.orderType) && !one.order.parentId && !cannotOpenPosition(one);

/**
 * The open orders that a new one would trade with: the owner would buy from himself, which many brokers refuse. Some do so beside a stop, too,
 * unless the new one has exits.
 */
export function crossingOrders<O extends AnyOpenOrder>(orders: readonly O[], { contract, order, orderId, tpsl }: AnyOpenOrder): O[] {
  return orders.filter((other) => {
    if (other.contract.nerithId !== contract.nerithId || other.order.action === order.action) return false;
    // At any price, unless it waits beside the other one already, or one of them is an exit whose entry waits.
    if (other.refusesOtherSide && isOption(contract) && !orderId && !order.parentId && !other.attachedTo) return true;
    if (!isInMarket({ contract, order }) || !isInMarket(other)) {
      return other.refusesOtherSide === true && [order, other.order].some(isAtMarket) && tpsl === undefined;
    }
    const [buying, selling] = order.action === 'BUY' ? [order, other.order] : [other.order, order];
    const [most, least] = [buying.lmtPrice, selling.lmtPrice].map(decimalIfSet);
    // At the market it trades at the best price there is, which is hardly that of his own order.
    return most && least ? most.gte(least) : other.refusesOtherSide === true;
  });
}

/**
 * What stands in the way of more of a position at the market, if that is its stops: they can make way for the purchase, and come back. What was to take the
 * profit in the place of one ends with it.
 */
export function ordersMakingWay<O extends AnyOpenOrder>(
  orders: readonly O[],
  purchase: AnyOpenOrder,
  position: PositionSize | null | undefined,
): O[] {
  if (!position || purchase.order.action === endingSide(position) || !isAtMarket(purchase.order)) return [];
  const inTheWay = crossingOrders(orders, purchase).filter(({ refusesOtherSide }) => refusesOtherSide);
  const canMakeWay = exitGroups(inTheWay).every((group) => group.some(waitsForPrice) && !group.some((one) => one.notCancellableHere));
  return canMakeWay ? inTheWay : [];
}
