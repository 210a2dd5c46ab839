// Whose the drafts and the waiting commit of an account are: agents commit, send and drop only their own, the owner any.
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import { awaitsDecision, type WalletStatus } from '@corvask/uta-protocol/ledger.ts';

type Status = JsonForm<WalletStatus>;

/** Whether the caller, as `ToolCallOptions` name him, has something to commit or, once that is done, to send. */
export const hasStaged = ({ staged, stagedBy, pendingHash, pendingBy }: Status, by: string | undefined): boolean =>
  staged.length > 0 && (by === undefined || (pendingHash === null ? stagedBy?.includes(by) === true : pendingBy === by));

export const authorName = (author: string | null | undefined, by: string | undefined): string =>
  author === by ? 'you' : (author ?? 'the owner');

/** Tells an agent how many of its drafts are only set aside until the waiting commit is decided, so that it doesn't place them again. */
export function ownSetAsideDraftsNotice({ asideBy = [] }: Status, by: string | undefined): string | undefined {
  const count = asideBy.filter((author) => (author ?? undefined) === by).length;
  if (count === 0) return undefined;
  return count === 1
    ? 'Your 1 draft is kept and comes back after that decision. Do not place it again.'
    : `Your ${count} drafts are kept and come back after that decision. Do not place them again.`;
}

/** For a caller who has nothing to commit or to take back: the drafts or the commit of other agents. */
export function othersWorkNotice(status: Status, by: string | undefined): { others?: string } {
  if (status.pendingHash !== null) return { others: pendingNotice(status, by) };
  if (status.staged.length === 0) return {};
  const authors = status.stagedBy?.map((author) => authorName(author, by)).join(', ');
  return { others: `Drafts by ${authors} stay as they are: only who has staged them can commit or drop them.` };
}

/** Says which commit blocks the account, and who can decide on it. */
export function pendingNotice(status: Status, by: string | undefined): string {
  const { pendingMessage, pendingBy, pendingSince } = status;
  if (!awaitsDecision(status))
    return `The commit ${JSON.stringify(pendingMessage)} is on its way to the broker. Look at tradingStatus in some seconds.`;
  const whose = `A commit is awaiting approval: ${JSON.stringify(pendingMessage)}, by ${authorName(pendingBy, by)}, ${pendingSince}.`;
  const isOwn = by === undefined || pendingBy === by;
  const rights = isOwn ? 'You can take it back with `nerith-uta git reject --source ACCOUNT`.' : 'Nobody else may send, change or drop it.';
  return [whose, 'The owner decides; tell him.', rights, ownSetAsideDraftsNotice(status, by)].filter(Boolean).join(' ');
}
