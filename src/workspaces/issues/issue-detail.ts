// Everything that the owner sees of one Issue.
import type { InboxEntry } from '../../core/inbox-store.ts';
import { ACTIVITY_UPDATE_COALESCE_MS } from '../../core/provenance-store.ts';
import { artifactOriginsMatch, type ProvenanceRecord } from '../../core/provenance.ts';
import type { IssueAssigneeSession } from './assignee-session.ts';
import { snapshotBoardIssue, type ScheduleStanding } from './issue-board.ts';
import type { IssueComment } from './issue-thread.ts';
import type { IssueRecord } from './issue-document.ts';
import type { IssueRunRecord } from './issue-runs.ts';

export type IssueProvenanceEntry = Pick<ProvenanceRecord, 'id' | 'action' | 'origin' | 'at' | 'mutation'>;

export type IssueActivityEntry =
  | (IssueProvenanceEntry & { kind: 'change' })
  | { kind: 'comment'; id: string; at: number; comment: IssueComment };

export interface IssueDetail {
  issue: ReturnType<typeof detailIssue>;
  /** Of an Issue that belongs to one exact Session. */
  assigneeSession?: IssueAssigneeSession | undefined;
  /** The newest, and all that wait for an answer. */
  comments: IssueComment[];
  /** Those that do its What, the newest first. */
  runs: IssueRunRecord[];
  inboxReports: InboxEntry[];
  /** After which record each of these lists goes on; only of those that do. */
  earlier: Partial<Record<'runs' | 'inboxReports' | 'comments' | 'changes', string | undefined>>;
  provenance: IssueProvenanceEntry[];
  activity: IssueActivityEntry[];
}

export const detailIssue = (issue: IssueRecord, schedule?: ScheduleStanding) => ({
  ...snapshotBoardIssue(issue, schedule),
  what: issue.what,
  ...(issue.commentPrompt && { commentPrompt: issue.commentPrompt }),
});

/** The detail of an Issue without its history. */
export const bareIssueDetail = (issue: IssueRecord, comments: IssueComment[] = []): IssueDetail => ({
  issue: detailIssue(issue),
  comments,
  runs: [],
  inboxReports: [],
  earlier: {},
  provenance: [],
  activity: [],
});

/** The newest first. Of repeated changes by one author, only the last within a quarter of an hour is shown. */
export function issueProvenanceRecords(records: readonly ProvenanceRecord[]): IssueProvenanceEntry[] {
  const visibleRecords: ProvenanceRecord[] = [];
  for (const record of records.toSorted((a, b) => b.at - a.at)) {
    const later = visibleRecords.at(-1);
    const isRepeated =
      later?.action === 'updated' &&
      record.action === 'updated' &&
      artifactOriginsMatch(later.origin, record.origin) &&
      later.at - record.at <= ACTIVITY_UPDATE_COALESCE_MS;
    if (!isRepeated) visibleRecords.push(record);
  }
  return visibleRecords.map(({ id, action, origin, at, mutation }) => ({ id, action, origin, at, ...(mutation && { mutation }) }));
}

/** The oldest first. */
export function issueActivityRecords(provenance: readonly IssueProvenanceEntry[], comments: readonly IssueComment[]): IssueActivityEntry[] {
  const changes = provenance.filter(({ action }) => action !== 'commented').map((entry) => ({ ...entry, kind: 'change' as const }));
  const commentEntries = comments.map((comment) => ({ kind: 'comment' as const, id: comment.id, at: Date.parse(comment.at), comment }));
  return [...changes, ...commentEntries.filter(({ at }) => !Number.isNaN(at))].toSorted((a, b) => a.at - b.at);
}
