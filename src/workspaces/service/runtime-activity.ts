import type { WorkspaceHeadlessActivityTracker } from '../lifecycle/headless-activity.ts';
import type { WorkspaceRuntimeActivity } from '../lifecycle/offboarding-assessment.ts';
import type { SessionRegistry } from '../session-registry.ts';

export interface RuntimeActivityOptions {
  sessionRegistry: Pick<SessionRegistry, 'running'>;
  pool: { get(recordId: string): { startedAt: number } | undefined };
  webHost: { get(recordId: string): { startedAt: number } | null };
  headlessActivity: Pick<WorkspaceHeadlessActivityTracker, 'list'>;
  /** Whether the workspace serves web pages of its own. */
  servesPages: (workspaceId: string) => boolean;
}

/** What runs in a workspace now. */
export const createRuntimeActivity =
  ({ sessionRegistry, pool, webHost, headlessActivity, servesPages }: RuntimeActivityOptions) =>
  (workspaceId: string): WorkspaceRuntimeActivity => {
    const sessions = sessionRegistry.running(workspaceId).flatMap(({ id: recordId, resumeId, name, agent }) => {
      const terminal = pool.get(recordId);
      const live = terminal ?? webHost.get(recordId);
      if (!live) return [];
      return {
        sessionId: recordId,
        resumeId,
        name,
        agent,
        surface: terminal ? ('terminal' as const) : ('webpi' as const),
        startedAt: live.startedAt,
      };
    });
    const headless = headlessActivity.list(workspaceId);
    return { busy: sessions.length > 0 || headless.length > 0 || servesPages(workspaceId), sessions, headless };
  };
