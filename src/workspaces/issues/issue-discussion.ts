// How people and agents comment on Issues, whatever page or tool they use: the comment is kept, shown where it belongs, and
// answered by an agent where one is asked.
import { errorMessage } from '@corvask/base/error-code.ts';
import type { Clock } from '@corvask/base/clock.ts';
import type { ConnectorClient } from '@corvask/connector-protocol/connector-client.ts';
import type { StructuredLogger } from '../../core/logger.ts';
import type { ArtifactProvenanceStore } from '../../core/provenance-store.ts';
import type { ProvenanceOrigin } from '../../core/provenance.ts';
import type { WorkspaceConversationControl } from '../conversation-control.ts';
import type { ConversationSource } from '../dispatch-communication.ts';
import type { HeadlessTaskRecord } from '../headless/task-registry.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import { dispatchIssueCommentReply, type IssueCommentReplyDispatch } from './comment-reply.ts';
import { projectDeskComment } from './desk-messages.ts';
import { appendIssueComment, updateIssueCommentDelivery } from './issue-comments.ts';
import type { IssueComment, IssueCommentDelivery } from './issue-thread.ts';
import type { IssueRecord } from './issue-document.ts';
import type { IssueRefusal } from './issue-file.ts';
import { isAskedAgain, unreadText } from '../service/open-questions.ts';
import { readIssue } from './workspace-issues.ts';

export interface IssueDiscussionOptions {
  conversation: Pick<WorkspaceConversationControl, 'ask' | 'replyToIssue'>;
  provenanceStore: Pick<ArtifactProvenanceStore, 'append'>;
  connector: Pick<ConnectorClient, 'sendOwnerMessage'>;
  /** Leaves a report for the owner in the name of a workspace. */
  tellOwner: (wsId: string, text: string) => Promise<unknown>;
  log: Pick<StructuredLogger, 'info' | 'warn'>;
  clock: Clock;
}

export interface CommentPost {
  workspace: Pick<WorkspaceMeta, 'id' | 'dir'>;
  issueId: string;
  /** As the comment shows it. */
  author: string;
  text: string;
  origin: ProvenanceOrigin;
  source: ConversationSource;
  /** The run that writes the comment, when it is one. */
  run?: HeadlessTaskRecord | undefined;
}

export type PostedComment = IssueRefusal | { ok: true; issue: IssueRecord; comment: IssueComment; delivery: IssueCommentReplyDispatch };

/** How long a post waits for its agent. An agent whose terminal is open is only asked with the owner's approval, which can take days. */
const PATIENCE_MS = 3000;
/** Takes the place of the ids of a run and a Session that don't exist yet, so that the next start finds an unanswered comment. */
export const NOT_STARTED = 'not-started';

export type IssueDiscussion = ReturnType<typeof createIssueDiscussion>;

export function createIssueDiscussion({ conversation, provenanceStore, connector, tellOwner, log, clock }: IssueDiscussionOptions) {
  /** Has the comment answered, and keeps on it what becomes of that. */
  async function askForReply(
    { workspace, issueId, source }: Pick<CommentPost, 'workspace' | 'issueId' | 'source'>,
    issue: IssueRecord,
    comment: IssueComment,
  ): Promise<IssueCommentReplyDispatch> {
    const saveDelivery = async (delivery: IssueCommentDelivery): Promise<string | undefined> => {
      const update = await updateIssueCommentDelivery(workspace.dir, issueId, comment.id, delivery).catch((error: unknown) => ({
        ok: false as const,
        error: errorMessage(error),
      }));
      if (update.ok) return undefined;
      const { error } = update;
      log.warn('issue.comment_delivery_state_failed', { wsId: workspace.id, issueId, commentId: comment.id, error });
      return error;
    };
    const patienceOver = Promise.withResolvers<IssueCommentReplyDispatch>();
    const pendingReply = dispatchIssueCommentReply({
      conversation,
      workspace,
      issue,
      comment,
      authorResumeId: source.kind === 'session' ? source.resumeId : undefined,
      source,
      async beforeAsking(targetResumeId) {
        const delivery = { state: 'pending', targetResumeId, taskId: NOT_STARTED } as const;
        await saveDelivery(delivery);
        clock.after(PATIENCE_MS, () => patienceOver.resolve({ status: 'scheduled', delivery }));
      },
    }).then(async (reply): Promise<IssueCommentReplyDispatch> => {
      if (reply.status === 'failed' && reply.code === 'shutting_down') return reply; // the next start asks again
      if (source.kind === 'human' && reply.status === 'failed' && !isAskedAgain(reply))
        await tellOwner(workspace.id, unreadText(comment.markdown, reply.delivery.error));
      const problem = reply.status === 'not_requested' ? undefined : await saveDelivery(reply.delivery);
      if (problem === undefined || reply.status === 'not_requested') return reply;
      const { targetResumeId, taskId } = reply.delivery;
      const error = `Comment saved, but delivery state could not be recorded: ${problem}`;
      return { status: 'failed', delivery: { state: 'failed', targetResumeId, taskId, error } };
    });
    return Promise.race([pendingReply, patienceOver.promise]);
  }

  async function showInChat({ workspace, run }: CommentPost, issue: IssueRecord, comment: IssueComment): Promise<void> {
    const message = projectDeskComment({ workspaceId: workspace.id, issue, comment, run });
    if (message !== undefined) await connector.sendOwnerMessage(message);
  }

  return {
    /** Has an agent read after a start what the owner wrote before it. */
    async askAgain(workspace: WorkspaceMeta, issueId: string, comment: IssueComment): Promise<void> {
      const issue = await readIssue(workspace.dir, issueId);
      if (issue === undefined || issue.status === 'canceled')
        await tellOwner(workspace.id, unreadText(comment.markdown, 'The Issue was canceled.'));
      else await askForReply({ workspace, issueId, source: { kind: 'human' } }, issue, comment);
    },

    /** A comment that was saved stays saved, whatever fails after it. */
    async post(commentPost: CommentPost): Promise<PostedComment> {
      const { workspace, issueId, author, text, origin, source } = commentPost;
      // What a person writes is always answered: should the runtime stop before an agent was asked, the next start says so.
      const delivery =
        source.kind === 'human' ? ({ state: 'pending', targetResumeId: NOT_STARTED, taskId: NOT_STARTED } as const) : undefined;
      const saved = await appendIssueComment(workspace.dir, issueId, author, text, { delivery });
      if (!saved.ok) return saved;
      const { issue, comment } = saved;
      const fields = { wsId: workspace.id, issueId, commentId: comment.id };
      const attempt = (failure: string, step: Promise<unknown>) => step.catch((err: unknown) => log.warn(failure, { ...fields, err }));
      const artifact = { kind: 'issue', workspaceId: workspace.id, issueId } as const;
      const [reply] = await Promise.all([
        askForReply(commentPost, issue, comment),
        attempt('issue.comment_provenance_failed', provenanceStore.append({ artifact, action: 'commented', origin, at: clock.now() })),
        attempt('telegram_desk.comment_project_failed', showInChat(commentPost, issue, comment)),
      ]);
      log.info('issue.comment_added', { ...fields, author });
      return { ok: true, issue, comment, delivery: reply };
    },
  };
}
