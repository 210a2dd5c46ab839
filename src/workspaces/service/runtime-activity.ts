import type { WorkspaceHeadlessActivityTracker } from '../lifecycle/headless-activity.ts';
import type { WorkspaceRuntimeActivity } from '../lifecycle/offboarding-assessment.ts';
import type { SessionRegistry } from '../session-registry.ts';
import type { SessionExecutionManager } from '../sessions/execution-manager.ts';

export interface RuntimeActivityOptions {
  sessionRegistry: Pick<SessionRegistry, 'findById'>;
  executions: Pick<SessionExecutionManager, 'live'>;
  headlessActivity: Pick<WorkspaceHeadlessActivityTracker, 'list'>;
  /** Whether the workspace serves web pages of its own. */
  servesPages: (workspaceId: string) => boolean;
}

/** What runs in a workspace now. */
export const createRuntimeActivity =
  ({ sessionRegistry, executions, headlessActivity, servesPages }: RuntimeActivityOptions) =>
  (workspaceId: string): WorkspaceRuntimeActivity => {
    const sessions = executions.live().flatMap((execution) => {
      const { recordId, resumeId, agent, surface, requestedAt, startedAt = requestedAt } = execution;
      if (execution.workspaceId !== workspaceId || surface === 'headless') return [];
      return { sessionId: recordId, resumeId, name: sessionRegistry.findById(recordId)?.name ?? recordId, agent, surface, startedAt };
    });
    const headless = headlessActivity.list(workspaceId);
    return { busy: sessions.length > 0 || headless.length > 0 || servesPages(workspaceId), sessions, headless };
  };
