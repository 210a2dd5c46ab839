// The lines for what waits for the owner, the same on all pages.
import type { InboxEntry } from '../../src/core/inbox-store.ts';
import { moment } from './format.ts';
import type { IconName } from './icon.tsx';
import { issueHref, troubleOf, type ShownIssue } from './issues/issue-queries.ts';
import { reportHref, titleOf } from './report-title.ts';
import type { Account } from './trading-queries.ts';

export interface WaitingLine {
  icon: IconName;
  title: string;
  about: string;
  href: string;
  isTrouble?: boolean;
}

export const offlineLine = ({ id, label, health: { lastSuccessAt } }: Account): WaitingLine => ({
  icon: 'connectors',
  isTrouble: true,
  title: `${label} is offline`,
  about: lastSuccessAt ? `The broker has not answered since ${moment(Date.parse(lastSuccessAt))}` : 'The broker does not answer',
  href: `/portfolio/${encodeURIComponent(id)}`,
});

export const failedLine = (issue: ShownIssue): WaitingLine => ({
  icon: 'waits',
  isTrouble: true,
  title: issue.title,
  about: `It ${troubleOf(issue)}. ${issue.automationHealth?.message ?? ''}`,
  href: issueHref(issue.wsId, issue.id),
});

export const assignedLine = ({ wsId, id, title, tag }: ShownIssue): WaitingLine => ({
  icon: 'issues',
  title,
  about: `Yours to do · ${tag}`,
  href: issueHref(wsId, id),
});

export const reportLine = ({ id, body, workspaceLabel, ts }: InboxEntry): WaitingLine => ({
  icon: 'inbox',
  title: titleOf(body),
  about: ['New report', workspaceLabel, moment(ts)].filter(Boolean).join(' · '),
  href: reportHref(id),
});
