// What stands in the way of a trade at its broker. It is asked before the owner reads the trade, and again before an order is cancelled for it:
// a position must not lose its stop for a sale that will be refused.
import type { Clock } from '@corvask/base/clock.ts';
import { resultIfWithin } from '@corvask/base/time-limit.ts';
import type { IBroker, OpenOrder, Position } from '@corvask/uta-protocol/broker.ts';
import { exitsInTheWay, ordersInTheWayOfClose } from '@corvask/uta-protocol/close-obstacles.ts';
import { crossingOrders } from '@corvask/uta-protocol/crossing-orders.ts';
import { ordersAdding, ordersRefusing } from '@corvask/uta-protocol/exits.ts';
import {
  endingSide,
  holdingKey,
  isAtMarket,
  isCancelledWith,
  isWorking,
  positionOf,
  type AnyOpenOrder,
} from '@corvask/uta-protocol/holding.ts';
import type { Operation } from '@corvask/uta-protocol/ledger.ts';
import { withChanges } from '@corvask/uta-protocol/order-abilities.ts';
import { readUntil } from '@corvask/uta-protocol/order-sending.ts';
import { ordersToCancelText } from '@corvask/uta-protocol/order-words.ts';
import type { AnyCommitStep } from '@corvask/uta-protocol/replaced-orders.ts';
import type { LedgerOrder } from './git/order-record.ts';
import type { OrdersBeside } from './orders-beside.ts';

export type Trade = Extract<Operation, { action: 'placeOrder' | 'closePosition' }>;

interface ObstacleContext {
  broker: IBroker;
  readOrdersBeside: OrdersBeside['read'];
  clock: Clock;
  /** What goes out before the trade. */
  before: readonly Operation[];
  /** `before` cancels all that the owner has read of as being in the way of his close. What is there beside it he has to read first. */
  isRead?: boolean;
}

/** For what is good to know of an order, which is staged and sent all the same when its broker takes longer to tell. */
const maxAnswerMs = 3000;
/**
 * For an order on which it depends what goes out: one that the owner hasn't read of may open a new position when his is gone. A broker at its limit takes
 * seconds for each answer.
 */
export const maxOrderMs = 20_000;

/** Most brokers have told the positions by then, which often shows that no order is in the way. */
const maxPositionsMs = 1000;

/** Gives what the broker answers within `maxMs`, and undefined when it is late or fails. */
export const timeLimiter =
  (clock: Clock, maxMs = maxAnswerMs) =>
  <T>(answer: Promise<T>): Promise<T | undefined> =>
    resultIfWithin(answer, maxMs, clock);

/** Why a trade would be refused for sure, in a sentence; nothing when the broker may take it. */
export async function tradeProblem(trade: Trade, context: ObstacleContext): Promise<string | undefined> {
  const { broker, clock, before, isRead } = context;
  const inTime = timeLimiter(clock);
  // Where nothing is cancelled for a new order, nothing is lost when the broker refuses it: that costs no question for each draft.
  const mayCostOrder = trade.action === 'closePosition' || before.some(({ action }) => action === 'cancelOrder');
  // A lost question is asked again for an order that the owner hasn't read of: his page may have lost it, too.
  const look = () =>
    readUntil(clock, async () => [await orderInTheWay(trade, context)], Array.isArray, { forMs: isRead ? maxAnswerMs : 0 });
  const [refusal, [obstacle] = []] = await Promise.all([
    broker.requestProblem && inTime(broker.requestProblem(trade)),
    mayCostOrder ? resultIfWithin(look(), isRead ? maxOrderMs : maxAnswerMs, clock) : undefined,
  ]);
  return refusal ?? obstacle;
}

/** Tells of open orders beside which the trade can't go out, and how to be rid of them. */
async function orderInTheWay(
  trade: Trade,
  { broker, clock, before, isRead, readOrdersBeside }: ObstacleContext,
): Promise<string | undefined> {
  const { contract } = trade;
  // A broker may take seconds for each answer, and the owner waits for his sale: the position is asked for beside the orders.
  const positionsAhead = isRead ? broker.getPositions() : undefined;
  positionsAhead?.catch(() => undefined); // it fails below, if it is needed
  const isSame = (one: OpenOrder) => one.contract.nerithId === contract.nerithId;
  const isSuspect = (one: OpenOrder) => isSame(one) && (one.refusesOtherSide || one.reservesPosition || isAtMarket(one.order));
  const isSized = ({ orderId }: OpenOrder) =>
    before.some((one) => one.action === 'modifyOrder' && one.orderId === orderId && one.changes.totalQuantity !== undefined);
  const isUnread = (one: OpenOrder) =>
    (isRead || isSized(one)) && !one.notCancellableHere && holdingKey(one.contract) === holdingKey(contract);
  const all = await readOrdersBeside(contract);
  const isRefusedBeside = (one: Operation) =>
    trade.action === 'placeOrder' &&
    one.action === 'placeOrder' &&
    one.contract.nerithId === contract.nerithId &&
    one.order.action !== trade.order.action &&
    isAtMarket(one.order);
  const isBesideWaiting = all.some((one) => isSame(one) && one.refusesOtherSide) && before.some(isRefusedBeside);
  const hasWayMade = trade.action === 'placeOrder' && before.some((one) => one.action === 'cancelOrder' && one.makesWay);
  const closedText = isBesideWaiting ? besideWaitingText : hasWayMade ? waitsWithoutStopText : undefined;
  // Coins trade at any time.
  if (closedText && contract.secType !== 'CRYPTO' && !(await broker.getMarketClock()).isOpen) return closedText;
  const left = before.reduce(ordersLeftAfter, all).filter(isWorking);
  const listed = left.filter((one) => isSuspect(one) || isUnread(one));
  if (listed.length === 0) return undefined;
  const problemBeside = (openOrders: OpenOrder[], held: readonly Position[]) => {
    const position = positionOf(held, contract);
    const [suspects, unread] = [openOrders.filter(isSuspect), openOrders.filter(isUnread)];
    const entries = position ? ordersAdding(left, { contract, action: endingSide(position) }) : [];
    return obstacleProblem(trade, suspects, position) ?? outlivingProblem(trade, { orders: unread, entries, position, isRead });
  };
  const asked = positionsAhead ?? broker.getPositions();
  const soon = await resultIfWithin(asked, maxPositionsMs, clock);
  if (soon && problemBeside(listed, soon) === undefined) return undefined;
  // A list may lag behind a cancellation.
  const [positions, now] = await Promise.all([asked, broker.getOrders(listed.map(({ orderId }) => orderId))]);
  const isThere = ({ orderId }: OpenOrder) => now.some((one) => one.orderId === orderId && isWorking(one));
  return problemBeside(listed.filter(isThere), positions);
}

