// Ends the comments and conversations that were still open when the runtime stopped, so that none seems to go on for ever.
import { readdir } from 'node:fs/promises';
import { ifMissing } from '@corvask/base/error-code.ts';
import { followInside } from '@corvask/base/inside-directory.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { ArtifactProvenanceStore } from '#src/core/provenance-store.ts';
import { readStructuredOutput } from '../headless/turn-reply.ts';
import { headlessLogPaths, type HeadlessTaskRegistry } from '../headless/task-registry.ts';
import { recordIssueCommentReply } from '../issues/comment-reply.ts';
import { readIssueComments, updateIssueCommentDelivery } from '../issues/issue-comments.ts';
import { NOT_STARTED, type OpenComment } from '../issues/issue-discussion.ts';
import { ISSUES_DIR_REL } from '../issues/workspace-issues.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../lifecycle/workspace-registry.ts';
import type { AgentConversationLog } from '../sessions/conversation-log.ts';

export interface OpenQuestionOptions {
  registry: Pick<WorkspaceRegistry, 'list'>;
  headlessTasks: Pick<HeadlessTaskRegistry, 'get' | 'findRunForComment'>;
  headlessLogsDir: string;
  provenanceStore: Pick<ArtifactProvenanceStore, 'append'>;
  conversationLog: Pick<AgentConversationLog, 'unfinished' | 'recordCompletion'>;
  log: Pick<StructuredLogger, 'warn'>;
}

/**
 * Ends the questions to agents that were open when the runtime stopped: with the answer where the agent had finished, else as failed. To be
 * called at each start, before any agent runs. Gives what the owner has written and no agent was asked, to be asked once agents run. Never
 * fails; doing it again changes nothing.
 */
export async function settleOpenQuestions(options: OpenQuestionOptions): Promise<OpenComment[]> {
  const [unasked] = await Promise.all([settleComments(options), settleConversations(options)]);
  return unasked;
}

const textOf = async ({ headlessLogsDir }: OpenQuestionOptions, taskId: string): Promise<string | null> =>
  (await readStructuredOutput(headlessLogPaths(headlessLogsDir, taskId).structured))?.assistantText ?? null;

/** Writes the answers that agents had finished, and marks the other open comments as failed. */
async function settleComments(options: OpenQuestionOptions): Promise<OpenComment[]> {
  const { registry, log } = options;
  const unasked: OpenComment[] = [];
  for (const workspace of registry.list()) {
    try {
      for (const issueId of await issuesWithComments(workspace)) {
        const thread = await readIssueComments(workspace.dir, issueId);
        for (const comment of thread.ok ? thread.comments : []) {
          const open = { workspace, issueId, comment };
          const wasAsked = await settleComment(options, open).catch((err: unknown) =>
            log.warn('issue.comment_reply_record_failed', { wsId: workspace.id, issueId, commentId: comment.id, err }),
          );
          if (wasAsked === false && comment.author === 'human') unasked.push(open);
        }
      }
    } catch (err) {
      log.warn('issue.comments_not_settled', { wsId: workspace.id, err });
    }
  }
  return unasked;
}

async function issuesWithComments({ dir }: WorkspaceMeta): Promise<string[]> {
  const names = await followInside(dir, ISSUES_DIR_REL)
    .then((directory) => readdir(directory))
    .catch(ifMissing([]));
  return names.flatMap((name) => (name.endsWith('.comments.json') ? [name.slice(0, -'.comments.json'.length)] : []));
}

/** False when no agent was asked, though one was to be. */
async function settleComment(
  options: OpenQuestionOptions,
  { workspace, issueId, comment: { id: commentId, delivery } }: OpenComment,
): Promise<boolean> {
  if (delivery !== undefined && delivery.state !== 'pending') return true;
  const task = options.headlessTasks.findRunForComment({ workspaceId: workspace.id, issueId, commentId });
  if (task !== undefined) {
    const assistantText = await textOf(options, task.taskId);
    await recordIssueCommentReply({ issueWorkspace: workspace, issueId, commentId, task, assistantText }, options.provenanceStore);
  } else if (delivery !== undefined) {
    const error = 'Brivora stopped before the Agent could be asked.';
    const targetResumeId = delivery.targetResumeId === NOT_STARTED ? undefined : delivery.targetResumeId;
    await updateIssueCommentDelivery(workspace.dir, issueId, commentId, { state: 'failed', targetResumeId, error });
    return false;
  }
  return true;
}

async function settleConversations(options: OpenQuestionOptions): Promise<void> {
  const { headlessTasks, conversationLog, log } = options;
  try {
    for (const taskId of conversationLog.unfinished()) {
      const { status = 'interrupted', finishedAt = Date.now(), durationMs, error } = headlessTasks.get(taskId) ?? {};
      const assistantText = status === 'done' ? await textOf(options, taskId) : null;
      await conversationLog.recordCompletion({ taskId, status, finishedAt, assistantText, durationMs, error });
    }
  } catch (err) {
    log.warn('agent_conversation_log.not_settled', { err });
  }
}
