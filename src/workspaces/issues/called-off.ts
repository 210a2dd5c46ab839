// What waits for its agent can wait for days, and the owner may have decided otherwise meanwhile.
import { isDeepStrictEqual } from 'node:util';
import { CodedError } from '@corvask/base/error-code.ts';
import type { IssueRecord } from './issue-document.ts';
import { readStoredIssue } from './issue-file.ts';

/** Says of work that waits for its agent that it isn't wanted any more. */
export class CalledOffError extends CodedError<'called_off'> {
  override name = 'CalledOffError';
  /** `change` is what has happened meanwhile. */
  constructor(change: string) {
    super('called_off', `This waited for its agent, and ${change} meanwhile. Ask again if it still counts.`);
  }
}

/** The Issue as its file says now, undefined once it is gone. Throws while it can't be read: it may be half saved. */
async function presentIssue(dir: string, id: string): Promise<IssueRecord | undefined> {
  const stored = await readStoredIssue(dir, id);
  if (!stored.ok && stored.reason !== 'not_found') throw new Error(stored.error);
  return stored.ok ? stored.issue : undefined;
}

/** Calls off the answer to a comment once another agent does the Issue, or nobody: "sell half" must not be done by two. */
export async function assertSameAgent(dir: string, { id, status, assignee, connectorDesk }: IssueRecord): Promise<void> {
  const now = await presentIssue(dir, id);
  const isCanceled = now === undefined || (now.status === 'canceled' && status !== 'canceled');
  if (!isCanceled && now.assignee === assignee && now.connectorDesk === connectorDesk) return;
  throw new CalledOffError(isCanceled ? 'the Issue was canceled' : 'the Issue was given to another one');
}

/** Calls off a run of an Issue that says something else by now. */
export async function assertSameIssue(dir: string, issue: IssueRecord): Promise<void> {
  if (isDeepStrictEqual(await presentIssue(dir, issue.id), issue)) return;
  throw new CalledOffError('the Issue was changed');
}
