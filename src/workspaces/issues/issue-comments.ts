// The comments of an Issue lie beside it in files that only this process writes. When the file is full, its older half moves to one of its own.
import { randomUUID } from 'node:crypto';
import { errorMessage, succeeds } from '@corvask/base/error-code.ts';
import { followInside, resolveInside } from '@corvask/base/inside-directory.ts';
import { jsonText } from '@corvask/base/json-file.ts';
import { inQueue } from '@corvask/base/write-queue.ts';
import { foreignWork } from '#src/core/foreign-work.ts';
import type { ListPage } from '#src/core/record-log.ts';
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
  type ThreadFile,
} from './issue-thread.ts';

/** Longer threads are read in the room for foreign work. */
const MAX_DIRECT_READ_BYTES = 1 << 18;

/** The newest comments, and all that wait for an answer, oldest first. Never throws. */
export const readIssueComments = (workspace: string, issueId: string): Promise<IssueThread> => readThreadFile({ workspace, issueId });

/** How many older parts the thread has. */
export async function olderThreadParts(workspace: string, issueId: string): Promise<number> {
  const isThere = (part: number) => succeeds(followInside(workspace, threadPath(issueId, part)));
  let parts = 0;
  while (await isThere(parts + 1)) parts += 1;
  return parts;
}

/**
 * Comments of the whole thread, the newest first. `before` names the part and the comment after which the list goes on; part 0 is the
 * file with the newest ones.
 */
export async function listIssueComments(
  workspace: string,
  issueId: string,
  { before = '0', limit }: { before?: string | undefined; limit: number },
): Promise<ListPage<IssueComment>> {
  const [place = '', commentId] = before.split(/-(.*)/s);
  const parts = await olderThreadParts(workspace, issueId);
  const newest = await readIssueComments(workspace, issueId);
  const newestIds = new Set(newest.ok ? newest.comments.map(({ id }) => id) : []);
  // It has moved to the next part since the list began.
  const hasMoved = place === '0' && commentId !== undefined && newest.ok && !newestIds.has(commentId);
  const part = hasMoved ? parts : Math.min(parts, Number(place) || 0);
  const thread = part === 0 ? newest : await readThreadFile({ workspace, issueId, part });
  if (!thread.ok) throw new Error(`${threadPath(issueId, part || undefined)} cannot be read: ${thread.error}`);
  const end = thread.comments.findIndex(({ id }) => id === commentId);
  const earlier = end < 0 ? thread.comments : thread.comments.slice(0, end); // rather some of them twice than any left out
  // A crash while comments moved leaves them in both files.
  const comments = part === 0 ? earlier : earlier.filter(({ id }) => !newestIds.has(id));
  const items = comments.slice(-limit).toReversed();
  const next = part === 0 ? parts : part - 1;
  return { items, before: items.length < comments.length ? `${part}-${items.at(-1)?.id}` : next > 0 ? `${next}` : undefined };
}

const refusal = (reason: string): IssueThread => ({ ok: false, error: `invalid comments sidecar: ${reason}` });

async function readThreadFile(file: ThreadFile): Promise<IssueThread> {
  const short = await readIssueThread({ ...file, maxBytes: MAX_DIRECT_READ_BYTES });
  if (short) return short;
  const thread = foreignWork('readIssueThread', { ...file, maxBytes: MAX_THREAD_BYTES });
  return thread.then(
    (read) => read ?? refusal('it is too large to be read'),
    (error: unknown) => refusal(errorMessage(error)),
  );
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

/** Puts a new text in the place of one that no agent was asked about yet. */
export const rewriteIssueComment = (
  workspace: string,
  issueId: string,
  commentId: string,
  content: Pick<IssueComment, 'markdown' | 'at' | 'queueIds'>,
): Promise<ChangedComment> => changeComment(workspace, issueId, commentId, (comment) => ({ ...comment, ...content }));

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
  let comments = isNew ? [...thread, comment] : thread.map((other) => (other.id === comment.id ? comment : other));
  let text = threadText(issueId, comments);
  while (text === undefined) {
    const newest = await moveOlderHalf(workspace, issueId, comments);
    if (newest === undefined) return { ok: false, error: 'the Issue has no room for more comments' };
    comments = newest;
    text = threadText(issueId, comments);
  }
  await writeWorkspaceFile(workspace, threadPath(issueId), text);
  return { ok: true, comment };
}

/** Undefined for more comments than a file holds. */
function threadText(issueId: string, comments: readonly IssueComment[]): string | undefined {
  const text = comments.length <= MAX_COMMENTS ? jsonText({ version: 1, issueId, comments }) : undefined;
  return text !== undefined && Buffer.byteLength(text) <= MAX_THREAD_BYTES ? text : undefined;
}

/**
 * Writes the older half to a part of its own, and gives the others, which are to be written next; undefined when nothing can move. What
 * waits for an answer stays, since it is looked for in the newest file.
 */
async function moveOlderHalf(workspace: string, issueId: string, comments: IssueComment[]): Promise<IssueComment[] | undefined> {
  const old = comments.slice(0, Math.floor(comments.length / 2)).filter(({ delivery }) => delivery?.state !== 'pending');
  if (old.length === 0) return undefined;
  const parts = await olderThreadParts(workspace, issueId);
  const last = parts === 0 ? undefined : await readThreadFile({ workspace, issueId, part: parts });
  const ids = new Set(comments.map(({ id }) => id));
  // A crash came between the two files the last time: the part is written once more.
  const isRepeated = last?.ok === true && last.comments.every(({ id }) => ids.has(id));
  const text = jsonText({ version: 1, issueId, comments: old });
  await writeWorkspaceFile(workspace, threadPath(issueId, isRepeated ? parts : parts + 1), text, { sync: true });
  const moved = new Set(old);
  return comments.filter((comment) => !moved.has(comment));
}
