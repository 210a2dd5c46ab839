// The Issues of all workspaces as the owner and agents see them. The files are read each time; whoever changed them by hand is
// credited on the way.
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import type { InboxStore } from '#src/core/inbox-store.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { ArtifactProvenanceStore } from '#src/core/provenance-store.ts';
import type { AdapterRegistry } from '../adapter-registry.ts';
import type { HeadlessTaskRecord, HeadlessTaskRegistry } from '../headless/task-registry.ts';
import { projectIssueAssigneeSession, type IssueAssigneeSession } from '../issues/assignee-session.ts';
import { issueAutomationHealth, issueAutomationOwnerState, issueAutomationRuntime } from '../issues/automation-health.ts';
import { issueAssigneeResumeId } from '../issues/issue-assignee.ts';
import {
  annotateNameCollisions,
  snapshotBoardIssue,
  type IssueBoardSnapshot,
  type IssueBoardWorkspace,
  type IssueNameMatch,
  type ScheduleStanding,
} from '../issues/issue-board.ts';
import { readIssueComments } from '../issues/issue-comments.ts';
import { detailIssue, issueActivityRecords, issueProvenanceRecords, type IssueDetail } from '../issues/issue-detail.ts';
import { isConnectorDeskIssue, type IssueRecord } from '../issues/issue-document.ts';
import { issueRunFailure, issueRunRecord, type IssueRunRecord } from '../issues/issue-runs.ts';
import { readWorkspaceIssues } from '../issues/workspace-issues.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../lifecycle/workspace-registry.ts';
import type { ScheduleMarkerStore } from '../schedule/schedule-markers.ts';
import { DEFAULT_INTERVAL_MS, type ScheduleScanner, type ScheduleSnapshot } from '../schedule/schedule-scanner.ts';
import { isScheduledIssue, snapshotScheduledIssue, type ScheduledIssue } from '../schedule/scheduled-issue.ts';
import type { SessionRegistry } from '../session-registry.ts';
import type { ResumeRegistry } from '../sessions/resume-registry.ts';
import type { SessionAdmission } from '../sessions/session-admission.ts';
import { originOfInboxEntry } from '../tool-caller.ts';
import type { AgentDetection } from './agent-availability.ts';
import type { IssueObservation } from './issue-observation.ts';
import type { AgentLaunch } from './launch.ts';
import type { ResumeClaims } from './resume-claims.ts';

const NEWEST_REPORTS = 20;
const RUNS_AT_ONCE = 50;
const SHOWN_PROMPT_CHARS = 300;

export interface IssueViewOptions {
  registry: Pick<WorkspaceRegistry, 'get' | 'list'>;
  sessionRegistry: Pick<SessionRegistry, 'get' | 'findByResumeId'>;
  resumeRegistry: Pick<ResumeRegistry, 'get'>;
  headlessTasks: Pick<HeadlessTaskRegistry, 'get' | 'list'>;
  markers: Pick<ScheduleMarkerStore, 'marks'>;
  scanner: Pick<ScheduleScanner, 'snapshot'>;
  adapters: Pick<AdapterRegistry, 'get'>;
  detection: Pick<AgentDetection, 'detectAgents'>;
  launch: Pick<AgentLaunch, 'resolveHeadlessDefaultAgentId'>;
  claims: Pick<ResumeClaims, 'has'>;
  executions: { admission: Pick<SessionAdmission, 'blocks'> };
  observation: Pick<IssueObservation, 'observeIssueRecords'>;
  provenanceStore: Pick<ArtifactProvenanceStore, 'list'>;
  inboxStore: Pick<InboxStore, 'read'>;
  log: Pick<StructuredLogger, 'warn'>;
  clock?: Pick<Clock, 'now'> | undefined;
}

/** What all Issues of one view are seen against. */
interface Moment {
  now: number;
  agents: ReturnType<AgentDetection['detectAgents']>;
  /** The newest run of an Issue. */
  latestRun: (wsId: string, issueId: string) => HeadlessTaskRecord | undefined;
}

