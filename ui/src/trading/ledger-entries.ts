import type { CommitLogEntry } from '@corvask/uta-protocol/history.ts';

const dayMs = 86_400_000;
const isFromBroker = ({ message }: CommitLogEntry) => message.startsWith('[sync] ');
/** From it on the ledger counts what changes without an order. For its owner, nothing has happened. */
const isOpening = ({ message, operations }: CommitLogEntry) => message.startsWith('[observed] ') && operations.length === 0;

/**
 * Without what the broker told of an order within a day of its commit: that says the same. What comes of a stop after weeks is news, and stays on
 * top. That an order goes on waiting is none: its owner was told what was wrong with it, for as long as that was so.
 */
export function newsIn(commits: readonly CommitLogEntry[]): CommitLogEntry[] {
  const decided = commits.filter((commit) => !isFromBroker(commit));
  return commits.flatMap((commit) => {
    if (!isFromBroker(commit)) return isOpening(commit) ? [] : commit;
    const sameDay = decided.filter(({ timestamp }) => Date.parse(commit.timestamp) - Date.parse(timestamp) < dayMs);
    const told = new Set(sameDay.flatMap(({ operations }) => operations.map(({ orderId }) => orderId)));
    const operations = commit.operations.filter(({ orderId, status }) => status !== 'submitted' && !(orderId && told.has(orderId)));
    return operations.length > 0 ? { ...commit, operations } : [];
  });
}
