// The Issues of all workspaces as the owner and agents see them. The files are read each time, and changes found in them are credited
// to their author on the way.
import type { InboxEntry, InboxStore } from '#src/core/inbox-store.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { TradeDecision } from '#src/core/provenance.ts';
import type { ArtifactProvenanceStore } from '#src/core/provenance-store.ts';
import type { ListPage } from '#src/core/record-log.ts';
import { hasRunOnce, namedTime } from '#src/core/schedule.ts';
import type { AdapterRegistry } from '../adapter-registry.ts';
import { isScheduledRun, type HeadlessTaskRecord, type HeadlessTaskRegistry } from '../headless/task-registry.ts';
import { projectIssueAssigneeSession, type IssueAssigneeSession } from '../issues/assignee-session.ts';
import { issueAutomationHealth, issueAutomationOwnerState, issueAutomationRuntime } from '../issues/automation-health.ts';
import { issueAssigneeResumeId, UNASSIGNED_ASSIGNEE } from '../issues/issue-assignee.ts';
import {
  annotateNameCollisions,
  snapshotBoardIssue,
  type IssueBoardSnapshot,
  type IssueBoardWorkspace,
  type IssueNameMatch,
  type ScheduleStanding,
} from '../issues/issue-board.ts';
import { olderThreadParts, readIssueComments } from '../issues/issue-comments.ts';
import { extraConnectorDeskKeys } from '../issues/connector-desk.ts';
import {
  detailIssue,
  issueActivityRecords,
  issueProvenanceRecords,
  type IssueActivityEntry,
  type IssueDetail,
} from '../issues/issue-detail.ts';
import { isConnectorDeskIssue, isTerminalStatus, type IssueRecord } from '../issues/issue-document.ts';
import { readStoredIssue } from '../issues/issue-file.ts';
import { issueRunFailure, issueRunRecord, type IssueRunRecord } from '../issues/issue-runs.ts';
import { titleFromId } from '../issues/issue-title.ts';
import type { ScheduledWork } from '../issues/trouble-reports.ts';
import { readWorkspaceIssues } from '../issues/workspace-issues.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../lifecycle/workspace-registry.ts';
import type { ScheduleMarkerStore } from '../schedule/schedule-markers.ts';
import {
  isScheduledIssue,
  scheduledIn,
  snapshotScheduledIssue,
  type ScheduledIssue,
  type ScheduleSnapshot,
} from '../schedule/scheduled-issue.ts';
import type { SessionRegistry } from '../session-registry.ts';
import { resumeObstacle, type ResumeRegistry } from '../sessions/resume-registry.ts';
import type { SessionAdmission } from '../sessions/session-admission.ts';
import { resolveInboxOrigin } from '../tool-caller.ts';
import type { AgentDetection } from './agent-availability.ts';
import type { IssueObserver } from './issue-observer.ts';
import type { AgentLaunch } from './launch.ts';
import type { ResumeClaims } from '../sessions/resume-claims.ts';

/**
 * The first page of reports in an Issue's detail. What lies before it is fetched with
 * earlierIssueReports, which takes its own limit and the `before` that came with this page.
 */
const NEWEST_REPORTS = 20;
const RUNS_AT_ONCE = 50;
/**
 * Applied twice in a brief detail, to comments and to changes apart, so its activity can draw on
 * 50 of each and on the creation besides.
 */
const MAX_LISTED_ACTS = 50;

/**
 * Each dependency is narrowed to the methods that are called here or by the helpers it is handed
 * to. A call to another method needs its name added to the Pick first.
 */