const besideWaitingText =
  'Until the market opens, the order before it waits, and the broker takes none the other way beside that. Give that one a stop of its own instead.';

const waitsWithoutStopText =
  'The market is closed. Until it opens, the purchase would wait, and what you hold would have no stop. Send it once the market is open.';

/** These orders as an operation changes them, without those that end with it. One that it places isn't added. */
export function ordersLeftAfter(orders: OpenOrder[], operation: Operation): OpenOrder[] {
  if (!('orderId' in operation)) return orders;
  const { orderId } = operation;
  if (operation.action === 'cancelOrder') return orders.filter((one) => one.orderId !== orderId && !isCancelledWith(one, orderId));
  return orders.map((one) => (one.orderId === orderId ? { ...one, order: withChanges(one.order, operation.changes) } : one));
}

/** What waits now, and in place of what operations of a commit have changed or cancelled, that as it was before. */
export function ordersBefore(
  orders: readonly OpenOrder[],
  operations: readonly AnyCommitStep['operation'][],
  termsOf: (orderId: string) => LedgerOrder | undefined,
): AnyOpenOrder[] {
  const changedIds = new Set(operations.flatMap((one) => ('orderId' in one ? one.orderId : [])));
  return [...orders.filter(({ orderId }) => !changedIds.has(orderId)), ...[...changedIds].flatMap((id) => termsOf(id) ?? [])];
}

/** Why the broker would refuse the trade beside one of these orders, and which to cancel first. */
function obstacleProblem(trade: Trade, suspects: readonly OpenOrder[], position: Position | undefined): string | undefined {
  const { contract } = trade;
  const isClose = trade.action === 'closePosition';
  const order = isClose ? { action: endingSide(position), totalQuantity: trade.quantity ?? position?.quantity ?? '0' } : trade.order;
  // Else a purchase would cost the position its stop.
  const afterwards = !isClose && order.action === 'BUY' ? ' A stop that is cancelled for it has to be placed again afterwards.' : '';
  const obstacles: [reason: string, orders: OpenOrder[]][] = [
    [
      // From two windows, or from his page and his chat, the owner may close a position twice. The two would come to more than is held.
      'An order that ends the position waits at the broker already.',
      isClose ? suspects.filter((one) => one.order.action === order.action && isAtMarket(one.order)) : [],
    ],
    [
      `The broker refuses an order that could trade with another one of yours.${afterwards}`,
      isClose
        ? ordersRefusing(suspects, { contract, action: order.action })
        : crossingOrders(suspects, trade).filter((one) => one.refusesOtherSide),
    ],
    [
      'The broker keeps for another order what this one would sell.',
      exitsInTheWay(
        suspects.filter((one) => one.reservesPosition),
        { contract, order },
        position,
      ),
    ],
  ];
  const [reason, orders = []] = obstacles.find(([, inTheWay]) => inTheWay.length > 0) ?? [];
  const place = orders.some((one) => one.notCancellableHere) ? ', where it was placed' : '';
  return reason && `${reason} Cancel that one first${place}: ${ordersToCancelText(orders)}`;
}

/** Why a close can't go out with orders that go on after it for more than is left: others than the owner has read of, or as they are changed before it. */
function outlivingProblem(
  trade: Trade,
  {
    orders,
    entries,
    position,
    isRead = false,
  }: { orders: OpenOrder[]; entries: OpenOrder[]; position: Position | undefined; isRead?: boolean | undefined },
): string | undefined {
  if (trade.action !== 'closePosition') return undefined;
  // A stop and a profit that were placed apart come to more than is held before the sale, too: an agent makes each small enough, and is warned.
  // Each may be for what is yet to be opened, too, also by an order that was placed elsewhere.
  const counted = isRead
    ? [[...orders, ...entries.filter((one) => one.notCancellableHere)]]
    : orders.map((one) => [one, ...entries.filter((entry) => entry !== one)]);
  const outliving = counted
    .flatMap((some) => ordersInTheWayOfClose(some, trade, position, { held: '0' }))
    .filter((one) => orders.includes(one));
  if (outliving.length === 0) return undefined;
  // His page shows anew what becomes of each order: it may be made smaller, not cancelled.
  return isRead
    ? 'The position and its orders are not as you have read them. Read once more what you would send.'
    : `Another order, as it is changed before this one, would be for more than is left. Plan both anew: ${ordersToCancelText(outliving)}`;
}
