import { computeNextRun, fireBase, type IssueWhen, type ScheduleMarks } from '../../core/schedule.ts';
import { deskKey } from '../issues/connector-desk.ts';
import { issueFirePrompt, isTerminalStatus, runSettingsOf, type IssueRecord, type IssueRunSettings } from '../issues/issue-document.ts';
import type { ReadIssues } from '../issues/workspace-issues.ts';

export interface ScheduledIssue extends IssueRecord {
  when: IssueWhen;
}

export const isScheduledIssue = (issue: IssueRecord): issue is ScheduledIssue => issue.when !== undefined;

/** The scheduled Issues of a workspace. A chat has one desk: a second desk Issue of the same chat never runs. */
export const scheduledIn = (wsId: string, { issues }: ReadIssues, extraDesks: ReadonlySet<string>): ScheduledIssue[] =>
  issues.filter(isScheduledIssue).filter(({ id }) => !extraDesks.has(deskKey(wsId, id)));

export interface ScheduledIssueSnapshot extends Pick<ScheduledIssue, 'id' | 'when' | 'what' | 'assignee'>, IssueRunSettings {
  /** The title. */
  issue: string;
  enabled: boolean;
  lastFiredAtMs: number | null;
  /** Never in the past: what is overdue is due now. */
  nextDueAtMs: number | null;
}

export interface ScheduleSnapshot {
  workspaces: {
    wsId: string;
    tag: string;
    /** "absent" is a workspace without Issues, "invalid" one whose Issues cannot be listed. */
    status: 'ok' | 'invalid' | 'absent';
    error?: string | undefined;
    tasks: ScheduledIssueSnapshot[];
  }[];
}

export interface ScheduleMoment {
  marks: ScheduleMarks;
  now: number;
}

export const nextIssueRun = (when: IssueWhen, { marks, now }: ScheduleMoment): number | null =>
  computeNextRun(when, fireBase(when, marks, now));

export function snapshotScheduledIssue(issue: ScheduledIssue, moment: ScheduleMoment): ScheduledIssueSnapshot {
  const { id, title, when, assignee, status } = issue;
  const next = nextIssueRun(when, moment);
  return {
    id,
    issue: title,
    when,
    what: issueFirePrompt(issue),
    assignee,
    ...runSettingsOf(issue),
    enabled: !isTerminalStatus(status),
    lastFiredAtMs: moment.marks.fired ?? null,
    nextDueAtMs: next === null ? null : Math.max(next, moment.now),
  };
}
