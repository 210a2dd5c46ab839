import type { AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import type { WorkspaceServiceConfig } from '../../workspaces/config.ts';
import type { HeadlessTaskRegistry } from '../../workspaces/headless-task-registry.ts';
import type { WorkspaceResolution } from '../../workspaces/lifecycle/default-workspaces.ts';
import type { WorkspaceOperationGuard } from '../../workspaces/lifecycle/operation-guard.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../../workspaces/lifecycle/workspace-registry.ts';
import type { WebLaunchOptions } from '../../workspaces/service/interactive.ts';
import type { ReplaceSessionRuntime } from '../../workspaces/service/session-runtime.ts';
import type { SessionRecord } from '../../workspaces/session-record.ts';
import type { SessionRegistry } from '../../workspaces/session-registry.ts';
import type { ExecutionOrigin } from '../../workspaces/sessions/execution.ts';
import type { ResumeIdentityRecord, ResumeRegistry, SessionPresence } from '../../workspaces/sessions/resume-registry.ts';
import type { ProductSessionCoordinator } from '../../workspaces/sessions/session-coordinator.ts';
import type { TerminalSpawnContext } from '../../workspaces/terminal/session-pool.ts';
import type { WebSessionSnapshot } from '../../workspaces/web-session/web-transport.ts';

interface SessionOfWorkspace {
  wsId: string;
  resumeId: string;
}

/** What the Session routes use of the workspace service. */
export interface SessionService {
  config: Pick<WorkspaceServiceConfig, 'launcherRepoRoot'>;
  registry: Pick<WorkspaceRegistry, 'get' | 'list'>;
  managerWorkspace: WorkspaceMeta;
  /** Of active workspaces and of that in which the Workspace Manager runs. */
  resolveRuntimeWorkspace(id: string): WorkspaceMeta | undefined;
  operationGuard: Pick<WorkspaceOperationGuard, 'acquire' | 'acquireWhenAvailable' | 'current'>;
  sessionRegistry: Pick<SessionRegistry, 'get' | 'findByResumeId' | 'listFor' | 'update'>;
  sessionCoordinator: Pick<ProductSessionCoordinator, 'ensure'>;
  resumeRegistry: Pick<ResumeRegistry, 'get' | 'ensure'>;
  replaceSessionRuntime: ReplaceSessionRuntime;
  headlessTasks: Pick<HeadlessTaskRegistry, 'get' | 'latestForResumeId'>;
  adapters: Pick<AdapterRegistry, 'get'>;
  scrollbackStore: {
    /** Gives the file's name, to be kept in the Session's record. */
    dump(wsId: string, recordId: string, bytes: Uint8Array): Promise<string>;
    read(file: string): Promise<Uint8Array | undefined>;
    remove(file: string): Promise<void>;
  };
  pool: { get(recordId: string): { pid: number; startedAt: number; dumpReplayBuffer(): Uint8Array } | undefined };
  web: {
    get(recordId: string): WebSessionSnapshot | null;
    prompt(recordId: string, message: string): Promise<WebSessionSnapshot>;
    respond(recordId: string, requestId: string, optionId: string, text?: string): Promise<WebSessionSnapshot>;
    abort(recordId: string): Promise<WebSessionSnapshot>;
  };
  executions: {
    terminal(wsId: string, context: TerminalSpawnContext, origin: ExecutionOrigin): Promise<{ pid: number; startedAt: number }>;
    web(workspace: WorkspaceMeta, record: SessionRecord, origin: ExecutionOrigin, options?: WebLaunchOptions): Promise<WebSessionSnapshot>;
    /** Gives whether something ran. */
    stop(resumeId: string, reason: string): Promise<boolean>;
    takeovers: { isHandingOff(resumeId: string): boolean };
  };
  isResumeActive(resumeId: string): boolean;
  claimResume(resumeId: string): boolean;
  releaseResume(resumeId: string): void;
  setSessionPresence(change: SessionOfWorkspace & { presence: SessionPresence }): Promise<ResumeIdentityRecord>;
  setSessionDisplayName(change: SessionOfWorkspace & { displayName: string | undefined }): Promise<ResumeIdentityRecord>;
  deleteSessionPresence(session: SessionOfWorkspace): Promise<ResumeIdentityRecord>;
  resolveDefaultAgentId(workspace: WorkspaceMeta): Promise<string | undefined>;
  resolveOrCreateChatWorkspace(preferredId?: string | null): Promise<WorkspaceResolution>;
  publicMeta(workspace: WorkspaceMeta): Promise<object>;
  refreshSessionTitles(workspace: WorkspaceMeta): Promise<unknown>;
  recordAgentRuntime(type: string, payload: Record<string, unknown>): Promise<unknown>;
}
