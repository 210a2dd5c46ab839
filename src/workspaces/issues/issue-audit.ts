// A short snapshot of an Issue, which is kept of every Issue, and the changes since.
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
type RequiredSetting = 'title' | 'status' | 'priority' | 'assignee';

export type IssueAuditSnapshot = Record<RequiredSetting | 'whatHash', string> & {
  [key in Exclude<Setting, RequiredSetting>]?: string | undefined;
};

/** Each request for the board compares all Issues, and most of them are the same objects as before. */
const snapshots = new WeakMap<IssueRecord, IssueAuditSnapshot>();

/** The order of its keys is part of the fingerprint. */
export function issueAuditSnapshot(issue: IssueRecord): IssueAuditSnapshot {
  const snapshot = snapshots.get(issue) ?? snapshotOf(issue);
  snapshots.set(issue, snapshot);
  return snapshot;
}

function snapshotOf(issue: IssueRecord): IssueAuditSnapshot {
  const { title, status, priority, assignee, when, commentPrompt } = issue;
  return {
    title,
    status,
    priority,
    assignee,
    schedule: when && scheduleText(when),
    ...runSettingsOf(issue),
    commentPrompt,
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
  const [previous, current] = [asSnapshot(before), asSnapshot(after)];
  const fields: ProvenanceMutation['fields'] = [];
  for (const [key, field] of Object.entries(settingLabels) as [Setting, string][]) {
    const [from, to] = [previous[key], current[key]];
    if (from === to) continue;
    fields.push({
      field,
      ...(from !== undefined && { before: compactAuditValue(from) }),
      ...(to !== undefined && { after: compactAuditValue(to) }),
    });
  }
  if (previous.whatHash !== current.whatHash) fields.push({ field: 'what' });
  return fields.length > 0 ? { fields } : undefined;
}

/** The fingerprint of an Issue's new state, by which its change is recorded only once. */
export const issueMutationFingerprint = (workspaceId: string, issueId: string, state: IssueRecord | IssueAuditSnapshot): string =>
  `issue-state:${workspaceId}:${issueId}:${hash('sha256', JSON.stringify(asSnapshot(state)))}`;
