import { readFile, symlink, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { renderIssueCommentPrompt } from './comment-prompt.ts';
import {
  appendIssueComment,
  listIssueComments,
  olderThreadParts,
  readIssueComments,
  updateIssueCommentDelivery,
  updateIssueCommentProgress,
} from './issue-comments.ts';
import type { IssueCommentDelivery } from './issue-thread.ts';

const thread = '.nerith/issues/a.comments.json';
const workspace = () => tempHome({ '.nerith/issues/a.md': '---\ntitle: T\n---\n', '.nerith/issues/bad.md': '' });
const progress = (assistantText: string, updatedAt = 1) => ({
  updatedAt,
  assistantText,
  blocks: [],
  metrics: { textBlocks: 1, toolCalls: 0, toolFailures: 0 },
});

test('many comments at once, with progress between them, are all there and in order', async () => {
  await using home = await workspace();
  const delivery: IssueCommentDelivery = { state: 'pending', targetResumeId: 'resume-x', taskId: 'run-1' };
  await appendIssueComment(home.root, 'a', 'human', 'asked', { id: 'asked', delivery });
  const numbers = Array.from({ length: 50 }, (_, number) => `${number}`);
  await Promise.all(
    numbers.flatMap<Promise<unknown>>((number) => [
      appendIssueComment(home.root, 'a', ' human ', ` ${number} `),
      updateIssueCommentProgress(home.root, 'a', 'asked', progress(number)),
    ]),
  );
  const read = await readIssueComments(home.root, 'a');
  expect(read.ok && read.comments.map(({ markdown }) => markdown)).toEqual(['asked', ...numbers]);
  expect(read.ok && read.comments[0]?.delivery).toMatchObject({ state: 'pending', progress: { assistantText: '49' } });
  expect(read.ok && new Set(read.comments.map(({ id }) => id)).size).toBe(51);
});

test('a comment with a known id is written once', async () => {
  await using home = await workspace();
  const append = (markdown: string) => appendIssueComment(home.root, 'a', 'human', markdown, { id: 'one', at: 'now', via: 'telegram' });
  expect(await append('first')).toMatchObject({ ok: true, created: true, issue: { id: 'a' } });
  const before = await readFile(home.path(thread), 'utf8');
  expect(await append('again')).toMatchObject({ ok: true, created: false, comment: { markdown: 'first' } });
  expect(await readFile(home.path(thread), 'utf8')).toBe(before);
  expect(before).toBe(
    `${JSON.stringify({ version: 1, issueId: 'a', comments: [{ id: 'one', author: 'human', at: 'now', markdown: 'first', via: 'telegram' }] }, null, 2)}\n`,
  );
});

test.for([
  ['a', ' ', 'text', { reason: 'invalid', error: 'author and comment markdown must be non-empty' }],
  ['a', 'human', '\n', { reason: 'invalid', error: 'author and comment markdown must be non-empty' }],
  ['bad', 'human', 'text', { reason: 'invalid', error: 'missing YAML frontmatter (expected a leading `---` block)' }],
  ['none', 'human', 'text', { reason: 'not_found' }],
  ['A', 'human', 'text', { reason: 'not_found' }],
  ['../a', 'human', 'text', { reason: 'not_found' }],
] as const)('a comment on %s by "%s"', async ([id, author, markdown, expected]) => {
  await using home = await workspace();
  expect(await appendIssueComment(home.root, id, author, markdown)).toEqual({ ok: false, ...expected });
});

test('a delivery goes forward only, and progress belongs to a pending one', async () => {
  await using home = await workspace();
  await appendIssueComment(home.root, 'a', 'human', 'text', { id: 'one' });
  const deliver = async (delivery: IssueCommentDelivery) => {
    const changed = await updateIssueCommentDelivery(home.root, 'a', 'one', delivery);
    return changed.ok && changed.comment.delivery?.state;
  };
  const report = (text: string, at?: number) => updateIssueCommentProgress(home.root, 'a', 'one', progress(text, at));
  expect(await report('early')).toEqual({ ok: false, error: 'comment is not awaiting a reply: one' });
  expect(await deliver({ state: 'pending', targetResumeId: 'resume-x', taskId: 'run-1' })).toBe('pending');
  expect([await report('working'), await report('working', 2)]).toMatchObject([{ changed: true }, { changed: false }]);
  // The run failed before its caller could say that it had begun.
  expect(await deliver({ state: 'failed', targetResumeId: 'resume-x', taskId: 'run-1', error: 'no agent' })).toBe('failed');
  expect(await deliver({ state: 'pending', targetResumeId: 'resume-x', taskId: 'run-1' })).toBe('failed');
  expect(await deliver({ state: 'pending', targetResumeId: 'resume-x', taskId: 'run-2' })).toBe('pending');
  expect(await updateIssueCommentDelivery(home.root, 'a', 'two', { state: 'failed', error: 'x' })).toEqual({
    ok: false,
    error: 'comment not found: two',
  });
});

test.for([
  ['{', /^invalid comments JSON: /],
  ['{"version":1,"issueId":"a","comments":[{}]}', /^invalid comments sidecar: /],
  ['{"version":1,"issueId":"b","comments":[]}', /^comments sidecar belongs to b$/],
] as const)('an unreadable thread %s is left alone', async ([text, error]) => {
  await using home = await workspace();
  await writeFile(home.path(thread), text);
  expect(await readIssueComments(home.root, 'a')).toEqual({ ok: false, error: expect.stringMatching(error) });
  expect(await appendIssueComment(home.root, 'a', 'human', 'text')).toMatchObject({ ok: false, reason: 'invalid' });
  expect(await readFile(home.path(thread), 'utf8')).toBe(text);
});

test('a link that leads out is no thread', async () => {
  await using home = await workspace();
  await symlink('/etc/hosts', home.path(thread));
  expect(await readIssueComments(home.root, 'a')).toEqual({ ok: false, error: expect.stringMatching(/^invalid comments sidecar: /) });
});

test('a prompt takes each value as it is', () => {
  const variables = { comment: 'see {title} and $&', title: 'T' };
  expect(renderIssueCommentPrompt('{comment} {title} {id} {comment}', variables)).toBe('see {title} and $& T {id} see {title} and $&');
  expect(renderIssueCommentPrompt(undefined, variables)).toContain('(T)');
});

const comment = (number: number) => ({ id: `c${number}`, author: 'human', at: 'now', markdown: `${number}` });

test('a chat goes on after its 20,000th message, the first can still be read, and a crash on the way doubles none', async () => {
  const comments = Array.from({ length: 20_000 }, (_, number) => comment(number));
  const waiting = { ...comment(3), delivery: { state: 'pending', targetResumeId: 'r', taskId: 't' } };
  const full = JSON.stringify({ version: 1, issueId: 'a', comments: comments.with(3, waiting) });
  await using home = await tempHome({ '.nerith/issues/a.md': '---\ntitle: T\n---\n', [thread]: full });
  const listed = async () => {
    const newest = await readIssueComments(home.root, 'a');
    const parts = await olderThreadParts(home.root, 'a');
    const ids: string[] = [];
    for (let before: string | undefined = '0'; before !== undefined;) {
      const page = await listIssueComments(home.root, 'a', { before, limit: 7000 });
      ids.push(...page.items.map(({ id }) => id));
      ({ before } = page);
    }
    return { parts, newest: newest.ok && newest.comments.length, all: ids.length, different: new Set(ids).size, last: ids.at(-1) };
  };
  const { before } = await listIssueComments(home.root, 'a', { limit: 15_000 });
  expect(await appendIssueComment(home.root, 'a', 'human', 'one more')).toMatchObject({ ok: true, created: true });
  expect((await listIssueComments(home.root, 'a', { before, limit: 1 })).items).toMatchObject([{ id: 'c4999' }]); // it has moved
  const moved = { parts: 1, newest: 10_002, all: 20_001, different: 20_001, last: 'c0' };
  expect(await listed()).toEqual(moved);
  await writeFile(home.path(thread), full); // as a crash between the two files leaves it
  expect(await listed()).toEqual({ ...moved, newest: 20_000, all: 20_000, different: 20_000 });
  await appendIssueComment(home.root, 'a', 'human', 'one more');
  expect(await listed()).toEqual(moved);
});
