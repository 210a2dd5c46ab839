/*
 * Narrows the workspace service to what the Session routes call, so a handler that reaches for
 * anything else fails to compile and a test has to supply no more than this. There are only types
 * here: each import is an `import type`, so nothing of it exists at run time.
 * `SessionRouteOptions` joins the narrowed service with the home paths and the logger, and is what
 * `sessionRoutes` and `changeSessionRuntime` are given.
 */
import type { StructuredLogger } from '../../core/logger.ts';
import type { AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import type { HeadlessTaskRegistry } from '../../workspaces/headless/task-registry.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../../workspaces/lifecycle/workspace-registry.ts';
import type { WorkspaceService } from '../../workspaces/service/workspace-service.ts';
import type { SessionRegistry } from '../../workspaces/session-registry.ts';
import type { ResumeRegistry } from '../../workspaces/sessions/resume-registry.ts';

/** What the Session routes use of the workspace service. */
export interface SessionService extends Pick<
  WorkspaceService,
  | 'managerWorkspace'
  | 'headlessLogsDir'
  | 'resolveRuntimeWorkspace'
  | 'replaceSessionRuntime'
  | 'isResumeActive'
  | 'claimUnusedSession'
  | 'releaseResume'
  | 'setSessionPresence'
  | 'setSessionDisplayName'
  | 'pauseSession'
  | 'deleteSession'
  | 'resolveDefaultAgentId'
  | 'resolveOrCreateChatWorkspace'
  | 'refreshSessionTitles'
  | 'publicSession'
  | 'sessionStart'
> {
  config: Pick<WorkspaceService['config'], 'launcherRepoRoot'>;
  registry: Pick<WorkspaceRegistry, 'get' | 'list'>;
  sessionRegistry: Pick<SessionRegistry, 'get' | 'findById' | 'findByResumeId' | 'pageOf' | 'firstPageOf' | 'update'>;
  resumeRegistry: Pick<ResumeRegistry, 'get'>;
  headlessTasks: Pick<HeadlessTaskRegistry, 'get' | 'pageOf' | 'latestForResumeId'>;
  adapters: Pick<AdapterRegistry, 'get'>;
  recentMessages: Pick<WorkspaceService['recentMessages'], 'read'>;
  /**
   * Written out instead of picked, so any lookup from a record id to a pid and a start time fits.
   * Callers have to handle undefined.
   */
  pool: { get(recordId: string): { pid: number; startedAt: number } | undefined };
  web: Pick<WorkspaceService['web'], 'get' | 'requests' | 'prompt' | 'respond' | 'abort'>;
  /**
   * `Pick` cuts one level deep only, so `takeovers` is added by intersection to expose nothing but
   * `isHandingOff`.
   */
  executions: Pick<WorkspaceService['executions'], 'current' | 'openWebSession' | 'resumeIdsAtWork'> & {
    takeovers: { isHandingOff(resumeId: string): boolean };
  };
  publicMeta(workspace: WorkspaceMeta): Promise<object>;
}

export interface SessionRouteOptions {
  service: SessionService;
  home: string;
  /** Holds what ships with the system. */
  appHome: string;
  log: Pick<StructuredLogger, 'info' | 'warn' | 'error'>;
}