export interface IssueViewOptions {
  registry: Pick<WorkspaceRegistry, 'get' | 'list'>;
  sessionRegistry: Pick<SessionRegistry, 'get' | 'findByResumeId'>;
  resumeRegistry: Pick<ResumeRegistry, 'get'>;
  headlessTasks: Pick<HeadlessTaskRegistry, 'get' | 'list' | 'pageOf'>;
  markers: Pick<ScheduleMarkerStore, 'marks' | 'momentOf' | 'issuesOf'>;
  adapters: Pick<AdapterRegistry, 'get' | 'resolve'>;
  detection: Pick<AgentDetection, 'detectAgents'>;
  launch: Pick<AgentLaunch, 'resolveHeadlessDefaultAgentId'>;
  claims: Pick<ResumeClaims, 'isInUse'>;
  executions: { admission: Pick<SessionAdmission, 'blocks'> };
  issueObserver: Pick<IssueObserver, 'observeIssueRecords'>;
  provenanceStore: Pick<ArtifactProvenanceStore, 'all' | 'tradeDecisionsOf' | 'pageOf'>;
  inboxStore: Pick<InboxStore, 'read'>;
  log: Pick<StructuredLogger, 'warn'>;
}

/** The time, the installed agents and the latest runs, read once for all Issues of a view. */
interface Moment {
  /**
   * One instant for the whole view: were the clock read for each Issue, two schedules of one board
   * could be judged against different times.
   */
  now: number;
  agents: ReturnType<AgentDetection['detectAgents']>;
  /**
   * A lookup and not a list. momentNow asks the task registry at each call, whereas issueDetail
   * answers from the page of runs it has already read.
   */
  latestRun: (wsId: string, issueId: string) => HeadlessTaskRecord | undefined;
}

/**
 * Two ways of reading run through these views. The board, scheduledWork and issueDetail go through
 * readIssues, which also has changes observed. scheduleSnapshot and resolveIssuesByName read the
 * files directly and credit nothing. All schedules get their times from `scheduled`, so the
 * snapshot and the board reckon them alike.
 */
