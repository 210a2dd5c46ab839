import type { AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import type { HeadlessTaskRegistry } from '../../workspaces/headless/task-registry.ts';
import type { IssueChangeTracker } from '../../workspaces/issues/issue-change-tracker.ts';
import type { WorkspaceOperationGuard } from '../../workspaces/lifecycle/operation-guard.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../../workspaces/lifecycle/workspace-registry.ts';
import type { WorkspaceService } from '../../workspaces/service/workspace-service.ts';
import type { SessionRegistry } from '../../workspaces/session-registry.ts';
import type { ExecutionOrigin } from '../../workspaces/sessions/execution.ts';
import type { ResumeRegistry } from '../../workspaces/sessions/resume-registry.ts';
import type { TerminalSpawnContext } from '../../workspaces/terminal/session-pool.ts';

/** What the Session routes use of the workspace service. */
export interface SessionService extends Pick<
  WorkspaceService,
  | 'managerWorkspace'
  | 'resolveRuntimeWorkspace'
  | 'replaceSessionRuntime'
  | 'isResumeActive'
  | 'claimResume'
  | 'claimUnusedSession'
  | 'releaseResume'
  | 'setSessionPresence'
  | 'setSessionDisplayName'
  | 'deleteSessionPresence'
  | 'resolveDefaultAgentId'
  | 'resolveOrCreateChatWorkspace'
  | 'refreshSessionTitles'
  | 'recordAgentRuntime'
  | 'conversations'
  | 'sessionStart'
> {
  config: Pick<WorkspaceService['config'], 'launcherRepoRoot'>;
  registry: Pick<WorkspaceRegistry, 'get' | 'list'>;
  operationGuard: Pick<WorkspaceOperationGuard, 'acquireForStart' | 'current'>;
  sessionRegistry: Pick<SessionRegistry, 'get' | 'findById' | 'findByResumeId' | 'pageOf' | 'running' | 'update'>;
  resumeRegistry: Pick<ResumeRegistry, 'get' | 'ensure'>;
  headlessTasks: Pick<HeadlessTaskRegistry, 'get' | 'latestForResumeId'>;
  adapters: Pick<AdapterRegistry, 'get'>;
  scrollbackStore: Pick<WorkspaceService['scrollbackStore'], 'dump' | 'read' | 'remove'>;
  recentMessages: Pick<WorkspaceService['recentMessages'], 'read' | 'remove'>;
  pool: { get(recordId: string): { pid: number; startedAt: number; dumpReplayBuffer(): Uint8Array } | undefined };
  web: Pick<WorkspaceService['web'], 'get' | 'requests' | 'prompt' | 'respond' | 'abort'>;
  executions: Pick<WorkspaceService['executions'], 'current' | 'openWebSession' | 'stop' | 'resumeIdsAtWork'> & {
    openTerminal(wsId: string, context: TerminalSpawnContext, origin: ExecutionOrigin): Promise<{ pid: number; startedAt: number }>;
    takeovers: { isHandingOff(resumeId: string): boolean };
  };
  issueTracker: Pick<IssueChangeTracker, 'titleOf'>;
  publicMeta(workspace: WorkspaceMeta): Promise<object>;
}
