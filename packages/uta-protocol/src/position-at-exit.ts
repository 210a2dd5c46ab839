// What the price trades on its way to an exit that waits for it, and what that leaves there to end.
import { Decimal } from 'decimal.js';
import { isStop } from './exits.ts';
import { cannotOpenPosition, decimalIfSet, holdingKey, isOnOtherMargin, type AnyOpenOrder, type PositionSize } from './holding.ts';
import { waysOf } from './way-of-price.ts';

const zero = new Decimal(0);

/** What there is for an exit once the price has gone straight to it, and what one of these has cost on average by then. */
export function positionAtExit(
  exit: AnyOpenOrder,
  openOrders: readonly AnyOpenOrder[],
  position: PositionSize & { avgCost?: string; marketPrice?: string },
): { quantity: Decimal; avgCost: Decimal | undefined } {
  const others = openOrders.filter(
    (one) =>
      holdingKey(one.contract) === holdingKey(exit.contract) &&
      !isOnOtherMargin(one, exit) &&
      (!one.orderId || one.orderId !== exit.orderId) &&
      !one.order.orderType?.startsWith('TRAIL'), // it may come last
  );
  const exits = others.filter(({ order }) => order.action === exit.order.action);
  const entries = others.filter(({ order, onlyReduces }) => order.action !== exit.order.action && !onlyReduces);
  const { turns } = waysOf([...exits, exit], entries, exit.order)[isStop(exit) ? 0 : 1];
  const filled = new Set<string | undefined>();
  let [quantity, avgCost] = [new Decimal(position.quantity), decimalIfSet(position.avgCost)];
  for (const { group, size, place, opens, isReserved } of turns) {
    if (group.includes(exit)) break;
    if (group.some(({ attachedTo }) => attachedTo && !filled.has(attachedTo))) continue; // it begins once its entry has filled
    for (const { orderId } of group) filled.add(orderId);
    if (!opens) {
      if (size.gt(quantity) && (isReserved || !group.every(cannotOpenPosition))) return { quantity: zero, avgCost }; // it turns the position round
      quantity = Decimal.max(0, quantity.sub(size));
    } else if (size.gt(0)) {
      const price = Number.isFinite(place) ? new Decimal(place).abs() : decimalIfSet(position.marketPrice);
      avgCost = price && avgCost?.mul(quantity).add(size.mul(price)).div(quantity.add(size));
      quantity = quantity.add(size);
    }
  }
  return { quantity, avgCost };
}
