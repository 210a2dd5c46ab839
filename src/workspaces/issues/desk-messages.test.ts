import { expect, test } from 'vitest';
import { manualAgents } from '#test/manual-agents.ts';
import type { HeadlessTaskRecord } from '../headless/task-registry.ts';
import { projectDeskComment, addDeskRunComment } from './desk-messages.ts';
import { readIssueComments } from './issue-comments.ts';
import type { IssueRecord } from './issue-document.ts';

const issue = { id: 'chat', connectorDesk: 'telegram', status: 'canceled' } as IssueRecord;
const comment = { id: 'c1', author: 'human', at: '', markdown: ' Hello. ' };
/** A run that answers an Issue, and whose turn a chat shows. */
const runOf = (issueId: string, status = 'running', kind = 'issue-run') =>
  ({
    taskId: 'run-1',
    status,
    communication: {
      reply: { kind, workspaceId: 'desk', issueId },
      delivery: { connectorId: 'feishu', source: 'automation', contentWorkspaceId: 'lab' },
    },
  }) as HeadlessTaskRecord;
const own = { adapterId: 'feishu', conversationId: 'run-1', workspaceId: 'lab', source: 'automation' };

test.for<[who: string, given: Partial<Parameters<typeof projectDeskComment>[0]>, expected: object | undefined]>([
  ['the owner', {}, { id: 'desk-c1', adapterId: 'telegram', conversationId: 'c1', phase: 'final', source: 'conversation', text: 'Hello.' }],
  ['an answer', { comment: { ...comment, replyTo: 'c0' } }, { conversationId: 'c0' }],
  ['the chat itself', { comment: { ...comment, via: 'telegram' } }, undefined],
  ['somebody at an ordinary Issue', { issue: { id: 'chat' } as IssueRecord }, undefined],
  ["the desk's own run", { run: runOf('chat') }, { ...own, phase: 'progress' }],
  ["the desk's own run, which is over", { run: runOf('chat', 'done') }, { ...own, phase: 'final' }],
  [
    'the run of another Issue',
    { run: runOf('gold') },
    { adapterId: 'telegram', conversationId: 'c1', phase: 'final', source: 'automation' },
  ],
  ['a run that answers somebody else', { run: runOf('chat', 'running', 'caller') }, { conversationId: 'c1', source: 'conversation' }],
])('the chat hears of a comment by %s', ([, given, expected]) => {
  const message = projectDeskComment({ workspaceId: 'desk', issue, comment, ...given });
  if (expected === undefined) expect(message).toBeUndefined();
  else expect(message).toMatchObject(expected);
});

test.for<[what: string, change: Partial<HeadlessTaskRecord>, text: string, settings: string, kept: number]>([
  ['what it said', {}, ' Gold fell. ', 'connectorDesk: telegram', 1],
  ['nothing of a failed run', { status: 'failed' }, 'Half', 'connectorDesk: telegram', 0],
  ['no silence', {}, ' ', 'connectorDesk: telegram', 0],
  ['nothing once it is turned off', {}, 'Gold fell.', 'connectorDesk: telegram\nstatus: canceled', 0],
  ['nothing of another chat', {}, 'Gold fell.', 'connectorDesk: feishu', 0],
])('a desk that woke by itself keeps %s', async ([, change, text, settings, kept]) => {
  await using at = await manualAgents({ 'desk/.nerith/issues/chat.md': `---\ntitle: Chat\n${settings}\n---\n` });
  const metadata = { kind: 'connector-cron-issue', connectorId: 'telegram' } as const;
  const trigger = { kind: 'issue', workspaceId: 'desk', issueId: 'chat', metadata } as const;
  const run = { taskId: 'run-1', status: 'done', resumeId: 'resume-ada', agent: 'claude', wsId: 'lab', finishedAt: 5 } as const;
  const task = { ...run, trigger, ...change } as HeadlessTaskRecord;
  for (let times = 0; times < 2; times += 1) await addDeskRunComment({ task, assistantText: text }, { ...at.service, ...at });
  const thread = await readIssueComments(at.home.path('desk'), 'chat');
  const stamp = { id: 'comment-fire-run-1', author: '@resume-ada', markdown: 'Gold fell.' };
  expect(thread).toEqual({ ok: true, comments: kept ? [expect.objectContaining(stamp)] : [] });
  expect(at.provenanceStore.list({ limit: 100, resumeId: 'resume-ada' })).toHaveLength(kept);
});
