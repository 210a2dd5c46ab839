import type { InboxOrigin } from '../core/inbox-origin.ts';
import type { ArtifactProvenanceStore } from '../core/provenance-store.ts';
import type { WorkspaceInventoryRow, WorkspaceToolContext, WorkspaceUpgrades } from '../workspaces/workspace-tool-center.ts';
import type { WorkspaceConversationControl } from '../workspaces/conversation-control.ts';
import type { HeadlessTaskRecord, HeadlessTaskRegistry } from '../workspaces/headless/task-registry.ts';
import type { IssueChangeTracker } from '../workspaces/issues/issue-change-tracker.ts';
import type { IssueDiscussion } from '../workspaces/issues/issue-discussion.ts';
import type { WorkspaceRuntimeActivity } from '../workspaces/lifecycle/offboarding-assessment.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../workspaces/lifecycle/workspace-registry.ts';
import type { SessionWaits } from '../workspaces/service/session-waits.ts';
import { sessionDisplayTitle, type SessionRegistry } from '../workspaces/session-registry.ts';
import type { SessionDirectory } from '../workspaces/sessions/session-directory.ts';
import { resumeObstacle, type ResumeIdentityRecord, type ResumeRegistry } from '../workspaces/sessions/resume-registry.ts';
import { originOfInboxEntry, type CallerRecords } from '../workspaces/tool-caller.ts';

/** The parts of the workspace service that the agents' tools use. */
export interface ToolWorkspaceService extends CallerRecords {
  headlessTasks: Pick<HeadlessTaskRegistry, 'get' | 'each'>;
  registry: Pick<WorkspaceRegistry, 'get' | 'list'>;
  sessionRegistry: Pick<SessionRegistry, 'get' | 'listFor' | 'count'>;
  resumeRegistry: Pick<ResumeRegistry, 'get'>;
  provenanceStore: Pick<ArtifactProvenanceStore, 'append' | 'list'>;
  templateUpgrades: WorkspaceUpgrades;
  sourceUpgrades: WorkspaceToolContext['sourceUpgrades'];
  nerithHarnessUpgrades: WorkspaceUpgrades & {
    /** What to tell agents that work with older skills. */
    upgradeNotice(workspaceId: string): Promise<string | undefined>;
  };
  /** Of active workspaces and of that in which the Workspace Manager runs. */
  resolveRuntimeWorkspace(id: string): Pick<WorkspaceMeta, 'id' | 'tag' | 'dir'> | undefined;
  workspaceRuntimeActivity(workspaceId: string): WorkspaceRuntimeActivity;
  refreshSessionTitles(workspace: WorkspaceMeta): Promise<unknown>;
  sessionDirectory(workspaceId: string, limit: number): Promise<SessionDirectory | undefined>;
  setSessionDisplayName(change: { wsId: string; resumeId: string; displayName: string }): Promise<ResumeIdentityRecord>;
  conversation: Pick<WorkspaceConversationControl, 'ask' | 'read' | 'wait'>;
  sessionWaits: Pick<SessionWaits, 'begin'>;
  issueTracker: Pick<IssueChangeTracker, 'change'>;
  issueDiscussion: Pick<IssueDiscussion, 'post'>;
  issuesSnapshot: WorkspaceToolContext['board']['snapshot'];
  issueDetail: WorkspaceToolContext['board']['detail'];
  earlierIssueRuns: WorkspaceToolContext['board']['earlierRuns'];
  resolveIssuesByName: WorkspaceToolContext['board']['resolveByName'];
  /** `resumeId` is the Session that asks. */
  startIssueRun(workspaceId: string, issueId: string, retryRunId?: string, resumeId?: string): Promise<{ taskId: string }>;
}

export interface ToolContextInputs extends Pick<WorkspaceToolContext, 'log' | 'inboxStore' | 'entityStore' | 'backlinksTo'> {
  service: ToolWorkspaceService;
  workspace: Pick<WorkspaceMeta, 'id' | 'tag'>;
  origin?: InboxOrigin | undefined;
}

