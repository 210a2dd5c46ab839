// The Issues of all workspaces, a row each.
import { localTime } from '#src/core/local-time.ts';
import type { IssueAutomationHealth } from './automation-health.ts';
import { runSettingsOf, type IssueRecord, type IssueRunSettings } from './issue-document.ts';
import type { InvalidIssue } from './workspace-issues.ts';

/** The state of an Issue's schedule. */
export interface ScheduleStanding {
  lastFiredAtMs: number | null;
  nextDueAtMs: number | null;
  automationHealth: IssueAutomationHealth;
  /** What people call the agent program that does the next run. */
  agentName?: string;
}

type Settings = Pick<IssueRecord, 'id' | 'title' | 'status' | 'priority' | 'assignee'> & IssueRunSettings;

export interface IssueBoardRow extends Settings, Partial<ScheduleStanding> {
  when?: IssueRecord['when'];
  connectorDesk?: string;
  /** For readers that know only this chat. */
  telegramConnector?: true;
  /** Another workspace has an Issue of this title. */
  nameCollision?: true;
}

export interface IssueBoardWorkspace {
  wsId: string;
  tag: string;
  /** "invalid" is a workspace whose Issues cannot be listed. */
  status: 'ok' | 'invalid';
  error?: string | undefined;
  issues: IssueBoardRow[];
  /** The files that count as no Issue, and why; left out when there is none. */
  unread?: readonly InvalidIssue[];
}

export interface IssueBoardSnapshot {
  workspaces: IssueBoardWorkspace[];
  /** Titles that there are in more than one workspace. */
  duplicateNames: string[];
}

/** An Issue that was looked up by its title. */
export interface IssueNameMatch {
  wsId: string;
  wsTag: string;
  id: string;
  title: string;
}

/** The settings that every view of an Issue shows; those that it does not have are left out. */
export function issueSettings(issue: IssueRecord): Settings {
  const { id, title, status, priority, assignee } = issue;
  return { id, title, status, priority, assignee, ...runSettingsOf(issue) };
}

export const snapshotBoardIssue = (issue: IssueRecord, schedule?: ScheduleStanding): IssueBoardRow => ({
  ...issueSettings(issue),
  ...(issue.connectorDesk && { connectorDesk: issue.connectorDesk }),
  ...(issue.connectorDesk === 'telegram' && { telegramConnector: true }),
  ...(issue.when && { when: issue.when }),
  ...schedule,
});

const nameOf = (title: string): string => title.trim().toLowerCase();

/** Marks the rows whose title there is in another workspace as well, and gives those titles. */
export function annotateNameCollisions(workspaces: readonly IssueBoardWorkspace[]): string[] {
  const rows = workspaces.flatMap(({ wsId, issues }) => issues.map((row) => ({ wsId, row })));
  const rowsByTitle = Map.groupBy(
    rows.filter(({ row }) => nameOf(row.title) !== ''),
    ({ row }) => nameOf(row.title),
  );
  return [...rowsByTitle.values()].flatMap((same) => {
    if (new Set(same.map(({ wsId }) => wsId)).size < 2) return [];
    for (const { row } of same) row.nameCollision = true;
    return [same[0]?.row.title.trim() ?? ''];
  });
}

/** A row of the one list that agents get. */
export interface FlatIssueRow extends Settings {
  scheduled: boolean;
  nextDueAt?: string;
  automationHealth?: IssueAutomationHealth | undefined;
  workspace: { wsId: string; tag: string };
  nameCollision?: true;
}

/** A workspace whose Issues can't be listed, or a single file of one that counts as no Issue. */
export interface InvalidIssues extends Pick<IssueBoardWorkspace, 'wsId' | 'tag' | 'error'> {
  file?: string;
}

export function flattenBoardRows({ workspaces }: Pick<IssueBoardSnapshot, 'workspaces'>): {
  rows: FlatIssueRow[];
  invalid: InvalidIssues[];
} {
  return {
    rows: workspaces
      .filter(({ status }) => status === 'ok')
      .flatMap(({ wsId, tag, issues }) => issues.map((row) => flatRow(row, { wsId, tag }))),
    invalid: workspaces.flatMap(({ wsId, tag, status, error, unread = [] }) => [
      ...(status === 'invalid' ? [{ wsId, tag, ...(error !== undefined && { error }) }] : []),
      ...unread.map((file) => ({ wsId, tag, file: `.nerith/issues/${file.id}.md`, error: file.error })),
    ]),
  };
}

function flatRow(row: IssueBoardRow, workspace: FlatIssueRow['workspace']): FlatIssueRow {
  const {
    when,
    lastFiredAtMs: _fired,
    nextDueAtMs,
    agentName: _agent,
    connectorDesk: _desk,
    telegramConnector: _telegram,
    ...settings
  } = row;
  return { ...settings, scheduled: when !== undefined, ...(nextDueAtMs && { nextDueAt: localTime(nextDueAtMs) }), workspace };
}
