// Who works in a workspace: its Sessions, whether each can go on, and what it did last.
import { filledMembers } from '@corvask/base/filled-members.ts';
import type { HeadlessTaskRecord } from '../headless/task-registry.ts';
import { issueAssigneeResumeId } from '../issues/issue-assignee.ts';
import type { IssueRecord } from '../issues/issue-document.ts';
import type { SessionRecord } from '../session-record.ts';
import { sessionPreferredTitle } from '../session-registry.ts';
import { projectPublicSessionRuntime } from '../launch/session-runtime-binding.ts';
import { resumeObstacle, type ResumeIdentityRecord } from './resume-registry.ts';
import { projectSessionPresentationTitle, type IssueTitles } from './session-title.ts';

/**
 * The lookups are asked synchronously while the directory is built, so they must answer from data
 * already at hand. Leaving out an optional one just drops its member from the entries.
 */
export interface SessionDirectoryInputs {
  workspace: { id: string; tag: string };
  identities: readonly ResumeIdentityRecord[];
  latestExecutionFor: (resumeId: string) => HeadlessTaskRecord | null | undefined;
  /**
   * Also wanted for headless Sessions, since the presentation title is worked out only where a
   * record exists.
   */
  interactiveFor: (resumeId: string) => SessionRecord | undefined;
  /** Whether something runs in the Session, or is about to. */
  isActive: (resumeId: string) => boolean;
  rosterVisibilityFor?: (resumeId: string) => 'hidden' | undefined;
  issueAttachedFor?: (resumeId: string) => boolean;
  issueTitleFor?: IssueTitles | undefined;
}

/**
 * Derived from the builder, so a member added to an entry reaches the users of these types without
 * a second declaration.
 */
export type SessionDirectory = ReturnType<typeof buildWorkspaceSessionDirectory>;
export type SessionDirectoryEntry = SessionDirectory['sessions'][number];

/**
 * Copies id and tag one by one, which keeps other members of a workspace object out of the result.
 */
export const buildWorkspaceSessionDirectory = ({ workspace: { id, tag }, identities, ...lookups }: SessionDirectoryInputs) => ({
  workspace: { id, tag },
  sessions: identities.map((identity) => entryOf(identity, lookups)),
});

/**
 * Picks members by name instead of spreading the identity, so that its agentSessionId stays
 * inside. Optional members are left out rather than set to undefined or false: a condition that
 * fails spreads nothing.
 */
function entryOf(identity: ResumeIdentityRecord, lookups: Omit<SessionDirectoryInputs, 'workspace' | 'identities'>) {
  const { resumeId, agent, createdAt, updatedAt, successorResumeId, presence, displayName, runtimeBinding } = identity;
  const createdBy = identity.metadata?.createdBy;
  // A lifecycle other than 'retired' is reported as 'active'. Retirement also forces active to
  // false, without asking isActive.
  const isRetired = identity.lifecycle === 'retired';
  const latestExecution = lookups.latestExecutionFor(resumeId);
  const record = lookups.interactiveFor(resumeId);
  const title = record && projectSessionPresentationTitle({ record, createdBy, latestExecution, issueTitleFor: lookups.issueTitleFor });
  return {
    resumeId,
    agent,
    createdAt,
    updatedAt,
    lifecycle: isRetired ? ('retired' as const) : ('active' as const),
    ...filledMembers({ successorResumeId, presence, displayName, createdBy, presentationTitle: title }),
    resumable: resumeObstacle(identity) === undefined,
    active: !isRetired && lookups.isActive(resumeId),
    ...(lookups.rosterVisibilityFor?.(resumeId) === 'hidden' && { rosterVisibility: 'hidden' as const }),
    ...(lookups.issueAttachedFor?.(resumeId) && { issueAttached: true as const }),
    ...(runtimeBinding && { runtime: projectPublicSessionRuntime(runtimeBinding) }),
    ...(latestExecution && { latestExecution: executionOf(latestExecution) }),
    ...(record && record.surface !== 'headless' && { interactive: interactiveOf(record) }),
  };
}

/**
 * Leaves the prompt behind. issueId is there only if an Issue triggered the run.
 */
function executionOf({ taskId, status, startedAt, finishedAt, durationMs, trigger, output }: HeadlessTaskRecord) {
  return {
    taskId,
    status,
    startedAt,
    ...filledMembers({ finishedAt, durationMs, issueId: trigger?.issueId, assistantPreview: output?.assistantPreview }),
  };
}

/**
 * A title that is missing or empty is omitted, so readers can fall back on the name.
 */
function interactiveOf(record: SessionRecord) {
  const title = sessionPreferredTitle(record);
  return { name: record.name, ...(title && { title }), state: record.state, lastActiveAt: record.lastActiveAt };
}

const assigneesOf = (issues: readonly Pick<IssueRecord, 'assignee'>[]): string[] =>
  issues.flatMap(({ assignee }) => issueAssigneeResumeId(assignee) ?? []);

type Run = Pick<HeadlessTaskRecord, 'resumeId' | 'trigger'>;

/** The Sessions that an Issue belongs to or that work on one now. */
export function issueRosterAttachments({
  issues,
  runningExecutions,
}: {
  issues: readonly IssueRecord[];
  runningExecutions: readonly Run[];
}): Set<string> {
  const issueIds = new Set(issues.map(({ id }) => id));
  // Compares Issue ids alone, neither the trigger's workspace nor the run's status. The caller
  // must therefore pass only runs of this workspace that are still going.
  const working = runningExecutions.filter(({ trigger }) => trigger !== undefined && issueIds.has(trigger.issueId));
  // The Set lists a Session once even if it is assigned to one Issue and works on another.
  // Assignees come first, then the working Sessions.
  return new Set([...assigneesOf(issues), ...working.map(({ resumeId }) => resumeId)]);
}
