// What became of the decisions of the last minutes. Who has lost an answer, or was started again, finds it wherever nothing is left to do.
import { systemClock } from '@corvask/base/clock.ts';
import { authorName, repeatedWithinMs, type OperationAction } from '@corvask/uta-protocol/ledger.ts';
import type { UTAAccountSDK } from '../services/uta-client/uta-account-sdk.ts';

const decided: ReadonlySet<OperationAction> = new Set(['placeOrder', 'modifyOrder', 'closePosition', 'cancelOrder']);

/** For the agent `by`, with a symbol only what concerns it. Nothing where nothing was decided, and for the owner, who has his pages. */
export async function decidedLately(accounts: readonly UTAAccountSDK[], by: string | undefined, symbol?: string) {
  if (by === undefined) return undefined;
  const since = new Date(systemClock.now() - repeatedWithinMs).toISOString();
  const decisions = accounts.map(async (account) => {
    const commits = await account.log({ since, limit: 100, ...(symbol && { symbol }) });
    return commits.flatMap(({ hash, message, timestamp, by: author, operations }) =>
      operations.some(({ action }) => decided.has(action))
        ? { source: account.id, hash, message, by: authorName(author, by), timestamp, operations: operations.map(({ change }) => change) }
        : [],
    );
  });
  const commits = (await Promise.all(decisions)).flat();
  const note = `These are the decisions of the last ${repeatedWithinMs / 60_000} minutes. See what became of them before you place anything again.`;
  return commits.length > 0 ? { decidedLately: { note, commits } } : undefined;
}
