import type { ProvenanceOrigin, SessionOrigin } from '#src/core/provenance.ts';
import type { HeadlessTaskRecord, HeadlessTaskRegistry } from '../headless/task-registry.ts';
import type { IssueChangeTracker } from '../issues/issue-change-tracker.ts';
import { readWorkspaceIssues, type ReadIssues } from '../issues/workspace-issues.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../lifecycle/workspace-registry.ts';
import type { SessionRegistry } from '../session-registry.ts';

export type IssueObserver = ReturnType<typeof createIssueObserver>;

/** Credits changes that were made in the files of Issues to the agent at work in the workspace, and to nobody when several are. */
export function createIssueObserver({
  registry,
  sessionRegistry,
  headlessTasks,
  tracker,
}: {
  registry: Pick<WorkspaceRegistry, 'get'>;
  sessionRegistry: Pick<SessionRegistry, 'running'>;
  headlessTasks: Pick<HeadlessTaskRegistry, 'each'>;
  tracker: Pick<IssueChangeTracker, 'observeWorkspace'>;
}) {
  /** The one Session that runs in a workspace, if there is just one. */
  async function inferIssueMutationOrigin(workspaceId: string): Promise<ProvenanceOrigin> {
    const candidates = new Map<string, SessionOrigin>();
    const add = (resumeId: string, agent: string, execution: SessionOrigin['execution']) =>
      candidates.set(resumeId, { kind: 'session', workspaceId, resumeId, agent, execution });
    for (const { resumeId, agent, taskId } of headlessTasks.each({ wsId: workspaceId, status: 'running' })) {
      add(resumeId, agent, { kind: 'headless', taskId });
    }
    for (const { resumeId, agent, id } of sessionRegistry.running(workspaceId)) {
      if (agent !== 'shell') add(resumeId, agent, { kind: 'interactive', sessionRecordId: id });
    }
    const [only] = candidates.values();
    if (only === undefined) return { kind: 'unknown', reason: 'direct-file-edit' };
    return candidates.size === 1 ? only : { kind: 'unknown', reason: 'concurrent-workspace-edit' };
  }

  /** Takes in the Issues of a workspace as they were just read. */
  async function observeIssueRecords(workspace: Pick<WorkspaceMeta, 'id'>, { issues, invalid }: ReadIssues, by?: ProvenanceOrigin) {
    const origin = by ?? (await inferIssueMutationOrigin(workspace.id));
    await tracker.observeWorkspace({ workspaceId: workspace.id, issues, invalid, origin });
  }

  return {
    inferIssueMutationOrigin,
    observeIssueRecords,

    /** Credits a run that has just ended with what it changed, in its own workspace and in that of its Issue. */
    async observeHeadlessIssueChanges(task: HeadlessTaskRecord, workspace: WorkspaceMeta): Promise<void> {
      const other = task.trigger && registry.get(task.trigger.workspaceId);
      for (const target of new Set([workspace, other ?? workspace].map(({ id }) => registry.get(id)))) {
        const read = target && (await readWorkspaceIssues(target.dir));
        if (target === undefined || !read?.ok) continue;
        const around = await inferIssueMutationOrigin(target.id);
        const isAlone = around.kind === 'unknown' && around.reason === 'direct-file-edit';
        const origin = isAlone ? runOrigin(task) : ({ kind: 'unknown', reason: 'concurrent-workspace-edit' } as const);
        await observeIssueRecords(target, read, origin);
      }
    },
  };
}

export const runOrigin = ({ wsId, resumeId, agent, taskId }: HeadlessTaskRecord): SessionOrigin => ({
  kind: 'session',
  workspaceId: wsId,
  resumeId,
  agent,
  execution: { kind: 'headless', taskId },
});
