// What the owner reads of the positions that operations end and of the options that they write, to be compared with what is so when they go out.
import { Decimal } from 'decimal.js';
import type { AccountReadings, JsonOperation } from './account-readings.ts';
import { unfilledSumOfGroups } from './exits.ts';
import {
  decimalIfSet,
  isOption,
  positionOf,
  signedSize,
  sizeToEnd,
  unfilledQuantity,
  waitsForTrigger,
  type HeldPosition,
  type WaitingOrder,
} from './holding.ts';
import { positionsAfterFill, resultingOrderOf } from './situation.ts';
import { obligationOf } from './written-options.ts';

/**
 * A change as the order that it makes: a sale that waits far off may go out at once by it. A stop goes on waiting, and protects, and what is
 * only made smaller sells no more than before.
 */
export function changeAsPlacement(operation: JsonOperation, orders: readonly WaitingOrder[]): JsonOperation {
  if (operation.action !== 'modifyOrder') return operation;
  const made = resultingOrderOf(
    operation,
    orders.find(({ orderId }) => orderId === operation.orderId),
  );
  const { totalQuantity: _, ...terms } = operation.changes;
  const maySellMore = made && !waitsForTrigger(made.order.orderType) && (made.addsQuantity || Object.keys(terms).length > 0);
  return maySellMore ? { action: 'placeOrder', contract: made.contract, order: made.order } : operation;
}

/**
 * Which positions the operations end, whole or in part, and how much the options that they write leave without cover, as a text. When
 * `endsOthersThanRead` by the time they are sent, the owner has to decide anew: a close without a quantity takes all that is held by then, one with
 * a quantity buys where the position has turned round, and a sale opens a short position where a stop has sold the shares before it, or so many that
 * they no longer do for all sales together. Coins are never short. Undefined while the positions aren't known.
 */
export function endedPositionsTextOf(
  operations: readonly JsonOperation[],
  positions: AccountReadings['positions'],
  changedOrders: readonly WaitingOrder[] = [],
): string | undefined {
  const closes = operations.filter((operation) => operation.action === 'closePosition');
  const placements = operations.map((operation) => changeAsPlacement(operation, changedOrders));
  const orders = placements.flatMap((one) => (one.action === 'placeOrder' && one.contract.secType !== 'CRYPTO' ? [one] : []));
  if (positions.state !== 'there') return closes.length > 0 || orders.some(({ order }) => order.action === 'SELL') ? undefined : '';
  const sizeOf = (contract: HeldPosition['contract']) => signedSize(positionOf(positions.value, contract));
  const ending = orders.filter(({ contract, order }) => sizeToEnd(positionOf(positions.value, contract), order).gt(0));
  /** What turns a position round opens the more, the less is held by then. */
  const whatIsLeft = ({ contract, order }: (typeof orders)[number]) => {
    const size = sizeOf(contract).abs();
    const together = ending.filter((one) => one.contract.nerithId === contract.nerithId && one.order.action === order.action);
    return unfilledQuantity(order).gt(size) ? `>${size.toFixed()}` : unfilledSumOfGroups(together).gt(size) ? '+' : '';
  };
  return [
    ...closes.map(({ contract, quantity }) => {
      const size = sizeOf(contract);
      const closed = quantity === undefined ? size : Decimal.min(size.abs(), quantity).mul(Decimal.sign(size));
      return `${contract.nerithId} ${closed.toFixed()}`;
    }),
    ...ending.map((one) => `${one.contract.nerithId} ${one.order.action}${whatIsLeft(one)}`),
    ...uncoveredTexts(orders, positions.value),
  ].join();
}

/** Nothing that the same operations buy counts as cover: it may have to wait for its price. */
function uncoveredTexts(orders: readonly Pick<WaitingOrder, 'contract' | 'order'>[], positions: readonly HeldPosition[]): string[] {
  const written = orders.filter(
    ({ contract, order }) =>
      isOption(contract) && order.action === 'SELL' && unfilledQuantity(order).gt(signedSize(positionOf(positions, contract))),
  );
  const heldThen = written.reduce(positionsAfterFill, [...positions]);
  return written.map(({ contract: { symbol, right } }) => {
    const kind = right.startsWith('P') ? 'P' : 'C';
    return `${writtenMark}${symbol} ${kind} ${obligationOf(heldThen, symbol, kind).quantity.toFixed()}`;
  });
}

/** No instrument's `nerithId` begins so. */
const writtenMark = 'written ';

/**
 * Whether an order can only end what is held, by the text of what its owner has read. It goes past a commit that he has yet to decide on: a proposal that
 * waits all day must not keep a position without its stop. Coins are never short.
 */
export const isWayOut = (operation: JsonOperation, endedPositionsText = ''): boolean =>
  operation.action !== 'placeOrder' ||
  (operation.contract.secType === 'CRYPTO' ? operation.order.action === 'SELL' : / (?:BUY|SELL)$/.test(endedPositionsText));

/**
 * Whether operations end other positions by now than their owner has read, or write options with less cover, by the texts of both. Less of the same is
 * no other: while an order fills bit by bit, he must get out all the same.
 */
export function endsOthersThanRead(now: string, read: string): boolean {
  const [{ ended, written }, readEntries] = [entriesOf(now), entriesOf(read)];
  const isUncovered = ([id, size]: string[]) =>
    !readEntries.written.some(([readId, readSize]) => id === readId && Number(size) <= Number(readSize));
  return (
    written.some(isUncovered) ||
    (readEntries.ended.length > 0 &&
      (ended.length !== readEntries.ended.length || !ended.every((entry, index) => isPartOf(entry, readEntries.ended[index]))))
  );
}

function entriesOf(text: string): Record<'ended' | 'written', string[][]> {
  const { ended = [], written = [] } = Object.groupBy(text.split(',').filter(Boolean), (entry) =>
    entry.startsWith(writtenMark) ? 'written' : 'ended',
  );
  return { ended: ended.map(partsOf), written: written.map(partsOf) };
}

const partsOf = (entry: string): string[] => entry.split(/ (?=\S*$)/);

function isPartOf([id, size = '']: string[], [readId, readSize = '']: string[] = []): boolean {
  const part = decimalIfSet(size)?.div(decimalIfSet(readSize) ?? 0);
  // More may be held by now, which does for all sales.
  const isSame = size === readSize || `${size}+` === readSize || readSize.startsWith(`${size}>`);
  return id === readId && (isSame || (part?.gt(0) === true && part.lte(1)));
}
