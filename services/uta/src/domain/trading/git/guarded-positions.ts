// Orders that end a position or guard it: when one of them takes the place of another, none of the two may leave the position alone.
import { holdingOf } from '@corvask/uta-protocol/holding.ts';
import type { GitState, Operation, OperationResult, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { closeSide } from './fills.ts';
import type { OrderIndex } from './order-index.ts';

/** Some venues take an order and then refuse it. */
export const isAccepted = ({ success, status }: OperationResult): boolean => success && status !== 'rejected';

/** The holding that each operation ends or guards, if it does. */
export const guardedBy = (
  operations: readonly (Operation | Operation<WireOrder>)[],
  orders: Pick<OrderIndex, 'placed'>,
  before: GitState,
): (string | undefined)[] =>
  operations.map((operation) => {
    const trade = 'orderId' in operation ? orders.placed(operation.orderId) : operation;
    if (trade === undefined || !('contract' in trade)) return undefined;
    const isOpening = 'order' in trade && trade.order.action !== closeSide(trade.contract, before);
    return isOpening ? undefined : holdingOf(trade.contract);
  });

/** Why an order is not cancelled after this one, which was to take its place. */
export const keptGuard = ({ status }: OperationResult): string =>
  status === 'unknown'
    ? 'Not sent: nobody knows yet whether an order before it, which was to guard or end the same position, was taken. So the old one stays; see whether both wait, and cancel one.'
    : 'Not sent: an order before it, which was to guard or end the same position, was not taken. So the old one stays; cancel it by itself if it is to go.';

const lostGuard = 'The order that was cancelled before it guards the position no more: see whether another one does';

/** Says so where an order did not get to the broker, and the one that it was to replace is gone. */
export const withLostGuards = (results: readonly OperationResult[], guarded: readonly (string | undefined)[]): OperationResult[] =>
  results.map((result, index) => {
    const isGone = ({ action, status }: OperationResult, earlier: number) =>
      earlier < index && guarded[earlier] === guarded[index] && action === 'cancelOrder' && status === 'cancelled';
    if (guarded[index] === undefined || result.action === 'cancelOrder' || isAccepted(result) || !results.some(isGone)) return result;
    return { ...result, error: `${result.error?.replace(/\.$/, '') ?? 'Refused'}. ${lostGuard}` };
  });
