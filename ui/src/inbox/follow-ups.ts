// Reports of scheduled work that the owner comes back to, to judge whether the plan behind them still holds.
import { useQuery } from '@tanstack/preact-query';
import type { InboxEntry } from '../../../src/core/inbox-store.ts';
import type {
  RoutineDecision,
  RoutineDecisionInput,
  RoutineFollowUp,
  RoutineFollowUpStore,
} from '../../../src/workspaces/office/follow-up-store.ts';
import { del, get, post, put } from '../api.ts';
import { issuePath } from '../issues/issue-queries.ts';
import { useGet } from '../use-get.ts';
import { readWorkspaceNames } from '../workspaces/workspace-queries.ts';

export const useFollowUps = () => useGet<ReturnType<RoutineFollowUpStore['list']>>(['follow-ups'], '/office/routine-follow-ups');

export const reportQuery = (id: string) => ({
  queryKey: ['inbox', 'entry', id],
  async queryFn() {
    const [{ entry }, nameOf] = await Promise.all([get<{ entry: InboxEntry }>(`/inbox/${encodeURIComponent(id)}`), readWorkspaceNames()]);
    return { entry: { ...entry, workspaceLabel: nameOf(entry.workspaceId, entry.workspaceLabel) } };
  },
});
export const useReport = (id: string) => useQuery(reportQuery(id));

/** The server keeps only unread reports for later. An open report is read, so it is marked as unread during the call. */
export async function keepForLater(id: string): Promise<void> {
  const read = `/inbox/${encodeURIComponent(id)}/read`;
  await del(read);
  try {
    await put(`/office/routine-follow-ups/${encodeURIComponent(id)}`);
  } finally {
    await put(read);
  }
}

/** What has to change, the agent of the plan reads as a comment, and its next run, too. */
export async function decideFollowUp(
  { inboxEntryId, issueWorkspaceId, issueId }: RoutineFollowUp,
  decision: RoutineDecisionInput,
): Promise<void> {
  if (decision.outcome === 'revise-plan') {
    await post(`${issuePath(issueWorkspaceId, issueId)}/comments?brief=1`, { text: `The plan has to change: ${decision.note}` });
  }
  await post(`/office/routine-follow-ups/${encodeURIComponent(inboxEntryId)}/decision`, decision);
}

export const decisionWords = (decision: RoutineDecision): string =>
  ({
    'maintain-plan': 'The plan stands',
    'revise-plan': `The plan changes: ${'note' in decision ? decision.note : ''}`,
    'evidence-unavailable': 'It could no longer be judged',
  })[decision.outcome];
