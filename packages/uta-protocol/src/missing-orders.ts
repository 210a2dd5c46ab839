// Whether an order of a commit still does what was planned once others before it came to nothing. The push asks that, and the owner's card foretells it.
import { Decimal } from 'decimal.js';
import { exitsInTheWay } from './close-obstacles.ts';
import {
  endingSide,
  holdingKey,
  isAtMarket,
  isHeldFor,
  isOption,
  positionOf,
  signedSize,
  unfilledQuantity,
  waitsForTrigger,
  type AnyOpenOrder,
} from './holding.ts';
import type { JsonForm } from './json-form.ts';
import type { Operation } from './ledger.ts';
import { isOpenedBefore } from './oversized-exits.ts';
import { obligationOf } from './written-options.ts';

type AnyOperation = Operation | JsonForm<Operation>;
type Positions = Parameters<typeof obligationOf>[0];
type Trade = Pick<AnyOpenOrder, 'contract' | 'order' | 'orderId'>;

interface OrderAfterOthers<Step> {
  /** What it buys or sells. */
  trade: Trade;
  /** It takes what is there. */
  isClose: boolean;
  /** Those before it that came to nothing, or won't go out. */
  failed: readonly (Step & { operation: AnyOperation })[];
  /** What was held before all of them. */
  positionsBefore: Positions;
}

/** What there is right before an order goes out. */
interface Account {
  positions: Positions;
  orders: readonly AnyOpenOrder[];
}

/** The orders on which this one counts, unless the account has what it needs all the same. */
export const ordersCountedOn = <Step>({ trade, isClose, failed, positionsBefore }: OrderAfterOthers<Step>) =>
  isClose && !isCover(positionsBefore, trade) ? [] : failed.filter(({ operation }) => brings(operation, trade, positionsBefore));

/**
 * The order without which this one must not go out. After a purchase of the same symbol, a stop would sell what wasn't bought, a call be written without
 * its shares, and one that wasn't bought back lose them: then this one `covers` that. After a short sale, its stop would buy.
 */
export function missingOrder<Step>(one: OrderAfterOthers<Step>, account: Account | undefined): { step: Step; covers: boolean } | undefined {
  const { trade, isClose, positionsBefore } = one;
  const step = ordersCountedOn(one).find(({ operation }) => !isClosedAlready(operation, positionsBefore, account?.positions));
  if (!step) return undefined;
  if (isCover(account?.positions ?? positionsBefore, trade)) return { step, covers: true };
  return isClose || (account && isFree(account, trade)) ? undefined : { step, covers: false };
}

/** Whether an operation was to bring what a trade ends, or to end what it covers. */
function brings(before: AnyOperation, { contract, order }: Trade, positionsBefore: Positions): boolean {
  if (!('contract' in before)) return false;
  const closed = positionOf(positionsBefore, before.contract);
  if (order.action === 'BUY') {
    const isStop = waitsForTrigger(order.orderType);
    const mayEndShort = isStop || positionOf(positionsBefore, contract)?.side !== 'long';
    // A close brings nothing to buy back, but where its position is gone, a stop may have been for the rest of a short one.
    const mayLeaveShort = before.action === 'placeOrder' ? before.order.action === 'SELL' : isStop && !closed;
    return mayLeaveShort && contract.secType !== 'CRYPTO' && mayEndShort && holdingKey(before.contract) === holdingKey(contract);
  }
  const side = before.action === 'placeOrder' ? before.order.action : closed && endingSide(closed); // of what is gone it may have been either
  return side !== 'SELL' && before.contract.symbol === contract.symbol;
}

/**
 * Whether a close had nothing left to do: the account is as it was to leave it. An option that is gone may have taken the shares with it which the next one
 * of a roll needs.
 */
export function isClosedAlready(before: AnyOperation, positionsBefore: Positions, positions: Positions = positionsBefore): boolean {
  if (before.action !== 'closePosition' || before.quantity !== undefined || isOption(before.contract)) return false;
  const closed = positionOf(positionsBefore, before.contract);
  return !closed || positionOf(positions, before.contract)?.side !== closed.side;
}

/** Whether so much is there, or will be by then, and no other order is to end it, unless this one does so at once. */
function isFree({ positions, orders }: Account, { contract, order, orderId }: Trade): boolean {
  const position = positionOf(positions, contract);
  const changed = orders.find((one) => one.orderId && one.orderId === orderId);
  // The broker tells with which others a changed one ends, and the ledger doesn't.
  const listed = changed ? { ...changed.order, totalQuantity: order.totalQuantity ?? '0' } : order;
  const others = orders.filter((one) => one !== changed);
  const isThere = isHeldFor(order, position) || isOpenedBefore({ contract, order: listed }, { position, openOrders: others });
  return isThere && (isAtMarket(order) || exitsInTheWay(others, { contract, order: listed }, position).length === 0);
}

/** Whether written options would be without cover once this is sold. */
function isCover(positions: Positions, { contract, order }: Trade): boolean {
  const position = positionOf(positions, contract);
  if (position?.side !== 'long' || order.action !== 'SELL') return false;
  const rest = { ...position, quantity: Decimal.max(0, signedSize(position).sub(unfilledQuantity(order))) };
  const then = positions.map((one) => (one === position ? rest : one));
  const quantityOf = (held: Positions, right: 'C' | 'P') => obligationOf(held, position.contract.symbol, right).quantity;
  return (['C', 'P'] as const).some((right) => quantityOf(then, right).gt(quantityOf(positions, right)));
}
