// Some brokers take no purchase at the market beside a stop for the same: that is cancelled right before it, and comes back (`git/returned-stops.ts`).
import type { OpenOrder } from '@corvask/uta-protocol/broker.ts';
import { holdingKey, isAtMarket } from '@corvask/uta-protocol/holding.ts';
import type { Operation } from '@corvask/uta-protocol/ledger.ts';
import { filledOf } from '@corvask/uta-protocol/replaced-orders.ts';

/** What cancels those of the orders that a purchase has in its way. */
export const cancellationsFor = (purchase: Operation, orders: readonly OpenOrder[]): Operation[] =>
  orders.flatMap((order) =>
    purchase.action === 'placeOrder' && isAtMarket(purchase.order) && holdingKey(purchase.contract) === holdingKey(order.contract)
      ? { action: 'cancelOrder', orderId: order.orderId, filledQuantity: filledOf(order), makesWay: true }
      : [],
  );

/** The operations with these orders out of their way, each before the first purchase that needs it. */
export function withWayMade(operations: readonly Operation[], orders: readonly OpenOrder[]): Operation[] {
  const left = new Set(orders);
  return operations.flatMap((operation) => {
    const inTheWay = [...left].filter((order) => cancellationsFor(operation, [order]).length > 0);
    for (const order of inTheWay) left.delete(order);
    return [...cancellationsFor(operation, inTheWay), operation];
  });
}
