import { isRecord, membersOf } from '@corvask/base/is-record.ts';
import type { OpenOrder, OrderLeg } from '@corvask/uta-protocol/broker.ts';
import { decimalIfSet } from '@corvask/uta-protocol/holding.ts';
import type { OperationAction, OperationResult } from '@corvask/uta-protocol/ledger.ts';
import { throughJson } from './commit-record.ts';

/** What an order has come to, by what the broker calls its end. */
export const finalStatusByBrokerStatus: Record<string, 'filled' | 'cancelled' | 'rejected'> = {
  Filled: 'filled',
  Cancelled: 'cancelled',
  Inactive: 'rejected',
};

/** Some venues take an order and then refuse it. */
export const isAccepted = ({ success, status }: OperationResult): boolean => success && status !== 'rejected';

/** Whether an order has ended at once with nothing filled, as a sale does that finds no buyer. */
export const endedUnfilled = ({ status, filledQty }: OperationResult): boolean => status === 'cancelled' && filledQty === '0';

/** Whether the broker may have the order, or an earlier copy of it, although it has said no or nothing. */
export const mayHaveArrived = ({ status, raw }: OperationResult): boolean =>
  status !== 'rejected' || (isRecord(raw) && raw['mayTurnUp'] === true);

/** Whether the broker was out of reach for an operation, or had no time to look at it. */
export const wasTurnedAway = ({ status, raw }: OperationResult): boolean =>
  status === 'rejected' && isRecord(raw) && (raw['retryAfterMs'] !== undefined || raw['mayTurnUp'] === true);

/** As the broker's answer names it; else not a number. */
export const retryAfterMsOf = ({ raw }: OperationResult): number => Number(membersOf(raw)['retryAfterMs']);

/** Whether an order may still wait that was to be cancelled. */
export const isUndecided = ({ status }: OperationResult): boolean => status === 'unknown' || status === 'submitted';

/** The same, or the broker had no time to cancel it. */
export const isYetToCancel = (result: OperationResult): boolean => isUndecided(result) || retryAfterMsOf(result) >= 0;

/** Of an operation that had yet to go out when the service stopped. Ledgers keep this text, and `hasNeverArrived` goes by it. */
export const unsentText = 'Not sent: the service stopped before its turn.';
/** Of an order whose answer was lost, once the broker has said often enough that it has none of that name. */
export const neverArrivedText = 'The order has not arrived at the broker';
/** The same once another order has taken its place: a stop is brought back as often as it takes. */
export const arrivedLaterText = `${neverArrivedText}, but a later one for the same has`;

/** `isUnknown`: nobody knows whether the broker has done it. */
export const failedResult = (action: OperationAction, error: string, isUnknown = false): OperationResult => ({
  action,
  success: false,
  status: isUnknown ? 'unknown' : 'rejected',
  error,
});

/** Turns what the broker (or a guard before it) answered into the result that the ledger keeps. */
export function parseOperationResult(action: OperationAction, answer: unknown): OperationResult {
  const raw = storable(answer);
  if (!isRecord(raw)) return { ...failedResult(action, 'Invalid response from trading engine'), ...(raw !== undefined && { raw }) };
  if (raw['success'] !== true) return { ...failedResult(action, toText(raw['error']) ?? 'Unknown error', raw['wasLost'] === true), raw };
  const orderState = raw['orderState'] as OpenOrder['orderState'] | undefined;
  const orderId = toText(raw['orderId']);
  const legs = legsOf(raw['legs']);
  const status = finalStatusByBrokerStatus[orderState?.status ?? ''] ?? 'submitted';
  // An order's fill counts once, so what a working one has filled so far would hide the rest.
  const filledQty = status === 'submitted' ? undefined : decimalText(raw['filledQty']);
  const filledPrice = status === 'submitted' ? undefined : decimalText(raw['filledPrice']);
  const coinFee = status === 'submitted' ? undefined : decimalText(raw['coinFee']);
  return {
    action,
    success: true,
    ...(orderId !== undefined && { orderId }),
    status,
    ...(orderState && { orderState }),
    ...(legs.length > 0 && { legs }),
    ...(filledQty !== undefined && { filledQty }),
    ...(filledPrice !== undefined && { filledPrice }),
    ...(coinFee !== undefined && { coinFee }),
    ...(typeof raw['filledAt'] === 'number' && { filledAt: raw['filledAt'] }),
    ...((raw['side'] === 'BUY' || raw['side'] === 'SELL') && { side: raw['side'] }),
    raw,
  };
}

/** A text or a number as text; nothing for an empty text or anything else. */
const toText = (value: unknown): string | undefined =>
  typeof value === 'string' && value !== '' ? value : typeof value === 'number' ? String(value) : undefined;

/** The orders that came with this one. Those without an id are left out: the ledger could not follow them. */
function legsOf(value: unknown): OrderLeg[] {
  if (!Array.isArray(value)) return [];
  return value.flatMap((leg: unknown): OrderLeg[] => {
    const orderId = isRecord(leg) ? toText(leg['orderId']) : undefined;
    return orderId === undefined ? [] : [{ ...(leg as OrderLeg), orderId }];
  });
}

/** Plain decimal text; an order that has gone out is never lost over an unreadable price. */
const decimalText = (value: unknown): string | undefined => decimalIfSet(toText(value))?.toFixed();

/** The answer as the ledger can store it. Some engines add objects that lead back to themselves: those fields are dropped. */
function storable(answer: unknown): unknown {
  try {
    return throughJson(answer);
  } catch {
    if (!isRecord(answer)) return undefined;
    const fields = Object.entries(answer).map(([name, value]) => {
      try {
        return [name, throughJson(value)] as const;
      } catch {
        return [name, undefined] as const;
      }
    });
    return Object.fromEntries(fields);
  }
}
