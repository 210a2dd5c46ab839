// A comment on an Issue can have an agent answer it. The answer comes as a comment of its own, without the agent writing one.
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import type { ArtifactProvenanceStore } from '../../core/provenance-store.ts';
import type { WorkspaceConversationControl } from '../conversation-control.ts';
import type { ConversationSource } from '../dispatch-communication.ts';
import { mayHaveActed } from '../headless/run-failure.ts';
import type { HeadlessTaskRecord } from '../headless/task-registry.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import { SessionAdmissionError } from '../sessions/launch-block.ts';
import { renderIssueCommentPrompt } from './comment-prompt.ts';
import { issueAssigneeResumeId, NEW_EACH_RUN_ASSIGNEE, NEW_THEN_RESUME_ASSIGNEE, sessionSignature } from './issue-assignee.ts';
import { appendIssueComment, updateIssueCommentDelivery } from './issue-comments.ts';
import type { IssueComment, IssueCommentDelivery } from './issue-thread.ts';
import { issueTimeoutMs, type IssueRecord } from './issue-document.ts';

export interface CommentReplyRequest {
  conversation: Pick<WorkspaceConversationControl, 'ask' | 'replyToIssue'>;
  /** Of the Issue. */
  workspace: Pick<WorkspaceMeta, 'id' | 'dir'>;
  issue: IssueRecord;
  comment: IssueComment;
  /** The Session that wrote the comment, if one did. */
  authorResumeId?: string | undefined;
  source: ConversationSource;
  /** Withdraws the comment while it waits for its agent. */
  callerGone?: AbortSignal | undefined;
  /** Called with the Session that is to answer, before it is asked: it may take days until it is free. */
  beforeAsking?: ((resumeId: string) => Promise<void>) | undefined;
}

type Delivery<State> = Extract<IssueCommentDelivery, { state: State }>;

export type IssueCommentReplyDispatch =
  | { status: 'not_requested'; reason: 'owner_commented' | 'non_human_note' }
  | { status: 'scheduled'; delivery: Delivery<'pending'> }
  /** `code` is that of the refusal, where it has one, or tells why there is no Session to ask. */
  | { status: 'failed'; delivery: Delivery<'failed'>; code?: string };

/**
 * Has the comment answered by the Issue's assignee, or else by the agent that created the Issue. An agent's comment is only answered
 * when the Issue is assigned to one exact Session, and is a note otherwise. Never fails.
 */
export async function dispatchIssueCommentReply(request: CommentReplyRequest): Promise<IssueCommentReplyDispatch> {
  const { conversation, workspace, issue, comment, authorResumeId, source, callerGone, beforeAsking } = request;
  const [workspaceId, issueId] = [workspace.id, issue.id];
  const owner = issueAssigneeResumeId(issue.assignee);
  if (owner !== undefined && owner === authorResumeId) return { status: 'not_requested', reason: 'owner_commented' };
  if (owner === undefined && source.kind !== 'human') return { status: 'not_requested', reason: 'non_human_note' };
  const failed = (error: string, targetResumeId = owner, code?: string): IssueCommentReplyDispatch => ({
    status: 'failed',
    delivery: { state: 'failed', ...(targetResumeId && { targetResumeId }), error },
    ...(code !== undefined && { code }),
  });
  const { id: commentId, author, markdown } = comment;
  const { title, what } = issue;
  const prompt = renderIssueCommentPrompt(issue.commentPrompt, { comment: markdown, title, id: issueId, workspaceId, author, what });
  try {
    if (issue.assignee === NEW_EACH_RUN_ASSIGNEE || issue.assignee === NEW_THEN_RESUME_ASSIGNEE) {
      return scheduledReply(await conversation.replyToIssue({ workspaceId, issueId, prompt, commentId, source }));
    }
    const question = await conversation.ask({
      prompt,
      target: owner === undefined ? { kind: 'issue', workspaceId, issueId, action: 'created' } : { kind: 'resume', resumeId: owner },
      timeoutMs: issueTimeoutMs(issue),
      reconstruct: owner === undefined,
      source,
      subject: { kind: 'issue', workspaceId, issueId, relation: owner === undefined ? 'creator' : 'owner', commentId },
      callerGone,
      beforeAsking,
    });
    if (question.status === 'dispatched') return scheduledReply(question);
    const { reason, attributedOrigin } = question.resolution;
    return failed(`Could not reach an Agent for this Issue: ${reason}.`, owner ?? attributedOrigin?.resumeId, reason);
  } catch (error) {
    const blocked = error instanceof SessionAdmissionError ? error.blocks[0]?.resumeId : undefined;
    return failed(errorMessage(error), blocked ?? owner, errorCode(error));
  }
}

const scheduledReply = ({ resumeId, taskId }: { resumeId: string; taskId: string }): IssueCommentReplyDispatch => ({
  status: 'scheduled',
  delivery: { state: 'pending', targetResumeId: resumeId, taskId },
});

/** The result of a run that answers a comment. */
export interface CommentReply {
  issueWorkspace: WorkspaceMeta;
  issueId: string;
  /** The comment that asked. */
  commentId: string;
  task: HeadlessTaskRecord;
  assistantText: string | null;
}

/** Writes the answer below the comment that asked, or why there is none. Doing it again changes nothing. */
export async function recordIssueCommentReply(
  { issueWorkspace, issueId, commentId, task, assistantText }: CommentReply,
  provenanceStore: Pick<ArtifactProvenanceStore, 'append'>,
): Promise<'replied' | 'failed'> {
  const { id: workspaceId, dir } = issueWorkspace;
  const { taskId, resumeId, agent, status, finishedAt = Date.now() } = task;
  const text = assistantText?.trim() ?? '';
  const settle = async (delivery: Delivery<'replied'> | Delivery<'failed'>) => {
    const settled = await updateIssueCommentDelivery(dir, issueId, commentId, delivery);
    if (!settled.ok) throw new Error(settled.error);
  };
  if (status !== 'done' || text === '') {
    const reason = status === 'done' ? 'The Issue reply Agent finished without a final reply.' : `The Issue reply run ended as ${status}.`;
    const error = task.error || reason;
    await settle({ state: 'failed', targetResumeId: resumeId, taskId, error, ...(mayHaveActed(task) && { mayHaveActed: true }) });
    return 'failed';
  }
  const reply = await appendIssueComment(dir, issueId, sessionSignature(resumeId), text, {
    id: `comment-reply-${taskId}`,
    replyTo: commentId,
  });
  if (!reply.ok) throw new Error(reply.reason === 'not_found' ? 'Issue disappeared before its reply was recorded.' : reply.error);
  await settle({ state: 'replied', targetResumeId: resumeId, taskId, replyCommentId: reply.comment.id });
  await provenanceStore.append({
    artifact: { kind: 'issue', workspaceId, issueId },
    action: 'commented',
    origin: { kind: 'session', workspaceId: task.wsId, resumeId, agent, execution: { kind: 'headless', taskId } },
    at: finishedAt,
    fingerprint: `issue-comment-reply:${taskId}`,
  });
  return 'replied';
}
