// What speaks against a trade and only its broker can tell: the position, the price, the smallest amounts.
import type { Clock } from '@corvask/base/clock.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import { quantityStepOf } from '@corvask/uta-protocol/account-readings.ts';
import type { IBroker, OpenOrder, Position, Tpsl } from '@corvask/uta-protocol/broker.ts';
import { isExitPair } from '@corvask/uta-protocol/exits.ts';
import { holdingKey, isWorking, positionOf } from '@corvask/uta-protocol/holding.ts';
import type { Operation } from '@corvask/uta-protocol/ledger.ts';
import { exitProblem, isSameProblem, outlivedPositionProblem } from '@corvask/uta-protocol/order-abilities.ts';
import { closeProblem } from '@corvask/uta-protocol/order-steps.ts';
import { dependsOnPrice, priceProblem, pricesNow } from '@corvask/uta-protocol/price-problem.ts';
import type { Decimal } from 'decimal.js';
import type { BrokerMarket } from './broker-market.ts';
import type { OrdersBeside } from './orders-beside.ts';
import { toDecimal } from './position.ts';
import { maxOrderMs, ordersLeftAfter, timeLimiter, tradeProblem, type Trade } from './trade-obstacles.ts';

type Change = Extract<Operation, { action: 'modifyOrder' | 'cancelOrder' }>;

interface TradeReadings {
  broker: IBroker;
  clock: Clock;
  /** What is staged already, and goes out before it. */
  drafts: readonly Operation[];
  /** The drafts cancel all that the owner has read of as being in the way. */
  isRead?: boolean;
  readPositions: () => Promise<Position[]>;
  readOrdersBeside: OrdersBeside['read'];
  market: Pick<BrokerMarket, 'getContractDetails' | 'getQuote'>;
}

/** Refuses, before the owner reads it, what would be refused after he has approved it, or would trade otherwise than it reads. */
export async function assertFeasible(
  trade: Trade,
  { broker, clock, drafts, isRead = false, readPositions, readOrdersBeside, market }: TradeReadings,
): Promise<void> {
  const inTime = timeLimiter(clock);
  const earlier = drafts.filter((draft) => 'contract' in draft && holdingKey(draft.contract) === holdingKey(trade.contract));
  const closesWhole = trade.action === 'closePosition' && trade.quantity === undefined;
  const [refusal, positions, details, prices] = await Promise.all([
    tradeProblem(trade, { broker, clock, before: drafts, isRead, readOrdersBeside }),
    trade.action === 'closePosition' || trade.tpsl ? inTime(readPositions()) : undefined,
    closesWhole ? inTime(market.getContractDetails(trade.contract)) : undefined,
    trade.action === 'placeOrder' && dependsOnPrice(trade)
      ? inTime(market.getQuote(trade.contract).then((quote) => pricesNow(quote, clock.now())))
      : undefined,
  ]);
  if (positions && earlier.length === 0) assertFitsPosition(trade, positions);
  else if (positions && trade.action === 'closePosition') assertDraftsLeaveEnough(trade, earlier, positions);
  const held = closesWhole && positions ? positionOf(positions, trade.contract) : undefined;
  const problem =
    refusal ??
    (held && details ? closeProblem(toDecimal(held.quantity).abs(), quantityStepOf(details)) : undefined) ??
    (trade.action === 'placeOrder' && prices ? priceProblem(trade, prices) : undefined);
  if (problem !== undefined) throw new Error(`${trade.action}: ${problem}`);
}

interface ChangeReadings extends Pick<TradeReadings, 'broker' | 'clock' | 'drafts' | 'market'> {
  /** The ledger has heard of the order. */
  isInLedger: boolean;
  /** The order as it is at the broker, with its entry and its exits, and then what the drafts cancel. */
  readOrderWithExits: () => Promise<OpenOrder[]>;
}

/**
 * Refuses a change or cancellation that is known to fail, and gives the order as it is now, if the broker tells. What was wrong with the
 * order before is no reason to refuse: it may have come from elsewhere.
 */
