// The comments of an Issue lie beside it in a file that only this process writes.
import { randomUUID } from 'node:crypto';
import { errorMessage } from '@corvask/base/error-code.ts';
import { resolveInside } from '@corvask/base/inside-directory.ts';
import { jsonText } from '@corvask/base/json-file.ts';
import { inQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';
import { progressChanged, type HeadlessTurnProgress } from '../headless/run-progress.ts';
import { readWorkspaceFile, writeWorkspaceFile } from '../workspace-files.ts';
import type { IssueRecord } from './issue-document.ts';
import { invalidIssue, isIssueId, readStoredIssue, type IssueRefusal } from './issue-file.ts';
import { ISSUES_DIR_REL } from './workspace-issues.ts';

const MAX_THREAD_BYTES = 64 * 1024 * 1024;
const text = z.string().min(1);
const count = z.int().nonnegative();

export const headlessTurnProgressSchema = z.object({
  updatedAt: z.number(),
  assistantText: z.string().nullable(),
  blocks: z.array(
    z.discriminatedUnion('type', [
      z.object({ type: z.literal('text'), text: z.string() }),
      z.object({ type: z.literal('tool'), id: text, name: text, status: z.enum(['running', 'completed', 'failed']) }),
      z.object({ type: z.literal('error'), message: z.string() }),
    ]),
  ),
  metrics: z.object({ textBlocks: count, toolCalls: count, toolFailures: count }),
});

/** What became of the answer that a comment asked for; a comment that asked for none has no delivery. */
export const issueCommentDeliverySchema = z.discriminatedUnion('state', [
  z.object({ state: z.literal('pending'), targetResumeId: text, taskId: text, progress: headlessTurnProgressSchema.optional() }),
  z.object({ state: z.literal('replied'), targetResumeId: text, taskId: text, replyCommentId: text }),
  z.object({ state: z.literal('failed'), targetResumeId: text.optional(), taskId: text.optional(), error: text }),
]);
export type IssueCommentDelivery = z.infer<typeof issueCommentDeliverySchema>;

export const issueCommentSchema = z.object({
  id: text,
  /** "human", the signature of a Session, or "ws:" and the label of the workspace of an agent without one. */
  author: text,
  at: text,
  markdown: text,
  /** The comment that this one answers. */
  replyTo: text.optional(),
  delivery: issueCommentDeliverySchema.optional(),
  /** The chat connector that the owner wrote it in, and what it was called in that connector's queue. */
  via: text.max(64).optional(),
  queueIds: z.array(text).optional(),
});
export type IssueComment = z.infer<typeof issueCommentSchema>;

export const issueCommentsFileSchema = z.object({ version: z.literal(1), issueId: text, comments: z.array(issueCommentSchema) });

export type IssueThread = { ok: true; comments: IssueComment[] } | { ok: false; error: string };

const threadPath = (issueId: string): string => `${ISSUES_DIR_REL}/${issueId}.comments.json`;

const refused = (problem: string, error: unknown) => ({ ok: false, error: `${problem}: ${errorMessage(error)}` }) as const;

/** Oldest first. Never throws: an agent may have put anything in the file's place. */
export async function readIssueComments(workspace: string, issueId: string): Promise<IssueThread> {
  let stored: unknown;
  try {
    const json = await readWorkspaceFile(workspace, threadPath(issueId), { maxBytes: MAX_THREAD_BYTES });
    if (json === undefined) return { ok: true, comments: [] };
    stored = JSON.parse(json);
  } catch (error) {
    return refused(error instanceof SyntaxError ? 'invalid comments JSON' : 'invalid comments sidecar', error);
  }
  const thread = issueCommentsFileSchema.safeParse(stored);
  if (!thread.success) return refused('invalid comments sidecar', thread.error);
  if (thread.data.issueId !== issueId) return { ok: false, error: `comments sidecar belongs to ${thread.data.issueId}` };
  return { ok: true, comments: thread.data.comments };
}

/** Runs a change of an Issue's comments once all earlier ones have settled. Must not be nested, and the functions below use it. */
export const mutateIssueComments = <T>(workspace: string, issueId: string, change: () => Promise<T>): Promise<T> =>
  inQueue(resolveInside(workspace, threadPath(issueId)), change);

export type AppendedComment = { ok: true; issue: IssueRecord; comment: IssueComment; created: boolean } | IssueRefusal;

/** Adds a comment once: when there is one with the given id already, it is given back and nothing is written. */
export async function appendIssueComment(
  workspace: string,
  issueId: string,
  author: string,
  markdown: string,
  options: { [key in Exclude<keyof IssueComment, 'author' | 'markdown'>]?: IssueComment[key] | undefined } = {},
): Promise<AppendedComment> {
  if (!isIssueId(issueId)) return { ok: false, reason: 'not_found' };
  return mutateIssueComments(workspace, issueId, async () => {
    const stored = await readStoredIssue(workspace, issueId);
    if (!stored.ok) return stored;
    const { issue } = stored;
    const written = { author: author.trim(), markdown: markdown.trim() };
    if (written.author === '' || written.markdown === '') return invalidIssue('author and comment markdown must be non-empty');
    const thread = await readIssueComments(workspace, issueId);
    if (!thread.ok) return invalidIssue(thread.error);
    const known = thread.comments.find(({ id }) => id === options.id);
    if (known !== undefined) return { ok: true, issue, comment: known, created: false };
    const { id = `comment-${randomUUID()}`, at = new Date().toISOString(), ...rest } = options;
    const saved = await saveComment(workspace, issueId, thread.comments, {
      id,
      author: written.author,
      at,
      ...rest,
      markdown: written.markdown,
    });
    return saved.ok ? { ok: true, issue, comment: saved.comment, created: true } : invalidIssue(saved.error);
  });
}

export type ChangedComment = { ok: true; comment: IssueComment } | { ok: false; error: string };

/** Sets what became of a comment's answer. A run may end before whoever asked for it says "pending": then the end stands. */
export function updateIssueCommentDelivery(
  workspace: string,
  issueId: string,
  commentId: string,
  delivery: IssueCommentDelivery,
): Promise<ChangedComment> {
  return changeComment(workspace, issueId, commentId, (comment) => {
    const { delivery: known } = comment;
    const ended = delivery.state === 'pending' && known !== undefined && known.state !== 'pending' && known.taskId === delivery.taskId;
    return ended ? comment : { ...comment, delivery };
  });
}

/** Shows how far the agent is that answers a comment. */
export async function updateIssueCommentProgress(
  workspace: string,
  issueId: string,
  commentId: string,
  progress: HeadlessTurnProgress,
): Promise<{ ok: true; comment: IssueComment; changed: boolean } | { ok: false; error: string }> {
  let changed = false;
  const result = await changeComment(workspace, issueId, commentId, (comment) => {
    const { delivery } = comment;
    if (delivery?.state !== 'pending') return `comment is not awaiting a reply: ${commentId}`;
    changed = progressChanged(delivery.progress, progress);
    return changed ? { ...comment, delivery: { ...delivery, progress } } : comment;
  });
  return result.ok ? { ...result, changed } : result;
}

/** `change` gives the new comment, the same one to leave it, or why not. */
function changeComment(
  workspace: string,
  issueId: string,
  commentId: string,
  change: (comment: IssueComment) => IssueComment | string,
): Promise<ChangedComment> {
  return mutateIssueComments(workspace, issueId, async () => {
    const thread = await readIssueComments(workspace, issueId);
    if (!thread.ok) return thread;
    const comment = thread.comments.find(({ id }) => id === commentId);
    if (comment === undefined) return { ok: false, error: `comment not found: ${commentId}` };
    const next = change(comment);
    if (typeof next === 'string') return { ok: false, error: next };
    return next === comment ? { ok: true, comment } : saveComment(workspace, issueId, thread.comments, next);
  });
}

/** Writes the thread with one comment in the place of its older self, or at the end. */
async function saveComment(workspace: string, issueId: string, thread: IssueComment[], next: IssueComment): Promise<ChangedComment> {
  const checked = issueCommentSchema.safeParse(next);
  if (!checked.success) return { ok: false, error: errorMessage(checked.error) };
  const comment = checked.data;
  const isNew = thread.every(({ id }) => id !== comment.id);
  const comments = isNew ? [...thread, comment] : thread.map((other) => (other.id === comment.id ? comment : other));
  const json = jsonText({ version: 1, issueId, comments });
  if (Buffer.byteLength(json) > MAX_THREAD_BYTES) return { ok: false, error: 'the Issue has no room for more comments' };
  await writeWorkspaceFile(workspace, threadPath(issueId), json);
  return { ok: true, comment };
}
