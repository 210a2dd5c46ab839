// Finds the Session that has called a tool or has written an Inbox entry.
import type { CallerProofs } from '../core/caller-proof.ts';
import { toSafeInboxOrigin, type InboxOrigin } from '../core/inbox-origin.ts';
import type { InboxEntry } from '../core/inbox-store.ts';
import type { HeadlessTaskRegistry } from './headless/task-registry.ts';
import { resumeIdFromSignature, sessionSignature } from './issues/issue-assignee.ts';
import type { SessionRegistry } from './session-registry.ts';

export interface CallerRecords {
  headlessTasks: Pick<HeadlessTaskRegistry, 'get'>;
  sessionRegistry: Pick<SessionRegistry, 'get'>;
}

export interface CallerClaim {
  run: string | undefined;
  /** The id of a Session record. */
  session: string | undefined;
  proof: string | undefined;
}

/** The name that ledgers and other agents know a caller by; one that is no Session is somebody. */
export const agentName = (resumeId: string | undefined, workspaceId: string): string =>
  `${resumeId ? sessionSignature(resumeId) : 'somebody'} in ${workspaceId}`;

/** The Session that such a name means, if it is one. */
export const resumeIdOfAgent = (name: string): string | undefined => resumeIdFromSignature(name.split(' in ')[0] ?? '');

/** Undefined for an unknown caller: its call runs all the same, but unsigned. A run counts before a Session. */
export function originOfCall(
  { run = '', session = '', proof = '' }: CallerClaim,
  workspaceId: string,
  { headlessTasks, sessionRegistry }: CallerRecords,
  proofs: Pick<CallerProofs, 'verifies'>,
): InboxOrigin | undefined {
  const task = proofs.verifies('run', run, proof) ? headlessTasks.get(run) : null;
  if (task !== null) {
    const { taskId: runId, resumeId, agent, trigger } = task;
    return {
      kind: 'headless',
      runId,
      resumeId,
      agent,
      ...(trigger && { issueId: trigger.issueId, issueWorkspaceId: trigger.workspaceId }),
    };
  }
  const record = proofs.verifies('session', session, proof) ? sessionRegistry.get(workspaceId, session) : undefined;
  return record && { kind: 'interactive', sessionId: record.id, resumeId: record.resumeId, agent: record.agent };
}

/** What may be shown of an entry's origin, with its Session where the entry itself does not name it. */
export function resolveInboxOrigin(
  { workspaceId, origin: stored }: Pick<InboxEntry, 'workspaceId' | 'origin'>,
  { headlessTasks, sessionRegistry }: CallerRecords,
): InboxOrigin | undefined {
  const origin = toSafeInboxOrigin(stored);
  if (origin === undefined || origin.resumeId) return origin;
  const { kind, runId, sessionId: recordId } = origin;
  const session =
    (kind === 'headless' && runId && headlessTasks.get(runId)) ||
    (kind === 'interactive' && recordId && sessionRegistry.get(workspaceId, recordId));
  return session ? { ...origin, resumeId: session.resumeId } : origin;
}
