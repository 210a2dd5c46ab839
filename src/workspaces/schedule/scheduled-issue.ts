import { computeNextRun, fireBase, type IssueWhen, type ScheduleMarks } from '../../core/schedule.ts';
import { issueFirePrompt, isTerminalStatus, runSettingsOf, type IssueRecord, type IssueRunSettings } from '../issues/issue-document.ts';

export interface ScheduledIssue extends IssueRecord {
  when: IssueWhen;
}

export const isScheduledIssue = (issue: IssueRecord): issue is ScheduledIssue => issue.when !== undefined;

export interface ScheduledIssueSnapshot extends Pick<ScheduledIssue, 'id' | 'when' | 'what' | 'assignee'>, IssueRunSettings {
  /** The title. */
  issue: string;
  enabled: boolean;
  lastFiredAtMs: number | null;
  /** Never in the past: what is overdue is due now. */
  nextDueAtMs: number | null;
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