export function createIssueViews(options: IssueViewOptions) {
  const { registry, sessionRegistry, resumeRegistry, headlessTasks, provenanceStore, markers } = options;
  const { adapters, detection, launch, claims, log } = options;

  /** Logs a failure and gives undefined, so that the view shows the workspace without this part. */
  const undefinedOnError = <T>(wsId: string, task: Promise<T>): Promise<T | undefined> =>
    task.catch((err: unknown) => {
      log.warn('issue.view_incomplete', { wsId, err });
      return undefined;
    });

  /** Reads the Issues, and what else is told of their Sessions. */
  async function readIssues(workspace: WorkspaceMeta) {
    // A failed read is handed back as it is, before the observer sees it, so only a list that
    // could be read is compared for changes.
    const issueFiles = await readWorkspaceIssues(workspace.dir);
    if (!issueFiles.ok) return issueFiles;
    // Awaited, so that issueDetail, which reads the provenance afterwards, can already find a
    // change noticed in this very read. If observing fails, that is logged and the Issues are
    // still returned.
    await undefinedOnError(workspace.id, options.issueObserver.observeIssueRecords(workspace, issueFiles));
    return issueFiles;
  }

  // The workspace is looked up by the identity's own wsId and not by that of the Issue, so an
  // assigned Session may live in another workspace. An assignee without a resume id is looked up
  // with an empty string, and without an identity no workspace is asked for.
  function resolveIssueAssigneeSession({ assignee }: IssueRecord): IssueAssigneeSession | undefined {
    const resumeId = issueAssigneeResumeId(assignee) ?? '';
    const identity = resumeRegistry.get(resumeId);
    return projectIssueAssigneeSession({
      assignee,
      identity,
      workspace: identity && registry.get(identity.wsId),
      isActive: claims.isInUse(resumeId),
    });
  }

  /** What a run that did not end well has decided on trades. */
  const decisionsOf = ({ taskId, status }: HeadlessTaskRecord): TradeDecision[] =>
    status === 'running' || status === 'done' ? [] : provenanceStore.tradeDecisionsOf(taskId);

  // The caller gives the time, so that all Issues of one view share it.
  const scheduled = (wsId: string, issue: ScheduledIssue, at: number) => snapshotScheduledIssue(issue, markers.momentOf(wsId, issue, at));

  /** How things stand with each schedule of a workspace. */
  async function scheduleStandings(workspace: WorkspaceMeta, issues: readonly IssueRecord[], moment: Moment) {
    // Issues without a schedule get no entry in the resulting map. Callers that look one up get
    // undefined and must cope with it, as snapshotBoardIssue and detailIssue are made to.
    const withSchedule = issues.filter(isScheduledIssue);
    // The default agent matters only to a schedule that names neither a Session nor an agent. With
    // one Issue given to a Session and one naming an agent, nothing is resolved; a third that
    // names neither causes a single lookup for the whole workspace.
    const needsDefault = withSchedule.some(({ assignee, agent }) => issueAssigneeResumeId(assignee) === undefined && !agent);
    const defaultAgent = needsDefault ? await undefinedOnError(workspace.id, launch.resolveHeadlessDefaultAgentId(workspace)) : undefined;
    return new Map(withSchedule.map((issue) => [issue.id, scheduleStanding(workspace.id, issue, { ...moment, defaultAgent })]));
  }

  // Brings together what the files, the markers, the Sessions and the latest run tell of one
  // schedule. It is synchronous: the default agent, the one thing to be waited for, must already
  // be in the moment.
  function scheduleStanding(wsId: string, issue: ScheduledIssue, moment: Moment & { defaultAgent: string | undefined }): ScheduleStanding {
    const { lastFiredAtMs, nextDueAtMs } = scheduled(wsId, issue, moment.now);
    const marks = markers.marks(wsId, issue.id);
    const owner = resolveIssueAssigneeSession(issue);
    const latest = moment.latestRun(wsId, issue.id);
    // Blocks belong to a Session, hence the lookup by resume id and not by Issue.
    const blocks = options.executions.admission.blocks(issueAssigneeResumeId(issue.assignee) ?? '');
    // All candidates are passed side by side, and which of them counts is decided in there. The
    // result may be missing, in which case agentName is left out of the standing below.
    const runtime = issueAutomationRuntime({
      sessionAgent: owner?.agent,
      issueAgent: issue.agent && adapters.resolve(issue.agent).id, // a program that Brivora doesn't know is none that is missing
      defaultAgent: moment.defaultAgent,
      availability: moment.agents,
      displayNameFor: (agent) => adapters.get(agent)?.displayName,
    });
    // This gets the due time as reckoned, even for a closed Issue; only the returned standing
    // turns it into null. `onlyTime` is set for a schedule of kind 'at' alone, and an Issue that
    // never ran has no latestRun.
    const automationHealth = issueAutomationHealth({
      status: issue.status,
      now: moment.now,
      nextDueAtMs,
      hasRunOnce: hasRunOnce(issue.when, marks),
      onlyTime: issue.when.kind === 'at' ? namedTime(issue.when, moment.now) : undefined,
      ownerState: issueAutomationOwnerState(issue.assignee, owner),
      sessionBlock: blocks.find(({ kind }) => kind !== 'user-cooldown')?.reason, // a cooldown ends without the owner
      runtime,
      refused: marks.refused,
      latestRun: latest && {
        taskId: latest.taskId,
        status: latest.status,
        isScheduled: isScheduledRun(latest),
        failure: issueRunFailure(latest),
        decisions: decisionsOf(latest),
      },
    });
    // A closed Issue keeps the time it last fired but has no next one, whatever its schedule would
    // still give.
    return {
      lastFiredAtMs,
      nextDueAtMs: isTerminalStatus(issue.status) ? null : nextDueAtMs,
      automationHealth,
      ...(runtime && { agentName: runtime.displayName }),
    };
  }

  async function boardOf(workspace: WorkspaceMeta, moment: Moment): Promise<IssueBoardWorkspace> {
    const { id: wsId, tag } = workspace;
    const issueFiles = await readIssues(workspace);
    // A workspace whose Issues are absent is an empty board and no error. Any other failure keeps
    // the workspace on the list with its error, so that one bad workspace doesn't hide the others.
    if (!issueFiles.ok) {
      return issueFiles.reason === 'absent'
        ? { wsId, tag, status: 'ok', issues: [] }
        : { wsId, tag, status: 'invalid', error: issueFiles.error, issues: [] };
    }
    // Desk Issues are dropped before the standings are worked out, so no time goes into them here.
    // scheduledWork is where their schedules are told.
    const listedIssues = issueFiles.issues.filter((issue) => !isConnectorDeskIssue(issue));
    const schedules = await scheduleStandings(workspace, listedIssues, moment);
    const issues = listedIssues.map((issue) => snapshotBoardIssue(issue, schedules.get(issue.id)));
    // Single files that can't be read leave the status at 'ok' and are listed under `unread`,
    // which is there only when it has something in it.
    return { wsId, tag, status: 'ok', issues, ...(issueFiles.invalid.length > 0 && { unread: issueFiles.invalid }) };
  }

  /** Those of these Issues that ran by a schedule until they could no longer be read, as when an agent has damaged a file or a drive is away. */
  async function haltedWork({ id: wsId, dir }: WorkspaceMeta, ids: readonly string[], unread: string): Promise<ScheduledWork[]> {
    // An id is passed on only if its marks hold a schedule, it isn't marked closed, and a second
    // read of its file still finds it invalid. Of three ids, one never scheduled, one closed and
    // one damaged, just the last gives an entry. A file that is missing gives none.
    const work = ids.map(async (id): Promise<ScheduledWork[]> => {
      const { schedule, isClosed } = markers.marks(wsId, id);
      const stored = schedule === undefined || isClosed ? undefined : await readStoredIssue(dir, id); // it may just have been half saved
      if (stored?.ok !== false || stored.reason !== 'invalid') return [];
      const issue = { id, title: titleFromId(id), status: 'todo', priority: 'none', assignee: UNASSIGNED_ASSIGNEE, what: '' } as const;
      const automationHealth = { state: 'blocked', message: `${unread} cannot be read: ${stored.error}` } as const;
      return [{ wsId, issue, automationHealth, nextDueAtMs: null }];
    });
    return (await Promise.all(work)).flat();
  }

  // Call it once for each view and pass the result down; a second call would bring another time
  // and another detection of agents.
  const momentNow = (): Moment => ({
    now: Date.now(),
    agents: detection.detectAgents(),
    // Taking the first of one relies on the registry listing the newest run first. An Issue that
    // has never run gives undefined.
    latestRun: (workspaceId, issueId) => headlessTasks.list({ issue: { workspaceId, issueId }, limit: 1 })[0],
  });

  // Worked out at each read and not stored with the run, since a Session that could go on earlier
  // may have met an obstacle by now.
  const isResumable = ({ resumeId }: HeadlessTaskRecord): boolean => resumeObstacle(resumeRegistry.get(resumeId)) === undefined;

  const publicRun = (task: HeadlessTaskRecord): IssueRunRecord => issueRunRecord(task, isResumable(task));

  /** What the runs of the Issue have reported, the newest first. */
  async function inboxReportsForIssue(workspaceId: string, issueId: string, limit: number, before?: string): Promise<ListPage<InboxEntry>> {
    const page = await options.inboxStore.read({ issue: { workspaceId, issueId }, limit, before });
    // The origin is added to a copy of each entry while reading, from the tasks and Sessions as
    // they are known now.
    const items = page.entries.map((entry) => ({ ...entry, origin: resolveInboxOrigin(entry, { headlessTasks, sessionRegistry }) }));
    return { items, before: page.before };
  }

  return {
    async scheduleSnapshot(): Promise<ScheduleSnapshot> {
      // All workspaces are read before any is worked on, because the extra desks can only be told
      // by comparing them all.
      const reading = registry.list().map(async (workspace) => ({ workspace, read: await readWorkspaceIssues(workspace.dir) }));
      const workspaces = await Promise.all(reading);
      const extraDesks = extraConnectorDeskKeys(workspaces);
      // Taken after the files have been read, so that a slow disk doesn't make the times stale.
      const at = Date.now();
      return {
        workspaces: workspaces.map(({ workspace: { id: wsId, tag }, read }) => ({
          wsId,
          tag,
          status: read.ok ? 'ok' : read.reason,
          error: 'error' in read ? read.error : undefined,
          tasks: read.ok ? scheduledIn(wsId, read, extraDesks).map((issue) => scheduled(wsId, issue, at)) : [],
        })),
      };
    },

    async issuesSnapshot(): Promise<IssueBoardSnapshot> {
      const moment = momentNow();
      // The boards are read side by side but keep the registry's order. They must all be there
      // before names can be compared across workspaces.
      const workspaces = await Promise.all(registry.list().map((workspace) => boardOf(workspace, moment)));
      return { workspaces, duplicateNames: annotateNameCollisions(workspaces) };
    },

    /** How all schedules stand, also that of each chat's desk, which is on no board. */
    async scheduledWork(): Promise<ScheduledWork[]> {
      // Taken before the files are read, so the standings are as of the start of this call.
      const moment = momentNow();
      const read = registry.list().map(async (workspace) => ({ workspace, wsId: workspace.id, read: await readIssues(workspace) }));
      const workspaces = await Promise.all(read);
      const extraDesks = extraConnectorDeskKeys(workspaces);
      const works = workspaces.map(async ({ workspace, wsId, read: issueFiles }) => {
        // With no list of Issues to go by, the markers tell which ids this workspace had. Each is
        // then looked at by itself in haltedWork.
        if (!issueFiles.ok) return haltedWork(workspace, markers.issuesOf(wsId), 'Workspace');
        const issues = scheduledIn(wsId, issueFiles, extraDesks);
        const standings = await scheduleStandings(workspace, issues, moment);
        // The `!` holds because scheduledIn gives scheduled Issues and scheduleStandings makes an
        // entry for each of those. Were that to change, the spread would quietly leave out the
        // health.
        const readable = issues.map((issue) => ({ wsId, issue, ...standings.get(issue.id)! }));
        return [
          ...readable,
          ...(await haltedWork(
            workspace,
            issueFiles.invalid.map(({ id }) => id),
            'Issue file',
          )),
        ];
      });
      return (await Promise.all(works)).flat();
    },

    /** Undefined when there is no such Issue to be read. In brief, the activity alone tells the newest comments and changes. */
    async issueDetail(workspaceId: string, issueId: string, { isBrief = false } = {}): Promise<IssueDetail | undefined> {
      const workspace = registry.get(workspaceId);
      const issueFiles = workspace && (await readIssues(workspace));
      // The id must match exactly here, unlike in resolveIssuesByName, which disregards case.
      const issue = issueFiles?.ok ? issueFiles.issues.find(({ id }) => id === issueId) : undefined;
      if (workspace === undefined || issue === undefined) return undefined;
      // Read once and used twice: as the listed runs, and with its first item as the latest run
      // for the health. So the two can't disagree within one answer.
      const { items: runs, before } = headlessTasks.pageOf({ issue: { workspaceId, issueId }, limit: RUNS_AT_ONCE });
      // Without a schedule no standing is worked out and the agents are never looked at, which
      // saves detecting them.
      const agents = issue.when === undefined ? {} : detection.detectAgents();
      // Only the reports may fail without harm to the rest. A rejection of any of the other three
      // rejects the whole detail, while a thread that is read but invalid comes back as a result
      // and is dealt with below.
      const [schedules, thread, olderParts, reports] = await Promise.all([
        scheduleStandings(workspace, [issue], { now: Date.now(), agents, latestRun: () => runs[0] }),
        readIssueComments(workspace.dir, issueId),
        olderThreadParts(workspace.dir, issueId),
        undefinedOnError(workspaceId, inboxReportsForIssue(workspaceId, issueId, NEWEST_REPORTS)),
      ]);
      if (!thread.ok) log.warn('issue.comments_invalid', { wsId: workspaceId, issueId, error: thread.error });
      const comments = thread.ok ? thread.comments : [];
      const artifact = { kind: 'issue', workspaceId, issueId } as const;
      const common = {
        issue: detailIssue(issue, schedules.get(issueId)),
        assigneeSession: resolveIssueAssigneeSession(issue),
        runs: runs.map(publicRun),
        inboxReports: reports?.items ?? [],
      };
      // Where each list goes on, undefined when there is nothing earlier. With 3 older parts of
      // the thread the comments get '3', with 0 they get undefined.
      const earlier = { runs: before, inboxReports: reports?.before, comments: olderParts > 0 ? String(olderParts) : undefined };
      if (!isBrief) {
        const provenance = issueProvenanceRecords(await options.provenanceStore.all({ artifact }));
        return { ...common, comments, earlier, provenance, activity: issueActivityRecords(provenance, comments) };
      }
      // The comments stand oldest first, so the end of the list is the newest. Of 60 comments the
      // last 50 are kept, and the mark for earlier ones becomes '0-' with the id of the 11th. With
      // 50 or fewer, the mark from `olderParts` stays.
      const newest = comments.slice(-MAX_LISTED_ACTS);
      const changes = options.provenanceStore.pageOf({ artifact, action: 'updated', limit: MAX_LISTED_ACTS });
      // Read apart from the changes, since that page holds 'updated' records alone and would never
      // show how the Issue began.
      const creation = await options.provenanceStore.all({ artifact, action: 'created' });
      return {
        ...common,
        comments: [],
        earlier: {
          ...earlier,
          ...(newest.length < comments.length && { comments: `0-${newest[0]?.id}` }),
          changes: changes.before,
        },
        provenance: [],
        activity: issueActivityRecords(issueProvenanceRecords([...changes.items, ...creation]), newest),
      };
    },

    /** The lists of an Issue's detail, from the record on that comes after `before`. */
    earlierIssueRuns(workspaceId: string, issueId: string, before: string, limit = RUNS_AT_ONCE): ListPage<IssueRunRecord> {
      // The spread carries the page's own `before` along, which the caller passes in again for the
      // next page.
      const page = headlessTasks.pageOf({ issue: { workspaceId, issueId }, before, limit });
      return { ...page, items: page.items.map(publicRun) };
    },
    earlierIssueReports: inboxReportsForIssue,
    earlierIssueChanges(workspaceId: string, issueId: string, before: string, limit: number): ListPage<IssueActivityEntry> {
      const artifact = { kind: 'issue', workspaceId, issueId } as const;
      const page = options.provenanceStore.pageOf({ artifact, action: 'updated', before, limit });
      // Turned round, so that these run the opposite way to the activity in issueDetail. The empty
      // list keeps comments out: these pages tell of changes only.
      return { ...page, items: issueActivityRecords(issueProvenanceRecords(page.items), []).toReversed() };
    },

    /** The Issues with that id or title, whatever the case. */
    async resolveIssuesByName(name: string): Promise<IssueNameMatch[]> {
      const wanted = formOf(name);
      // A name of blanks alone would otherwise match any Issue whose title is blank too.
      if (wanted === '') return [];
      // Several Issues may bear the name, also in different workspaces, and all are returned for
      // the caller to choose. '  Fix Login ' finds the title 'fix login', but 'login' doesn't, as
      // the whole name must be equal. A workspace that can't be read adds nothing.
      const matches = registry.list().map(async ({ id: wsId, tag: wsTag, dir }) => {
        const issueFiles = await readWorkspaceIssues(dir);
        return (issueFiles.ok ? issueFiles.issues : [])
          .filter(({ id, title }) => formOf(id) === wanted || formOf(title) === wanted)
          .map(({ id, title }) => ({ wsId, wsTag, id, title }));
      });
      return (await Promise.all(matches)).flat();
    },
  };
}

/** A name without what doesn't count in it. Some Macs write the umlauts of a file's name in another form. */
const formOf = (name: string): string => name.trim().toLowerCase().normalize();