export function createIssueViews(options: IssueViewOptions) {
  const { registry, sessionRegistry, resumeRegistry, headlessTasks, markers, scanner, adapters, detection, launch, claims, log } = options;
  const { now } = options.clock ?? systemClock;

  /** A workspace that cannot tell something is shown without it. */
  const orNothing = <T>(wsId: string, task: Promise<T>): Promise<T | undefined> =>
    task.catch((err: unknown) => {
      log.warn('issue.view_incomplete', { wsId, err });
      return undefined;
    });

  /** Reads the Issues, and what else is told of their Sessions. */
  async function read(workspace: WorkspaceMeta) {
    const found = await readWorkspaceIssues(workspace.dir);
    if (!found.ok) return found;
    await orNothing(workspace.id, options.observation.observeIssueRecords(workspace, found));
    return found;
  }

  function assigneeSession({ assignee }: IssueRecord): IssueAssigneeSession | undefined {
    const resumeId = issueAssigneeResumeId(assignee) ?? '';
    const identity = resumeRegistry.get(resumeId);
    return projectIssueAssigneeSession({
      assignee,
      identity,
      workspace: identity && registry.get(identity.wsId),
      interactive: identity && sessionRegistry.findByResumeId(identity.wsId, resumeId),
      headlessActive: claims.has(resumeId),
    });
  }

  const scheduled = (wsId: string, issue: ScheduledIssue, at: number) =>
    snapshotScheduledIssue(issue, { marks: markers.marks(wsId, issue.id), now: at, lookbackMs: DEFAULT_INTERVAL_MS });

  /** How things stand with each schedule of a workspace. */
  async function standings(workspace: WorkspaceMeta, issues: readonly IssueRecord[], moment: Moment) {
    const withSchedule = issues.filter(isScheduledIssue);
    const needsDefault = withSchedule.some(({ assignee, agent }) => issueAssigneeResumeId(assignee) === undefined && !agent);
    const defaultAgent = needsDefault ? await orNothing(workspace.id, launch.resolveHeadlessDefaultAgentId(workspace)) : undefined;
    return new Map(withSchedule.map((issue) => [issue.id, standing(workspace.id, issue, { ...moment, defaultAgent })]));
  }

  function standing(wsId: string, issue: ScheduledIssue, moment: Moment & { defaultAgent: string | undefined }): ScheduleStanding {
    const { lastFiredAtMs, nextDueAtMs } = scheduled(wsId, issue, moment.now);
    const owner = assigneeSession(issue);
    const latest = moment.latestRun(wsId, issue.id);
    const automationHealth = issueAutomationHealth({
      status: issue.status,
      now: moment.now,
      nextDueAtMs,
      ownerState: issueAutomationOwnerState(issue.assignee, owner),
      sessionBlock: options.executions.admission.blocks(issueAssigneeResumeId(issue.assignee) ?? '')[0]?.reason,
      runtime: issueAutomationRuntime({
        sessionAgent: owner?.agent,
        issueAgent: issue.agent,
        defaultAgent: moment.defaultAgent,
        availability: moment.agents,
        displayNameFor: (agent) => adapters.get(agent)?.displayName,
      }),
      refused: markers.marks(wsId, issue.id).refused,
      latestRun: latest && { taskId: latest.taskId, status: latest.status, failure: issueRunFailure(latest) },
    });
    return { lastFiredAtMs, nextDueAtMs, automationHealth };
  }

  async function boardOf(workspace: WorkspaceMeta, moment: Moment): Promise<IssueBoardWorkspace> {
    const { id: wsId, tag } = workspace;
    const found = await read(workspace);
    if (!found.ok) {
      return found.reason === 'absent'
        ? { wsId, tag, status: 'ok', issues: [] }
        : { wsId, tag, status: 'invalid', error: found.error, issues: [] };
    }
    const shown = found.issues.filter((issue) => !isConnectorDeskIssue(issue));
    const schedules = await standings(workspace, shown, moment);
    const issues = shown.map((issue) => snapshotBoardIssue(issue, schedules.get(issue.id)));
    return { wsId, tag, status: 'ok', issues, ...(found.invalid.length > 0 && { unread: found.invalid }) };
  }

  const isResumable = ({ resumeId }: HeadlessTaskRecord): boolean => {
    const identity = resumeRegistry.get(resumeId);
    return identity !== undefined && identity.lifecycle !== 'retired' && Boolean(identity.agentSessionId);
  };

  /** The whole prompt is in the run's own record. */
  const shownRun = (task: HeadlessTaskRecord): IssueRunRecord => {
    const run = issueRunRecord(task, isResumable(task));
    return { ...run, prompt: run.prompt.slice(0, SHOWN_PROMPT_CHARS) };
  };

  return {
    /** As the scanner has last seen it, or as it is when there was no scan yet. */
    async scheduleSnapshot(): Promise<ScheduleSnapshot> {
      const known = scanner.snapshot();
      if (known !== null) return known;
      const at = now();
      const rows = registry.list().map(async ({ id: wsId, tag, dir }): Promise<ScheduleSnapshot['workspaces'][number]> => {
        const found = await readWorkspaceIssues(dir);
        if (found.ok)
          return { wsId, tag, status: 'ok', tasks: found.issues.filter(isScheduledIssue).map((issue) => scheduled(wsId, issue, at)) };
        if (found.reason === 'absent') return { wsId, tag, status: 'absent', tasks: [] };
        return { wsId, tag, status: 'invalid', error: found.error, tasks: [] };
      });
      return { workspaces: await Promise.all(rows) };
    },

    async issuesSnapshot(): Promise<IssueBoardSnapshot> {
      const moment: Moment = {
        now: now(),
        agents: detection.detectAgents(),
        latestRun: (workspaceId, issueId) => headlessTasks.list({ issue: { workspaceId, issueId }, limit: 1 })[0],
      };
      const workspaces = await Promise.all(registry.list().map((workspace) => boardOf(workspace, moment)));
      return { workspaces, duplicateNames: annotateNameCollisions(workspaces) };
    },

    /** Undefined when there is no such Issue to be read. */
    async issueDetail(workspaceId: string, issueId: string): Promise<IssueDetail | undefined> {
      const workspace = registry.get(workspaceId);
      const found = workspace && (await read(workspace));
      const issue = found?.ok ? found.issues.find(({ id }) => id === issueId) : undefined;
      if (workspace === undefined || issue === undefined) return undefined;
      const runs = headlessTasks.list({ issue: { workspaceId, issueId }, limit: RUNS_AT_ONCE });
      const agents = issue.when === undefined ? {} : detection.detectAgents();
      const [schedules, thread, inbox] = await Promise.all([
        standings(workspace, [issue], { now: now(), agents, latestRun: () => runs[0] }),
        readIssueComments(workspace.dir, issueId),
        orNothing(workspaceId, options.inboxStore.read({ issue: { workspaceId, issueId }, limit: NEWEST_REPORTS })),
      ]);
      if (!thread.ok) log.warn('issue.comments_invalid', { wsId: workspaceId, issueId, error: thread.error });
      const comments = thread.ok ? thread.comments : [];
      const provenance = issueProvenanceRecords(options.provenanceStore.list({ artifact: { kind: 'issue', workspaceId, issueId } }));
      return {
        issue: detailIssue(issue, schedules.get(issueId)),
        assigneeSession: assigneeSession(issue),
        comments,
        runs: runs.map(shownRun),
        inboxReports: (inbox?.entries ?? []).map((entry) => ({
          ...entry,
          origin: originOfInboxEntry(entry, { headlessTasks, sessionRegistry }),
        })),
        provenance,
        activity: issueActivityRecords(provenance, comments),
      };
    },

    /** The runs that come after one that is known, the newest first. */
    earlierIssueRuns: (workspaceId: string, issueId: string, before: string): IssueRunRecord[] =>
      headlessTasks.list({ issue: { workspaceId, issueId }, cursor: before, limit: RUNS_AT_ONCE }).map(shownRun),

    /** The Issues with that id or title, whatever the case. */
    async resolveIssuesByName(name: string): Promise<IssueNameMatch[]> {
      const wanted = name.trim().toLowerCase();
      if (wanted === '') return [];
      const matches = registry.list().map(async ({ id: wsId, tag: wsTag, dir }) => {
        const found = await readWorkspaceIssues(dir);
        return (found.ok ? found.issues : [])
          .filter(({ id, title }) => id.toLowerCase() === wanted || title.trim().toLowerCase() === wanted)
          .map(({ id, title }) => ({ wsId, wsTag, id, title }));
      });
      return (await Promise.all(matches)).flat();
    },
  };
}
