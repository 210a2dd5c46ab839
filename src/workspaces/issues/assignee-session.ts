import { projectPublicSessionRuntime, type PublicSessionRuntime } from '../launch/session-runtime-binding.ts';
import { resumeObstacle, type ResumeIdentityRecord } from '../sessions/resume-registry.ts';
import { issueAssigneeResumeId } from './issue-assignee.ts';

/** The Session that an Issue is assigned to, as the owner sees it. */
export interface IssueAssigneeSession {
  resumeId: string;
  /** "unbound" until the agent's own conversation is known, without which the Session cannot go on. */
  state: 'ready' | 'unbound' | 'missing' | 'retired' | 'deleted' | 'workspace_missing';
  workspace?: { id: string; tag: string };
  agent?: string;
  displayName?: string;
  createdAt?: number;
  updatedAt?: number;
  active: boolean;
  runtime?: PublicSessionRuntime;
}

/** The fields of a resume identity that are used here. */
export type AssigneeIdentity = Pick<
  ResumeIdentityRecord,
  'resumeId' | 'wsId' | 'agent' | 'createdAt' | 'updatedAt' | 'lifecycle' | 'presence' | 'agentSessionId' | 'displayName' | 'runtimeBinding'
>;

/** Undefined for an Issue that is not assigned to one exact Session. */
export function projectIssueAssigneeSession({
  assignee,
  identity,
  workspace,
  isActive,
}: {
  assignee: string;
  identity?: AssigneeIdentity | undefined;
  /** Of the identity. */
  workspace?: { id: string; tag: string } | undefined;
  /** Whether something runs in the Session, or is about to. */
  isActive: boolean;
}): IssueAssigneeSession | undefined {
  const resumeId = issueAssigneeResumeId(assignee);
  if (resumeId === undefined) return undefined;
  if (identity?.resumeId !== resumeId) return { resumeId, state: 'missing', active: false };
  const home = workspace?.id === identity.wsId ? workspace : undefined;
  const state = stateOf(identity, home !== undefined);
  const { agent, displayName, createdAt, updatedAt, runtimeBinding } = identity;
  return {
    resumeId,
    state,
    ...(home && { workspace: { id: home.id, tag: home.tag } }),
    agent,
    ...(displayName && { displayName }),
    createdAt,
    updatedAt,
    active: state === 'ready' && isActive,
    ...(runtimeBinding && { runtime: projectPublicSessionRuntime(runtimeBinding) }),
  };
}

function stateOf(identity: AssigneeIdentity, hasWorkspace: boolean): IssueAssigneeSession['state'] {
  const obstacle = resumeObstacle(identity);
  if (obstacle === 'retired' || obstacle === 'deleted') return obstacle;
  if (!hasWorkspace) return 'workspace_missing';
  return obstacle === undefined ? 'ready' : 'unbound';
}
