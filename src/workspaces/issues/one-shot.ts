import { computeNextRun } from '../../core/schedule.ts';
import { updateIssueFields, type UpdatedIssue } from './issue-changes.ts';
import { isTerminalStatus } from './issue-document.ts';

/** Marks an Issue as done that is scheduled for one moment, unless that is still to come since its run began. */
export const completeOneShotIssue = (workspaceDir: string, issueId: string, runStartedAt: number): Promise<UpdatedIssue> =>
  updateIssueFields(
    workspaceDir,
    issueId,
    { status: 'done' },
    { expected: ({ when, status }) => when?.kind === 'at' && !isTerminalStatus(status) && computeNextRun(when, runStartedAt) === null },
  );
