// The comments of an Issue lie beside it in a file that only this process writes.
import { randomUUID } from 'node:crypto';
import { errorMessage } from '@corvask/base/error-code.ts';
import { resolveInside } from '@corvask/base/inside-directory.ts';
import { jsonText } from '@corvask/base/json-file.ts';
import { inQueue } from '@corvask/base/write-queue.ts';
import { foreignWork } from '#src/core/foreign-work.ts';
import { progressChanged, type HeadlessTurnProgress } from '../headless/run-progress.ts';
import { writeWorkspaceFile } from '../workspace-files.ts';
import type { IssueRecord } from './issue-document.ts';
import { invalidIssue, isIssueName, readStoredIssue, type IssueRefusal } from './issue-file.ts';
import {
  issueCommentSchema,
  MAX_COMMENTS,
  MAX_THREAD_BYTES,
  readIssueThread,
  threadPath,
  type IssueComment,
  type IssueCommentDelivery,
  type IssueThread,
} from './issue-thread.ts';

/** Longer threads are read in the room for foreign work. */
const SHORT_BYTES = 1 << 18;

/** Oldest first. Never throws. */
export async function readIssueComments(workspace: string, issueId: string): Promise<IssueThread> {
  const file = { workspace, issueId };
  const tooLarge = { ok: false, error: 'invalid comments sidecar: it is too large to be read' } as const;
  const short = await readIssueThread({ ...file, maxBytes: SHORT_BYTES });
  return short ?? (await foreignWork('readIssueThread', { ...file, maxBytes: MAX_THREAD_BYTES }).catch(() => undefined)) ?? tooLarge;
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
  if (!isIssueName(issueId)) return { ok: false, reason: 'not_found' };
  return mutateIssueComments(workspace, issueId, async () => {
    const stored = await readStoredIssue(workspace, issueId);
    if (!stored.ok) return stored;
    const { issue } = stored;
    const entry = { author: author.trim(), markdown: markdown.trim() };
    if (entry.author === '' || entry.markdown === '') return invalidIssue('author and comment markdown must be non-empty');
    const thread = await readIssueComments(workspace, issueId);
    if (!thread.ok) return invalidIssue(thread.error);
    const existing = thread.comments.find(({ id }) => id === options.id);
    if (existing !== undefined) return { ok: true, issue, comment: existing, created: false };
    const { id = `comment-${randomUUID()}`, at = new Date().toISOString(), ...rest } = options;
    const saved = await saveComment(workspace, issueId, thread.comments, {
      id,
      author: entry.author,
      at,
      ...rest,
      markdown: entry.markdown,
    });
    return saved.ok ? { ok: true, issue, comment: saved.comment, created: true } : invalidIssue(saved.error);
  });
}

export type ChangedComment = { ok: true; comment: IssueComment } | { ok: false; error: string };

/** Sets the state of a comment's answer. A run may end before its caller has written "pending": then the final state stays. */
export function updateIssueCommentDelivery(
  workspace: string,
  issueId: string,
  commentId: string,
  delivery: IssueCommentDelivery,
): Promise<ChangedComment> {
  return changeComment(workspace, issueId, commentId, (comment) => {
    const { delivery: storedDelivery } = comment;
    const ended =
      delivery.state === 'pending' &&
      storedDelivery !== undefined &&
      storedDelivery.state !== 'pending' &&
      storedDelivery.taskId === delivery.taskId;
    return ended ? comment : { ...comment, delivery };
  });
}

/** Stores the progress of the agent that answers a comment. */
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
  const fits = comments.length <= MAX_COMMENTS && Buffer.byteLength(json) <= MAX_THREAD_BYTES;
  if (!fits) return { ok: false, error: 'the Issue has no room for more comments' };
  await writeWorkspaceFile(workspace, threadPath(issueId), json);
  return { ok: true, comment };
}
