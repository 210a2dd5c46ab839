// What became of an order or a decision is what the ledger says, whatever became of the answer.
import { errorMessage } from '@corvask/base/error-code.ts';
import { ApiError, queryClient, TRADING_UNREACHABLE } from '../api.ts';
import { commitQuery } from '../trading-queries.ts';

/** What was sent may be on its way, or carried out. */
export class UnansweredError extends Error {
  override name = 'UnansweredError';
}

/** Of orders and commits that this page has sent without an answer, by the order's name or the commit's hash. */
const unansweredErrors = new Map<string, UnansweredError>();

/** Whether trading was away. It may have taken an earlier request of the same order before. */
const isTradingAway = (error: unknown): boolean => error instanceof ApiError && error.answer['error'] === TRADING_UNREACHABLE;

/** What the owner reads above an order that he could send. */
export const sentNote = (error: unknown): string =>
  error instanceof UnansweredError ? 'Nobody knows yet whether it was sent' : 'Nothing is sent yet';

/** Whether the system has said that nothing was sent. */
const saysNothingSent = (error: unknown): boolean =>
  error instanceof ApiError && (error.status < 500 || error.answer['phase'] !== undefined || isTradingAway(error));

/**
 * Sends the commit of this hash, or the order of this name, and gives its commit. After a failure the ledger is asked: the error counts
 * only where that knows nothing of it, or where the commit is no longer the one that the owner has read.
 */
export async function sendAndFindCommit(accountId: string, name: string, send: () => Promise<{ hash: string }>): Promise<{ hash: string }> {
  try {
    return await send();
  } catch (error) {
    if (error instanceof ApiError && error.answer['code'] === 'PENDING_HASH_CONFLICT' && error.answer['busy'] !== true) throw error;
    const commit = await queryClient.fetchQuery({ ...commitQuery(accountId, name), staleTime: 0 }).catch(() => undefined);
    if (commit !== undefined) return commit;
    const earlier = unansweredErrors.get(name);
    if (earlier && isTradingAway(error)) throw earlier;
    if (saysNothingSent(error)) throw error;
    const lost = new UnansweredError(errorMessage(error));
    unansweredErrors.set(name, lost);
    throw lost;
  }
}
