// How an Issue stands, and the one Session that has it. The pages load this too, so it needs nothing else.
import type { IssueAssigneeSession } from './assignee-session.ts';
import type { IssueAutomationHealth } from './automation-health.ts';

/** What keeps scheduled work from going on without the owner, as a sentence ends that begins with its name. */
export const troubleWords: Partial<Record<string, string>> = {
  failed: 'has failed',
  interrupted: 'was cut off',
  blocked: 'cannot run',
  missed: 'was missed',
} satisfies Partial<Record<IssueAutomationHealth['state'], string>>;

/** "workspace" where no exact Session has the Issue. */
export type IssueOwnerState = IssueAssigneeSession['state'] | 'workspace';

/** The health of an Issue whose Session can't go on. */
export const ownerProblems: Partial<Record<IssueOwnerState, string>> = {
  missing: 'Assigned Session does not exist. Choose an active Session or @new-each-run.',
  retired: 'Assigned Session is retired. Reassign the Issue before its next run.',
  deleted: 'Assigned Session is deleted. Reassign the Issue before its next run.',
  unbound: 'Assigned Session has no resumable runtime conversation yet.',
  workspace_missing: 'Assigned Session Workspace is unavailable. Restore it or reassign the Issue before its next run.',
};

/** Whether no run can start until the Issue is given to another Session. */
export const needsOtherSession = (health: Pick<IssueAutomationHealth, 'message'> | undefined): boolean =>
  health !== undefined && Object.values(ownerProblems).includes(health.message);
