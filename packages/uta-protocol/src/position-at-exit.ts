// What the price trades on its way to an exit that waits for it, and what that leaves there to end.
import { Decimal } from 'decimal.js';
import { isExitPair, isStop, placeOnWay } from './exits.ts';
import {
  cannotOpenPosition,
  decimalIfSet,
  holdingKey,
  isAtMarket,
  isOnOtherMargin,
  unfilledQuantity,
  type AnyOpenOrder,
  type PositionSize,
} from './holding.ts';

const zero = new Decimal(0);

/** One that begins once its entry has filled names that. */
interface Turn {
  one: AnyOpenOrder;
  place: number;
  entry?: AnyOpenOrder | undefined;
}

/** Whether the price rises or falls to an order that waits for it. */
const wayTo = (one: AnyOpenOrder): 1 | -1 => (isStop(one) === (one.order.action === 'BUY') ? 1 : -1);

/** The exits that an order brings, where they are no orders of their own. */
function ownExits(entry: AnyOpenOrder): AnyOpenOrder[] {
  const { contract, order, tpsl: { stopLoss, takeProfit } = {}, exitsOnlyReduce: onlyReduces } = entry;
  const terms = { action: order.action === 'BUY' ? 'SELL' : 'BUY', totalQuantity: unfilledQuantity(order) };
  const exits = [
    stopLoss && { orderType: 'STP', auxPrice: stopLoss.price },
    takeProfit && { orderType: 'MIT', auxPrice: takeProfit.price },
  ];
  return isExitPair(entry)
    ? []
    : exits.flatMap((exit) => (exit ? { contract, order: { ...terms, ...exit }, ...(onlyReduces && { onlyReduces }) } : []));
}

/** In the order in which a price trades that goes straight to an exit. What trails it may come last. What opens a position comes before an exit at the same price. */
function turnsBefore(exit: AnyOpenOrder, openOrders: readonly AnyOpenOrder[]): Turn[] {
  const way = wayTo(exit);
  const end = placeOnWay(exit, way);
  const isOnWay = (one: AnyOpenOrder) =>
    (wayTo(one) === way || isAtMarket(one.order) || isExitPair(one)) && !one.order.orderType?.startsWith('TRAIL');
  const adds = ({ one }: Turn) => one.order.action !== exit.order.action;
  const isOlder = ({ one: { orderId } }: Turn) => orderId && (!exit.orderId || orderId < exit.orderId);
  const others = openOrders.filter(
    (one) =>
      holdingKey(one.contract) === holdingKey(exit.contract) &&
      !isOnOtherMargin(one, exit) &&
      (!one.orderId || one.orderId !== exit.orderId),
  );
  const entries = new Map(others.map((one) => [one.orderId, one]));
  return others
    .flatMap((one) => [
      { one, entry: one.attachedTo === undefined ? undefined : entries.get(one.attachedTo) }, // what is yet to go out has no id
      ...ownExits(one).map((own) => ({ one: own, entry: one })),
    ])
    .filter(({ one }) => isOnWay(one))
    .map((turn) => ({ ...turn, place: placeOnWay(turn.one, way) }))
    .filter((turn) => turn.place > end || (turn.place === end && (adds(turn) || isOlder(turn))))
    .toSorted((one, other) => other.place - one.place || Number(adds(other)) - Number(adds(one)));
}

/** What there is for an exit once the price has gone straight to it, and what one of these has cost on average by then. */
export function positionAtExit(
  exit: AnyOpenOrder,
  openOrders: readonly AnyOpenOrder[],
  position: PositionSize & { avgCost?: string; marketPrice?: string },
): { quantity: Decimal; avgCost: Decimal | undefined } {
  let [quantity, avgCost] = [new Decimal(position.quantity), decimalIfSet(position.avgCost)];
  const filled = new Set<AnyOpenOrder>();
  for (const { one, place, entry } of turnsBefore(exit, openOrders)) {
    if (entry ? !filled.has(entry) : one.attachedTo) continue;
    filled.add(one);
    const isForAll = one.endsWithPosition && !decimalIfSet(one.order.totalQuantity);
    const size = isForAll ? quantity : unfilledQuantity(one.order);
    if (one.order.action === exit.order.action) {
      if (size.gt(quantity) && !cannotOpenPosition(one)) return { quantity: zero, avgCost }; // it turns the position round
      quantity = Decimal.max(0, quantity.sub(size));
    } else if (size.gt(0)) {
      const price = Number.isFinite(place) ? new Decimal(place).abs() : decimalIfSet(position.marketPrice);
      avgCost = price && avgCost?.mul(quantity).add(size.mul(price)).div(quantity.add(size));
      quantity = quantity.add(size);
    }
  }
  return { quantity, avgCost };
}
