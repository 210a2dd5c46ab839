// What stands in the way of a trade at its broker. It is asked before the owner reads the trade, and again before an order is cancelled for it:
// a position must not lose its stop for a sale that will be refused.
import type { Clock } from '@corvask/base/clock.ts';
import { resultIfWithin } from '@corvask/base/time-limit.ts';
import type { IBroker, OpenOrder } from '@corvask/uta-protocol/broker.ts';
import {
  crossingOrders,
  endingSide,
  exitsInTheWay,
  holdingKey,
  isAtMarket,
  isCancelledWith,
  isWorking,
  ordersInTheWayOfClose,
  ordersRefusing,
  positionOf,
} from '@corvask/uta-protocol/holding.ts';
import type { Operation } from '@corvask/uta-protocol/ledger.ts';
import { ordersToCancelText } from '@corvask/uta-protocol/order-words.ts';

export type Trade = Extract<Operation, { action: 'placeOrder' | 'closePosition' }>;

interface ObstacleContext {
  broker: IBroker;
  clock: Clock;
  /** What goes out before the trade. */
  before: readonly Operation[];
  /** `before` cancels all that the owner has read of as being in the way of his close. What is there beside it he has to read first. */
  isRead?: boolean;
}

/** For what is good to know of an order, which is staged and sent all the same when its broker takes longer to tell. */
const maxAnswerMs = 3000;
/** For an order that the owner hasn't read of: it may open a new position when his is gone. A broker at its limit takes seconds for each answer. */
const maxUnreadOrderMs = 15_000;

/** Gives what the broker answers within `maxAnswerMs`, and undefined when it is late or fails. */
export const timeLimiter =
  (clock: Clock) =>
  <T>(answer: Promise<T>): Promise<T | undefined> =>
    resultIfWithin(answer, maxAnswerMs, clock);

/** Why a trade would be refused for sure, in a sentence; nothing when the broker may take it. */
export async function tradeProblem(trade: Trade, context: ObstacleContext): Promise<string | undefined> {
  const { broker, clock, before, isRead } = context;
  const inTime = timeLimiter(clock);
  // Where nothing is cancelled for a new order, nothing is lost when the broker refuses it: that costs no question for each draft.
  const mayCostOrder = trade.action === 'closePosition' || before.some(({ action }) => action === 'cancelOrder');
  const [refusal, obstacle] = await Promise.all([
    broker.requestProblem && inTime(broker.requestProblem(trade)),
    mayCostOrder ? resultIfWithin(orderInTheWay(trade, context), isRead ? maxUnreadOrderMs : maxAnswerMs, clock) : undefined,
  ]);
  return refusal ?? obstacle;
}

/** Tells of open orders beside which the trade can't go out, and how to be rid of them. */
async function orderInTheWay(trade: Trade, { broker, before, isRead }: Omit<ObstacleContext, 'clock'>): Promise<string | undefined> {
  const { contract } = trade;
  const isCancelled = (open: OpenOrder) =>
    before.some((one) => one.action === 'cancelOrder' && (one.orderId === open.orderId || isCancelledWith(open, one.orderId)));
  const openOrders = ((await broker.getOpenOrders?.(contract)) ?? []).filter((one) => isWorking(one) && !isCancelled(one));
  const suspects = openOrders
    .filter((one) => one.refusesOtherSide || one.reservesPosition || isAtMarket(one.order))
    .filter((one) => one.contract.nerithId === contract.nerithId);
  const unread = isRead ? openOrders.filter((one) => !one.notCancellableHere && holdingKey(one.contract) === holdingKey(contract)) : [];
  if (suspects.length + unread.length === 0) return undefined;
  const position = positionOf(await broker.getPositions(), contract);
  const size = (trade.action === 'closePosition' && trade.quantity) || (position?.quantity ?? '0');
  const closing = { action: endingSide(position), totalQuantity: size };
  const isClose = trade.action === 'closePosition';
  const obstacles: [reason: string, orders: OpenOrder[]][] = [
    [
      // From two windows, or from his page and his chat, the owner may close a position twice. The two would come to more than is held.
      'An order that ends the position waits at the broker already.',
      isClose ? suspects.filter(({ order }) => order.action === closing.action && isAtMarket(order)) : [],
    ],
    [
      'The broker refuses an order that could trade with another one of yours.',
      isClose
        ? ordersRefusing(suspects, { contract, action: closing.action })
        : crossingOrders(suspects, { contract, order: trade.order }).filter((one) => one.refusesOtherSide),
    ],
    [
      'The broker keeps for another order what this one would sell.',
      exitsInTheWay(
        suspects.filter((one) => one.reservesPosition),
        { contract, order: isClose ? closing : trade.order },
        position,
      ),
    ],
    ['Another order is there by now, and nothing was sent.', isClose ? ordersInTheWayOfClose(unread, trade, position) : []],
  ];
  for (const [reason, orders] of obstacles) {
    if (orders.length === 0) continue;
    const now = await broker.getOrders(orders.map(({ orderId }) => orderId)); // a list may lag behind a cancellation
    const left = orders.filter(({ orderId }) => now.some((one) => one.orderId === orderId && isWorking(one)));
    if (left.length > 0) return `${reason} ${cancelAdvice(left)}`;
  }
  return undefined;
}

const cancelAdvice = (orders: readonly OpenOrder[]): string =>
  `Cancel that one first${orders.some((one) => one.notCancellableHere) ? ', where it was placed' : ''}: ${ordersToCancelText(orders)}`;
