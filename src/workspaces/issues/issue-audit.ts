// How an Issue looked when it was last seen, short enough to be kept of every Issue, and what has changed since.
import { hash } from 'node:crypto';
import type { ProvenanceMutation } from '../../core/provenance.ts';
import type { IssueWhen } from '../../core/schedule.ts';
import { runSettingsOf, type IssueRecord } from './issue-document.ts';

/** The settings that are compared, in the order in which changes are told, with what the owner reads. */
const settingLabels = {
  title: 'title',
  status: 'status',
  priority: 'priority',
  assignee: 'assignee',
  schedule: 'schedule',
  agent: 'runtime',
  credential: 'credential',
  credentialSource: 'credential source',
  model: 'model',
  effort: 'effort',
  timeout: 'timeout',
  commentPrompt: 'commentPrompt',
} as const;

type Setting = keyof typeof settingLabels;
type Always = 'title' | 'status' | 'priority' | 'assignee';

export type IssueAuditSnapshot = Record<Always | 'whatHash', string> & { [key in Exclude<Setting, Always>]?: string };

/** Every look at the board compares all Issues, most of which are the same ones as before. */
const made = new WeakMap<IssueRecord, IssueAuditSnapshot>();

/** The order of its keys is part of the fingerprint. */
export function issueAuditSnapshot(issue: IssueRecord): IssueAuditSnapshot {
  const snapshot = made.get(issue) ?? snapshotOf(issue);
  made.set(issue, snapshot);
  return snapshot;
}

function snapshotOf(issue: IssueRecord): IssueAuditSnapshot {
  const { title, status, priority, assignee, when, commentPrompt } = issue;
  return {
    title,
    status,
    priority,
    assignee,
    ...(when && { schedule: scheduleText(when) }),
    ...runSettingsOf(issue),
    ...(commentPrompt && { commentPrompt }),
    whatHash: hash('sha256', issue.what),
  };
}

function scheduleText(when: IssueWhen): string {
  if (when.kind !== 'cron') return JSON.stringify(when);
  const { kind, cron, timezone, catchUp } = when;
  return JSON.stringify({ kind, cron, timezone, catchUp });
}

const asSnapshot = (side: IssueRecord | IssueAuditSnapshot): IssueAuditSnapshot => ('what' in side ? issueAuditSnapshot(side) : side);

const MAX_VALUE = 1000;
const compactAuditValue = (value: string): string => (value.length > MAX_VALUE ? `${value.slice(0, MAX_VALUE - 1)}…` : value);

/** What differs, undefined when nothing does. */
export function issueMutation(
  before: IssueRecord | IssueAuditSnapshot,
  after: IssueRecord | IssueAuditSnapshot,
): ProvenanceMutation | undefined {
  const [old, now] = [asSnapshot(before), asSnapshot(after)];
  const fields: ProvenanceMutation['fields'] = [];
  for (const [key, field] of Object.entries(settingLabels) as [Setting, string][]) {
    const [from, to] = [old[key], now[key]];
    if (from === to) continue;
    fields.push({
      field,
      ...(from !== undefined && { before: compactAuditValue(from) }),
      ...(to !== undefined && { after: compactAuditValue(to) }),
    });
  }
  if (old.whatHash !== now.whatHash) fields.push({ field: 'what' });
  return fields.length > 0 ? { fields } : undefined;
}

/** Names the state that an Issue has reached, so that the way there is recorded once. */
export const issueMutationFingerprint = (workspaceId: string, issueId: string, state: IssueRecord | IssueAuditSnapshot): string =>
  `issue-state:${workspaceId}:${issueId}:${hash('sha256', JSON.stringify(asSnapshot(state)))}`;
