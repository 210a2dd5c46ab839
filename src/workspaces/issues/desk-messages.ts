// A connector's desk and the owner's chat there say the same: what is written at the desk goes to the chat, and what its agent
// has sent there by itself is kept at the desk, where the agent reads it the next time.
import { OWNER_CHAT_TEXT_MAX, type OwnerChatMessage } from '@corvask/connector-protocol/owner-chat.ts';
import type { ArtifactProvenanceStore } from '../../core/provenance-store.ts';
import type { HeadlessTaskRecord } from '../headless/task-registry.ts';
import type { WorkspaceRegistry } from '../lifecycle/workspace-registry.ts';
import { sessionSignature } from './issue-assignee.ts';
import { appendIssueComment } from './issue-comments.ts';
import type { IssueComment } from './issue-thread.ts';
import { chatOf, type IssueRecord } from './issue-document.ts';
import { readStoredIssue } from './issue-file.ts';

/** The message that shows a comment in the chat; undefined where there is no chat, or where the comment came from it. */
export function projectDeskComment({
  workspaceId,
  issue,
  comment,
  run,
}: {
  workspaceId: string;
  issue: IssueRecord;
  comment: IssueComment;
  /** The run that wrote the comment, if one did. */
  run?: HeadlessTaskRecord | undefined;
}): OwnerChatMessage | undefined {
  if (!issue.connectorDesk || comment.via) return undefined;
  const { reply, delivery } = run?.communication ?? {};
  const answersIssue = delivery !== undefined && (reply?.kind === 'issue-comment' || reply?.kind === 'issue-run');
  // What the desk's own run writes belongs to the turn that the chat shows already.
  const isOwn = answersIssue && reply.workspaceId === workspaceId && reply.issueId === issue.id;
  return {
    id: `desk-${comment.id}`,
    adapterId: isOwn ? delivery.connectorId : issue.connectorDesk,
    conversationId: (isOwn && run?.taskId) || comment.replyTo || comment.id,
    phase: isOwn && run?.status === 'running' ? 'progress' : 'final',
    workspaceId: isOwn ? delivery.contentWorkspaceId : workspaceId,
    source: answersIssue ? delivery.source : 'conversation',
    text: comment.markdown.trim().slice(0, OWNER_CHAT_TEXT_MAX),
  };
}

export interface DeskRunCommentOptions {
  registry: Pick<WorkspaceRegistry, 'get'>;
  provenanceStore: Pick<ArtifactProvenanceStore, 'append'>;
}

/**
 * Keeps at a desk what its agent has said when the schedule woke it. The chat has got it already. Gives the comment, or null
 * when the run was none of a desk that still stands.
 */
export async function addDeskRunComment(
  { task, assistantText }: { task: HeadlessTaskRecord; assistantText: string | null },
  { registry, provenanceStore }: DeskRunCommentOptions,
): Promise<IssueComment | null> {
  const { taskId, trigger, status, resumeId, agent, wsId, finishedAt = Date.now() } = task;
  const text = assistantText?.trim() ?? '';
  if (status !== 'done' || text === '' || trigger?.metadata?.kind !== 'connector-cron-issue') return null;
  const { workspaceId, issueId, metadata } = trigger;
  const dir = registry.get(workspaceId)?.dir;
  if (dir === undefined) return null;
  const desk = await readStoredIssue(dir, issueId);
  if (!desk.ok || chatOf(desk.issue) !== metadata.connectorId) return null;
  const stamped = await appendIssueComment(dir, issueId, sessionSignature(resumeId), text, { id: `comment-fire-${taskId}` });
  if (!stamped.ok) return null;
  await provenanceStore.append({
    artifact: { kind: 'issue', workspaceId, issueId },
    action: 'commented',
    origin: { kind: 'session', workspaceId: wsId, resumeId, agent, execution: { kind: 'headless', taskId } },
    at: finishedAt,
    fingerprint: `telegram-desk-fire:${taskId}`,
  });
  return stamped.comment;
}
