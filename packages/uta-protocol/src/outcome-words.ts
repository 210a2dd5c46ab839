// What became of operations, in words.
import type { OrderEnding } from './history.ts';
import type { JsonForm } from './json-form.ts';
import type { OperationResult } from './ledger.ts';
import { plainFormats, type NumberFormats } from './number-formats.ts';
import { inOneLine } from './one-line.ts';

/** Whether an operation was refused by the ledger itself, so that it never went out. */
export const isRefusedByLedger = (error: string): boolean => error.startsWith('Not sent');
/** Whether an operation never went out, since a person, an agent, the ledger or a limit has kept it back. */
export const wasKeptBack = ({ status, error = '' }: Pick<OperationResult, 'status' | 'error'>): boolean =>
  status === 'user-rejected' || status === 'withdrawn' || isRefusedByLedger(error) || error.startsWith('[guard:');

/** Why something was refused, without the mark of the rule that did it. */
export const reasonWords = (error: string): string => inOneLine(error).replace(/^\[guard:[\w-]+\] /, '');

type Outcome = Pick<JsonForm<OperationResult>, 'action' | 'success' | 'status' | 'error' | 'filledQty' | 'filledPrice' | 'orderState'>;

/** A broker may have taken a cancellation although the order goes on, or was filled first. */
export function whyNotCancelled({ action, success, status, orderState }: Omit<Outcome, 'error'>): string | undefined {
  if (action !== 'cancelOrder' || !success) return undefined;
  if (status === 'filled') return 'too late: the order was filled before it could be cancelled';
  return status === 'submitted' && orderState ? 'not cancelled yet: the order still waits at the broker' : undefined;
}

/** What became of an operation. */
export function outcomeWords(result: Outcome & OrderEnding, { number, price }: NumberFormats = plainFormats): string {
  const { status, error, filledQty, filledPrice } = result;
  const goesOn = whyNotCancelled(result);
  if (goesOn !== undefined) return goesOn;
  const fill = Number(filledQty) > 0 && `${number(filledQty ?? '')}${filledPrice ? ` at ${price(filledPrice)}` : ''}`;
  switch (status) {
    case 'submitted':
      return 'waits at the broker';
    case 'filled':
      return fill ? `filled: ${fill}` : 'filled';
    case 'cancelled':
      if (result.isReplaced) return `goes on as the changed order${fill ? `, after it had filled ${fill}` : ''}`;
      if (result.isExpired) {
        return `ended ${fill ? `after it had filled ${fill}` : 'unfilled'} at the broker: it was valid that day only`;
      }
      return fill ? `cancelled after it had filled ${fill}` : 'cancelled';
    case 'rejected':
      if (error && isRefusedByLedger(error)) return reasonWords(error).replace(/^N/, 'n');
      return error ? `refused: ${reasonWords(error)}` : 'refused';
    case 'user-rejected':
      return 'rejected before it was sent';
    case 'withdrawn':
      return 'withdrawn by the agent before it was sent';
    case 'unknown':
      break;
  }
  return 'outcome unknown: it may have been carried out, so look at the broker before it is placed again';
}
