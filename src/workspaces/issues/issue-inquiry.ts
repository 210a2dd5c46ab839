// Whom a question about an Issue goes to.
import type { ConversationTarget } from '../conversation.ts';
import type { HeadlessTaskRegistry } from '../headless/task-registry.ts';
import { issueAssigneeResumeId } from './issue-assignee.ts';
import type { IssueDetail } from './issue-detail.ts';

export const inquiryRelations = ['creator', 'owner', 'run'] as const;

export interface IssueInquiry {
  workspaceId: string;
  relation: (typeof inquiryRelations)[number];
  /** Of the run that is asked about, however old it is. */
  runId?: string | undefined;
}

export function issueInquiryTarget(
  { issue }: Pick<IssueDetail, 'issue'>,
  { workspaceId, relation, runId = '' }: IssueInquiry,
  headlessTasks: Pick<HeadlessTaskRegistry, 'get'>,
): ConversationTarget | 'run_not_found' | 'no_stable_owner' {
  if (relation === 'creator') return { kind: 'issue', workspaceId, issueId: issue.id, action: 'created' };
  if (relation === 'run') {
    const run = headlessTasks.get(runId);
    const isOfIssue = run?.trigger?.workspaceId === workspaceId && run.trigger.issueId === issue.id;
    return isOfIssue ? { kind: 'resume', resumeId: run.resumeId } : 'run_not_found';
  }
  const resumeId = issueAssigneeResumeId(issue.assignee);
  return resumeId === undefined ? 'no_stable_owner' : { kind: 'resume', resumeId };
}