export async function assertChangeFeasible(
  change: Change,
  { broker, clock, drafts, market, isInLedger, readOrderWithExits }: ChangeReadings,
): Promise<OpenOrder | undefined> {
  const { action, orderId } = change;
  // Whether a stop can be made smaller decides how a part of its position is sold.
  const inTime = timeLimiter(clock, action === 'modifyOrder' && change.changes.totalQuantity ? maxOrderMs : undefined);
  const refusing = change.action === 'cancelOrder' ? undefined : broker.requestProblem && inTime(broker.requestProblem(change));
  const family = await inTime(readOrderWithExits());
  const isSameOrder = (one: OpenOrder) => one.orderId === orderId;
  const orderNow = family?.find(isSameOrder);
  if (family && !isInLedger && !orderNow) throw new Error(`${action}: the account has no order "${orderId}".`);
  if (orderNow?.notCancellableHere) {
    throw new Error(`${action}: order "${orderId}" was placed in the broker's app or by another program, and only that one can do this.`);
  }
  if (action === 'cancelOrder' || !family || !orderNow) return orderNow;
  const before = drafts.reduce(ordersLeftAfter, family);
  const waiting = before.find(isSameOrder);
  if (!waiting) throw new Error(`${action}: order "${orderId}" ends with a draft before this one, so nothing of it can be changed.`);
  if (!isWorking(waiting)) {
    throw new Error(
      `${action}: order "${orderId}" has ended (${waiting.orderState.status.toLowerCase()}), so nothing of it can be changed.`,
    );
  }

  if (change.changes.takeProfit !== undefined && !isExitPair(waiting)) {
    const advice = 'Change the order that takes it. Before there is one, cancel this one and place it anew.';
    throw new Error(`${action}: the take profit of order "${orderId}" cannot be changed in it. ${advice}`);
  }
  const after = ordersLeftAfter(before, change);
  const [refusal, prices = []] = await Promise.all([
    refusing,
    // Of a stop that watches another price than the last, the exchange tells whether it is passed.
    waiting.attachedTo === undefined && !waiting.watchedPrice && after.some((one) => isSameOrder(one) && dependsOnPrice(one))
      ? inTime(market.getQuote(waiting.contract).then((quote) => pricesNow(quote, clock.now())))
      : undefined,
  ]);
  const problemOf = (orders: OpenOrder[]) => {
    const order = orders.find(isSameOrder);
    return (order && prices.length > 0 ? priceProblem(order, prices) : undefined) ?? attachedExitsProblem(orders);
  };
  const problem = problemOf(after);
  const newProblem = refusal ?? (isSameProblem(problemOf(before), problem) ? undefined : problem);
  if (newProblem !== undefined) throw new Error(`${action}: ${newProblem}`);
  return waiting;
}

/** Exits that are orders of their own, held against an entry of which nothing is filled: later they may follow the price anywhere. */
function attachedExitsProblem(orders: OpenOrder[]): string | undefined {
  const entry = orders.find(({ attachedTo }) => attachedTo === undefined);
  if (entry === undefined || (isSetDecimal(entry.order.filledQuantity) && entry.order.filledQuantity.gt(0))) return undefined;
  const tpsl: Tpsl = {};
  for (const { order, attachedTo } of orders) {
    if (attachedTo !== entry.orderId) continue;
    if (order.orderType === 'LMT') tpsl.takeProfit = { price: order.lmtPrice.toFixed() };
    if (order.orderType.startsWith('STP')) tpsl.stopLoss = { price: order.auxPrice.toFixed() };
  }
  return exitProblem(entry.order, tpsl);
}

/** Positions change: this is asked when a trade is staged, and again right before it goes out. */
export function assertFitsPosition(operation: Operation, positions: Position[]): void {
  if (operation.action === 'closePosition') assertCloseQuantityWithinPosition(operation.contract, operation.quantity, positions);
  const problem = operation.action === 'placeOrder' && outlivedPositionProblem(operation, positionOf(positions, operation.contract));
  if (problem) throw new Error(`placeOrder: ${problem}`);
}

/** The drafts before a close may add to its position, or close it themselves. */
function assertDraftsLeaveEnough(
  { contract, quantity }: Pick<Trade, 'contract'> & { quantity?: Decimal },
  earlier: readonly Operation[],
  positions: Position[],
): void {
  const position = positionOf(positions, contract);
  const adding = position?.side === 'short' ? 'SELL' : 'BUY';
  if (earlier.some((draft) => draft.action === 'placeOrder' && (!position || draft.order.action === adding))) return;
  assertCloseQuantityWithinPosition(contract, quantity, positions);
  const size = toDecimal(position?.quantity).abs();
  const closes = earlier.flatMap((draft) => (draft.action === 'closePosition' ? [draft.quantity ?? size] : []));
  const left = closes.reduce((rest, closed) => rest.sub(closed), size);
  if (left.gt(0) && left.gte(quantity ?? 0)) return;
  throw new Error(
    `closePosition: of the ${size.toFixed()} held, drafts before it leave ${left.toFixed()}. Look at what is staged already.`,
  );
}

/** A close that is larger than its position would open one in the other direction. */
function assertCloseQuantityWithinPosition(contract: Contract, quantity: Decimal | undefined, positions: Position[]): void {
  const name = contract.symbol || contract.localSymbol || contract.nerithId;
  const position = positionOf(positions, contract);
  if (position === undefined) {
    throw new Error(`closePosition: no open position found for ${name}. Refresh positions before retrying.`);
  }
  const size = toDecimal(position.quantity).abs();
  if (quantity === undefined || quantity.lte(size)) return;
  const advice = `Use a quantity no greater than ${size.toFixed()}, or omit qty to close the full position.`;
  throw new Error(`closePosition: quantity ${quantity.toFixed()} exceeds the open ${name} position size ${size.toFixed()}. ${advice}`);
}