/** What the tools of a workspace work with, the same for commands and for MCP. */
export function workspaceToolContext({ service, workspace, origin, ...shared }: ToolContextInputs): WorkspaceToolContext {
  const { registry, headlessTasks, resumeRegistry, provenanceStore, templateUpgrades, nerithHarnessUpgrades, sourceUpgrades } = service;
  return {
    ...shared,
    workspaceId: workspace.id,
    workspaceLabel: workspace.tag,
    origin,
    callerRun: (origin?.kind === 'headless' && origin.runId && headlessTasks.get(origin.runId)) || undefined,
    provenanceStore,
    resolveWorkspace: (id) => registry.get(id) ?? registry.list().find(({ tag }) => tag.toLowerCase() === id.toLowerCase()),
    workspaceInventory: () => Promise.all(registry.list().map((listed) => inventoryRow(service, listed))),
    templateUpgrades,
    nerithHarnessUpgrades,
    sourceUpgrades,
    resolveInboxOrigin: (entry) => originOfInboxEntry(entry, service),
    resumeObstacle: (resumeId) => resumeObstacle(resumeRegistry.get(resumeId)),
    sessionDirectory: (id, limit) => service.sessionDirectory(id, limit),
    async setSessionDisplayName(change) {
      const { resumeId, displayName } = await service.setSessionDisplayName({ ...change, wsId: workspace.id });
      return { resumeId, displayName };
    },
    conversation: service.conversation,
    headlessTasks,
    beginWait: {
      forSession: (resumeId) => service.sessionWaits.begin(origin?.resumeId, resumeId),
      forTurn(taskId) {
        const task = headlessTasks.get(taskId);
        return task?.status === 'running' ? service.sessionWaits.begin(origin?.resumeId, task.resumeId) : () => undefined;
      },
    },
    board: {
      snapshot: () => service.issuesSnapshot(),
      detail: (workspaceId, issueId) => service.issueDetail(workspaceId, issueId),
      earlierRuns: (workspaceId, issueId, before) => service.earlierIssueRuns(workspaceId, issueId, before),
      resolveByName: (name) => service.resolveIssuesByName(name),
      failedRuns(since) {
        const failed = (['failed', 'interrupted'] as const).flatMap((status) => runsSince(headlessTasks.each({ status }), since));
        const runsOfIssues = new Map<string, HeadlessTaskRecord[]>();
        return failed
          .toSorted((a, b) => b.startedAt - a.startedAt)
          .flatMap((run) => {
            if (run.trigger === undefined) return [];
            const { workspaceId, issueId } = run.trigger;
            const key = `${workspaceId}/${issueId}`;
            const runs = runsOfIssues.get(key) ?? runsSince(headlessTasks.each({ issue: { workspaceId, issueId } }), since);
            runsOfIssues.set(key, runs);
            const goodRun = runs.slice(0, runs.indexOf(run)).findLast(({ status }) => status === 'done');
            return [{ run, madeGoodBy: goodRun?.taskId }];
          });
      },
    },
    issueTracker: service.issueTracker,
    issueDiscussion: service.issueDiscussion,
    issueRuns: { start: (workspaceId, issueId, retryRunId) => service.startIssueRun(workspaceId, issueId, retryRunId, origin?.resumeId) },
  };
}

const RECENT_SESSIONS = 4;

/** Of a list with the newest first. */
function runsSince(newestFirst: Iterable<HeadlessTaskRecord>, since: number): HeadlessTaskRecord[] {
  const runs: HeadlessTaskRecord[] = [];
  for (const run of newestFirst) {
    if (run.startedAt < since) break;
    runs.push(run);
  }
  return runs;
}

async function inventoryRow(service: ToolWorkspaceService, workspace: WorkspaceMeta): Promise<WorkspaceInventoryRow> {
  const { sessionRegistry, resumeRegistry } = service;
  const { id, tag, template, createdAt } = workspace;
  void service.refreshSessionTitles(workspace).catch(() => undefined); // for the next time
  const { sessions, headless } = service.workspaceRuntimeActivity(id);
  const recent = sessionRegistry.listFor(id, RECENT_SESSIONS).map((record) => {
    const { resumeId, agent, state, lastActiveAt } = record;
    const title = resumeRegistry.get(resumeId)?.displayName?.trim() || sessionDisplayTitle(record);
    return { resumeId, agent, title, state, lastActiveAt };
  });
  return {
    id,
    tag,
    ...(template !== undefined && { template }),
    createdAt,
    sessions: { total: sessionRegistry.count(id), running: sessions.length, recent },
    headlessRunning: headless.length,
  };
}
