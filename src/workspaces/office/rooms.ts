// The rooms of the office, as the owner sees them now or saw them at an earlier event.
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import type { ArtifactProvenanceStore } from '#src/core/provenance-store.ts';
import type { ProductActivityJournal } from '../activity-journal.ts';
import type { HeadlessTaskRegistry } from '../headless/task-registry.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../lifecycle/workspace-registry.ts';
import { sessionPreferredTitle, type SessionRegistry } from '../session-registry.ts';
import type { SessionExecutionManager } from '../sessions/execution-manager.ts';
import { isAtWork } from '../sessions/execution.ts';
import type { SessionDirectory, SessionDirectoryEntry } from '../sessions/session-directory.ts';
import { projectOfficeDrawers } from './drawer.ts';
import { OFFICE_CONFIG, projectOfficeFloor, type OfficeRosterEntry } from './floor.ts';

/** So many Sessions of a workspace are shown besides those at work: the ones that were active last. The page needs no more than the few. */
const MAX_SESSIONS = 200;
const BRIEF_SESSIONS = 30;
const NEWEST_RECORDS = 24;
const MAX_TEXT_CHARS = 200;

const HARNESSES = new Map([
  ['chat', 'chat'],
  ['verdane-v2', 'verdane'],
  ['auto-prediction', 'prediction'],
] as const) as ReadonlyMap<string | undefined, keyof typeof OFFICE_CONFIG.harnessMinimumVisibleGroups>;

/** The default workspaces have these tags, and come first. */
const FIRST_TAGS = ['chat', 'verdane', 'prediction'];

export interface OfficeOptions {
  registry: Pick<WorkspaceRegistry, 'get' | 'list'>;
  presentSessions: (wsId: string, limit: number) => Promise<SessionDirectory | undefined>;
  sessionRegistry: Pick<SessionRegistry, 'findByResumeId'>;
  headlessTasks: Pick<HeadlessTaskRegistry, 'get'>;
  provenanceStore: Pick<ArtifactProvenanceStore, 'list'>;
  activityJournal: Pick<ProductActivityJournal, 'latestOf' | 'timeOf' | 'firstSeq' | 'lastSeq'>;
  executions: Pick<SessionExecutionManager, 'current'>;
  clock?: Pick<Clock, 'now'>;
}

interface Moment {
  /** The last event that counts; undefined for the present. */
  until: number | undefined;
  now: number;
  /** The latest words of Sessions are known for the present only. */
  isLive: boolean;
  /** For the page: fewer Sessions, each called after what it works on, such as an Issue, and not by all that it was told. */
  isBrief: boolean;
}

/** Every room, or that of one workspace; undefined when there is no such workspace. */
export async function projectOffice(
  options: OfficeOptions,
  { workspaceId, asOfSeq, isBrief = false }: { workspaceId?: string; asOfSeq?: number | undefined; isBrief?: boolean },
) {
  const { registry, activityJournal, clock = systemClock } = options;
  const lastSeq = activityJournal.lastSeq();
  const only = workspaceId === undefined ? undefined : registry.get(workspaceId);
  if (workspaceId !== undefined && only === undefined) return undefined;
  const until = asOfSeq === undefined ? undefined : Math.min(asOfSeq, lastSeq);
  const isPast = until !== undefined && until < lastSeq;
  const moment = {
    until,
    now: (isPast ? activityJournal.timeOf(until) : undefined) ?? clock.now(),
    isLive: until === undefined,
    isBrief,
  };
  const workspaces = only === undefined ? registry.list().toSorted(compareOfficeRooms) : [only];
  const rooms = await Promise.all(workspaces.map((workspace) => projectRoom(options, workspace, moment)));
  return {
    config: OFFICE_CONFIG,
    offices: rooms.filter((room) => room !== undefined),
    lastSeq,
    firstSeq: activityJournal.firstSeq(),
    ...(until !== undefined && { asOfSeq: until }),
  };
}

const rankOf = ({ tag }: WorkspaceMeta): number => (FIRST_TAGS.includes(tag) ? FIRST_TAGS.indexOf(tag) : FIRST_TAGS.length);
const compareOfficeRooms = (a: WorkspaceMeta, b: WorkspaceMeta): number => rankOf(a) - rankOf(b) || a.id.localeCompare(b.id, 'en');

async function projectRoom(options: OfficeOptions, { id, template }: WorkspaceMeta, { until, now, isLive, isBrief }: Moment) {
  const directory = await options.presentSessions(id, isBrief ? BRIEF_SESSIONS : MAX_SESSIONS);
  if (directory === undefined) return undefined; // the workspace was offboarded meanwhile
  const { workspace, sessions } = directory;
  const latest = new Map(sessions.map(({ resumeId, latestExecution }) => [resumeId, latestExecution]));
  const roster = sessions.map((entry) => ({
    ...rosterEntry(options, id, entry),
    ...(isBrief && entry.presentationTitle && { title: entry.presentationTitle }),
    ...(isLive && { atWork: isAtWork(options.executions.current(entry.resumeId)) }),
  }));
  const events = roster.flatMap(({ resumeId }) => options.activityJournal.latestOf({ workspaceId: id, resumeId, until }));
  const floor = projectOfficeFloor(id, roster, events, now);
  return {
    workspace: { ...workspace, harness: HARNESSES.get(template) ?? 'other' },
    lastInteractionAt: floor.lastInteractionAt,
    sleeping: floor.sleeping,
    employees: floor.employees.map((employee) => {
      const { resumeId } = employee;
      const { status, assistantPreview: text, finishedAt: at = Infinity } = latest.get(resumeId) ?? {};
      return {
        ...employee,
        drawers: projectOfficeDrawers(id, resumeId, options.provenanceStore.list({ resumeId, limit: NEWEST_RECORDS })),
        ...(isLive && status === 'done' && text && at <= now && { latestResult: { text: text.slice(0, MAX_TEXT_CHARS), at } }),
      };
    }),
  };
}

function rosterEntry({ sessionRegistry, headlessTasks }: OfficeOptions, wsId: string, entry: SessionDirectoryEntry): OfficeRosterEntry {
  const { resumeId, latestExecution, interactive, updatedAt } = entry;
  const record = sessionRegistry.findByResumeId(wsId, resumeId);
  const prompt = latestExecution && headlessTasks.get(latestExecution.taskId)?.prompt.trim().slice(0, MAX_TEXT_CHARS);
  return {
    ...entry,
    name: record?.name ?? resumeId,
    title: prompt || (record && sessionPreferredTitle(record)),
    sessionRecordId: record?.id,
    lastInteractionAt: Math.max(
      updatedAt,
      Date.parse(interactive?.lastActiveAt ?? '') || 0,
      latestExecution?.finishedAt ?? latestExecution?.startedAt ?? 0,
    ),
  };
}
