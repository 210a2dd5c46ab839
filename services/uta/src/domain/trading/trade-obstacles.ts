// What stands in the way of a trade at its broker. It is asked before the owner reads the trade, and again before an order is cancelled for it:
// a position must not lose its stop for a sale that will be refused.
import { copyContract, type Contract } from '@corvask/ibkr/contract.ts';
import type { IBroker, OpenOrder } from '@corvask/uta-protocol/broker.ts';
import { crossingOrders, endingSide, isAtMarket, isWorking, ordersRefusing } from '@corvask/uta-protocol/holding.ts';
import type { Operation } from '@corvask/uta-protocol/ledger.ts';
import { orderSentence } from '@corvask/uta-protocol/order-words.ts';
import { wireOrderOf } from '@corvask/uta-protocol/wire-order.ts';
import { positionIn } from './position.ts';

export type Trade = Extract<Operation, { action: 'placeOrder' | 'closePosition' }>;

interface ObstacleContext {
  broker: IBroker;
  /** What goes out before the trade. */
  before: readonly Operation[];
  /** Gives nothing when the broker is late or fails: then the trade is tried. */
  inTime: <T>(answer: Promise<T>) => Promise<T | undefined>;
}

/** Why a trade would be refused for sure, in a sentence; nothing when the broker may take it. */
export async function tradeProblem(trade: Trade, context: ObstacleContext): Promise<string | undefined> {
  const { broker, before, inTime } = context;
  // Where nothing is cancelled for a new order, nothing is lost when the broker refuses it: that costs no question for each draft.
  const mayCostOrder = trade.action === 'closePosition' || before.some(({ action }) => action === 'cancelOrder');
  const [refusal, obstacle] = await Promise.all([
    broker.requestProblem && inTime(broker.requestProblem(trade)),
    mayCostOrder ? inTime(orderInTheWay(trade, context)) : undefined,
  ]);
  return refusal ?? obstacle;
}

/** Tells of an open order beside which the trade can't go out, and how to be rid of it. */
export async function orderInTheWay(trade: Trade, { broker, before }: Omit<ObstacleContext, 'inTime'>): Promise<string | undefined> {
  const nerithId = broker.getNativeKey(trade.contract);
  const named = (contract: Contract): Contract => Object.assign(copyContract(contract), { nerithId });
  const isCancelled = ({ orderId }: OpenOrder) => before.some((one) => one.action === 'cancelOrder' && one.orderId === orderId);
  const suspects = ((await broker.getOpenOrders?.(trade.contract)) ?? [])
    .filter((one) => (one.refusesOtherSide || isAtMarket(one.order)) && isWorking(one) && !isCancelled(one))
    .filter(({ contract }) => broker.getNativeKey(contract) === nerithId)
    .map((one) => ({ ...one, contract: named(one.contract) }));
  if (suspects.length === 0) return undefined;
  const contract = named(trade.contract);
  let [close, refusing]: (OpenOrder | undefined)[] = [];
  if (trade.action === 'closePosition') {
    const action = endingSide(positionIn(broker, trade.contract, await broker.getPositions()));
    // From two windows, or from his page and his chat, the owner may close a position twice. The two would come to more than is held.
    close = suspects.find(({ order }) => order.action === action && isAtMarket(order));
    [refusing] = ordersRefusing(suspects, { contract, action });
  } else {
    refusing = crossingOrders(suspects, { contract, order: trade.order }).find((one) => one.refusesOtherSide);
  }
  const order = close ?? refusing;
  const now = order && (await broker.getOrder(order.orderId)); // a list may lag behind a cancellation
  if (!now || !isWorking(now)) return undefined;
  const reason = close
    ? 'An order that ends the position waits at the broker already.'
    : 'The broker refuses an order that could trade with another one of yours.';
  return `${reason} ${cancelAdvice(order)}`;
}

const cancelAdvice = ({ contract, order, orderId, notCancellableHere }: OpenOrder): string =>
  `Cancel that one first${notCancellableHere ? ', where it was placed' : ''}: ${orderSentence({ contract, order: wireOrderOf(order) })} (${orderId})`;
