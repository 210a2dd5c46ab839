import { truncate } from '@corvask/base/truncate.ts';
import type { HeadlessTaskRecord } from '../headless/task-registry.ts';
import { titleFromId } from '../issues/issue-title.ts';
import type { SessionRecord } from '../session-record.ts';
import { sessionPreferredTitle } from '../session-registry.ts';
import type { SessionCreatedBy } from './session-birth.ts';

const PREVIEW_TITLE_LIMIT = 120;

/** What an Issue is called now, whether it is open, done or gone. */
export type IssueTitles = (workspaceId: string, issueId: string) => string;

export interface PresentedSession {
  record: Pick<SessionRecord, 'surface' | 'sourceRunId' | 'title' | 'fallbackTitle'>;
  createdBy?: SessionCreatedBy | undefined;
  latestExecution?: Pick<HeadlessTaskRecord, 'inquiry' | 'trigger' | 'output'> | null | undefined;
  issueTitleFor?: IssueTitles | undefined;
}

/** What a Session is about: the Issue or the question that it works on, else how its conversation is called. */
export function projectSessionPresentationTitle({
  record,
  createdBy,
  latestExecution,
  issueTitleFor = (_, issueId) => titleFromId(issueId),
}: PresentedSession): string | undefined {
  const { inquiry, trigger, output } = latestExecution ?? {};
  const issueTitle = ({ workspaceId, issueId }: { workspaceId: string; issueId: string }) => issueTitleFor(workspaceId, issueId);
  /** A Session that the owner did not begin by hand is called after what it was last asked to do. */
  const titleFromRuns = () => {
    if (createdBy?.kind === 'issue') return issueTitle(createdBy);
    if (createdBy?.kind === 'conversation') {
      return createdBy.subject?.kind === 'issue' ? issueTitle(createdBy.subject) : preview(inquiry?.question);
    }
    if (createdBy === undefined ? record.surface !== 'headless' && !record.sourceRunId : createdBy.kind !== 'headless') return undefined;
    if (inquiry?.subject.kind === 'issue') return issueTitle(inquiry.subject);
    return trigger === undefined ? preview(inquiry?.question) : issueTitle(trigger);
  };
  return titleFromRuns() || sessionPreferredTitle(record) || preview(output?.assistantPreview);
}

const preview = (text = ''): string | undefined => truncate(text.replace(/\s+/g, ' ').trim(), PREVIEW_TITLE_LIMIT) || undefined;
