import type { WorkspaceRuntimeActivity } from '../lifecycle/offboarding-assessment.ts';
import type { SessionRegistry } from '../session-registry.ts';
import type { SessionExecutionManager } from '../sessions/execution-manager.ts';

export interface RuntimeActivityOptions {
  sessionRegistry: Pick<SessionRegistry, 'findById'>;
  executions: Pick<SessionExecutionManager, 'live'>;
  /** Whether the workspace serves web pages of its own. */
  servesPages: (workspaceId: string) => boolean;
}

/** What runs in a workspace now. */
export const createRuntimeActivity =
  ({ sessionRegistry, executions, servesPages }: RuntimeActivityOptions) =>
  (workspaceId: string): WorkspaceRuntimeActivity => {
    const live = executions.live().filter((execution) => execution.workspaceId === workspaceId);
    const sessions = live.flatMap(({ recordId, resumeId, agent, surface, requestedAt, startedAt = requestedAt }) => {
      if (surface === 'headless') return [];
      return { sessionId: recordId, resumeId, name: sessionRegistry.findById(recordId)?.name ?? recordId, agent, surface, startedAt };
    });
    const headless = live.flatMap(({ taskId = null, agent, surface, requestedAt, startedAt = requestedAt }) =>
      surface === 'headless' ? { taskId, agent, startedAt } : [],
    );
    return { busy: live.length > 0 || servesPages(workspaceId), sessions, headless };
  };
