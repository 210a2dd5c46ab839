import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { manualAgents } from '#test/manual-agents.ts';
import type { ConversationSource } from '../dispatch-communication.ts';
import type { HeadlessCompletion } from '../headless/task-registry.ts';
import { askAgain, settleOpenQuestions } from '../service/open-questions.ts';
import { AgentConversationLog } from '../sessions/conversation-log.ts';
import { recordIssueCommentReply } from './comment-reply.ts';
import { readIssueComments } from './issue-comments.ts';
import { SessionTakeoverDeclinedError } from '../sessions/session-takeovers.ts';
import { CalledOffError } from './called-off.ts';
import { createIssueTalk } from './issue-talk.ts';
import type { IssueComment } from './issue-thread.ts';
import { NOT_STARTED } from './issue-discussion.ts';

const issueFile = 'desk/.nerith/issues/gold.md';
const human = { kind: 'human' } as const;
const bob = { kind: 'session', workspaceId: 'desk', resumeId: 'resume-bob', agent: 'claude' } as const;

/** The Issue "gold" with these settings, on which people and agents comment. */
async function discussion(settings = 'assignee: "@resume-ada"') {
  const at = await manualAgents({ [issueFile]: `---\ntitle: Gold\n${settings}\n---\n\nLook at gold.\n` });
  const [workspace] = at.workspaces;
  if (workspace === undefined) throw new Error('no workspace');
  await at.session('resume-ada');
  const post = (source: ConversationSource = human, text = 'And silver?') =>
    at.issueDiscussion.post({
      workspace,
      issueId: 'gold',
      author: source.kind === 'session' ? `@${source.resumeId}` : 'human',
      text,
      origin: source.kind === 'session' ? source : human,
      source,
    });
  return {
    ...at,
    workspace,
    post,
    async comments(): Promise<IssueComment[]> {
      const thread = await readIssueComments(workspace.dir, 'gold');
      return thread.ok ? thread.comments : [];
    },
    /** Completes a run as the workspace service does. */
    async answer(taskId: string, end: HeadlessCompletion & { text?: string } = {}) {
      await at.end(taskId, end);
      const task = at.headlessTasks.get(taskId);
      const reply = task?.communication?.reply;
      if (task === null || reply?.kind !== 'issue-comment') throw new Error('no answer to a comment');
      const { issueId, commentId } = reply;
      return recordIssueCommentReply(
        { issueWorkspace: workspace, issueId, commentId, task, assistantText: end.text ?? null },
        at.provenanceStore,
      );
    },
    [Symbol.asyncDispose]: () => at[Symbol.asyncDispose](),
  };
}

const scheduled = 'when: { kind: every, every: 4h }';

test.for<[title: string, settings: string, source: ConversationSource, expected: object, asked: object[]]>([
  ['asks the Session that does the Issue', 'assignee: "@resume-ada"', human, { status: 'scheduled' }, [{ resumeId: 'resume-ada' }]],
  [
    'lets another agent ask that Session',
    'assignee: "@resume-ada"\ntimeout: 15m',
    bob,
    {},
    [{ resumeId: 'resume-ada', timeoutMs: 900_000 }],
  ],
  [
    'gives the agent of a chat an hour',
    'assignee: "@resume-ada"\nconnectorDesk: telegram',
    human,
    { status: 'scheduled' },
    [{ resumeId: 'resume-ada', timeoutMs: 3_600_000 }],
  ],
  ['asks no Session for an answer to itself', 'assignee: "@resume-bob"', bob, { status: 'not_requested', reason: 'owner_commented' }, []],
  ['takes what agents write on any other Issue for notes', scheduled, bob, { status: 'not_requested', reason: 'non_human_note' }, []],
  ['asks whoever made an Issue that nobody does', 'priority: low', human, { status: 'scheduled' }, [{ resumeId: undefined }]],
  [
    'has a new Session answer for a schedule',
    `${scheduled}\ncommentPrompt: "{title}: {comment}"`,
    human,
    { status: 'scheduled' },
    [{ resumeId: undefined, prompt: expect.stringMatching(/^Issue gold: Gold\nLook at gold\.\n.*\n\nGold: And silver\?$/s) }],
  ],
  [
    'says when nobody can be reached',
    'assignee: "@resume-nobody"',
    human,
    {
      status: 'failed',
      delivery: {
        state: 'failed',
        targetResumeId: 'resume-nobody',
        error: 'Could not reach an Agent for this Issue: missing-session.',
      },
    },
    [],
  ],
])('a comment %s', async ([, settings, source, expected, asked]) => {
  await using at = await discussion(settings);
  const posted = await at.post(source);
  expect(posted).toMatchObject({ ok: true, delivery: expected });
  expect(at.requests).toMatchObject(asked);
  const delivery = posted.ok && posted.delivery.status !== 'not_requested' ? { delivery: posted.delivery.delivery } : {};
  expect(await at.comments()).toEqual([expect.objectContaining({ markdown: 'And silver?', ...delivery })]);
  expect(at.provenanceStore.list({ limit: 100, action: 'commented' })).toHaveLength(1);
  // He may have said it elsewhere than on the page of the Issue.
  expect(at.reports).toHaveLength(posted.ok && posted.delivery.status === 'failed' ? 1 : 0);
});

test.for<[end: HeadlessCompletion & { text?: string }, delivery: object, reply?: string]>([
  [{ text: ' Silver too. \n' }, { state: 'replied' }, 'Silver too.'],
  [{ text: ' \n' }, { state: 'failed', error: 'The Issue reply Agent finished without a final reply.' }],
  [
    { text: 'Half an ans', status: 'failed', error: 'no credit' },
    { state: 'failed', error: 'no credit' },
  ],
  [
    { status: 'failed', error: 'no credit', output: { hasAssistantReply: false, blockCount: 2, toolCalls: 1, toolFailures: 0 } },
    { state: 'failed', error: 'no credit', mayHaveActed: true },
  ],
  [{ status: 'interrupted' }, { state: 'failed', error: 'The Issue reply run ended as interrupted.' }],
])('a run that ends with %o leaves %o', async ([end, delivery, reply]) => {
  await using at = await discussion();
  const posted = await at.post();
  if (!posted.ok || posted.delivery.status !== 'scheduled') throw new Error('not asked');
  const { taskId } = posted.delivery.delivery;
  for (let times = 0; times < 2; times += 1) await at.answer(taskId, end);
  const [asked, ...replies] = await at.comments();
  expect(asked?.delivery).toMatchObject({ ...delivery, targetResumeId: 'resume-ada', taskId });
  expect(replies).toEqual(
    reply === undefined ? [] : [expect.objectContaining({ author: '@resume-ada', markdown: reply, replyTo: asked?.id })],
  );
  expect(at.provenanceStore.list({ limit: 100, action: 'commented', resumeId: 'resume-ada' })).toHaveLength(replies.length);
});

test.for([
  ['its answer comes all the same', undefined],
  ['where he calls it off, he is told that no agent has read it', new CalledOffError('its Issue was canceled')],
  ['where he keeps the conversation for himself, he is told so, too', new SessionTakeoverDeclinedError()],
] as const)('nobody waits for a Session that is open elsewhere, and %s', async ([, refusal]) => {
  await using at = await discussion();
  const approval = Promise.withResolvers<void>();
  at.launches.admit = () => approval.promise;
  const posting = at.post();
  await expect.poll(() => at.requests.length).toBe(1);
  await at.clock.advance(3000);
  const waiting = { state: 'pending', targetResumeId: 'resume-ada', taskId: NOT_STARTED };
  expect(await posting).toMatchObject({ ok: true, delivery: { status: 'scheduled', delivery: waiting } });
  expect((await at.comments())[0]?.delivery).toEqual(waiting);
  if (refusal) approval.reject(refusal);
  else approval.resolve();
  const delivery = refusal ? { state: 'failed' } : { taskId: expect.stringMatching(/^run-/) };
  await expect.poll(async () => (await at.comments())[0]?.delivery).toMatchObject(delivery);
  expect(at.reports).toEqual(refusal ? [expect.stringMatching(/^No agent has read what you wrote: “And silver\?”\. /)] : []);
});

test('a comment that the stop left without anybody to answer it says so', async () => {
  await using at = await discussion(scheduled);
  at.launches.admit = () => new Promise(() => undefined); // until the stop
  void at.post();
  await expect.poll(() => at.requests.length).toBe(1);
  const conversationLog = await AgentConversationLog.open({ path: at.home.path('conversations.jsonl'), log: at.log });
  const { headlessLogsDir } = at.service;
  await settleOpenQuestions({ ...at, ...(await at.load()), headlessLogsDir, conversationLog });
  const error = 'Brivora stopped before the Agent could be asked.';
  expect((await at.comments()).map(({ delivery }) => delivery)).toEqual([{ state: 'failed', error }]);
});

test('a start settles every comment and conversation that the last runtime left open', async () => {
  await using at = await discussion();
  const conversationLog = await AgentConversationLog.open({ path: at.home.path('conversations.jsonl'), log: at.log });
  const tasks: string[] = [];
  for (let number = 0; number < 3; number += 1) {
    const posted = await at.post();
    if (!posted.ok || posted.delivery.status !== 'scheduled') throw new Error('not asked');
    tasks.push(posted.delivery.delivery.taskId);
    const task = at.headlessTasks.get(posted.delivery.delivery.taskId);
    await conversationLog.recordDispatch(task!, at.requests[number]!.conversation!);
  }
  at.launches.admit = () => new Promise(() => undefined); // until the stop
  void at.post();
  await expect.poll(async () => (await at.comments())[3]?.delivery).toMatchObject({ taskId: NOT_STARTED });
  await at.answer(tasks[0]!, { text: 'First.' });
  await conversationLog.recordCompletion({ taskId: tasks[0]!, status: 'done', finishedAt: 1, assistantText: 'First.' });
  await at.end(tasks[1]!, { text: 'Second.' });

  const { headlessLogsDir } = at.service;
  const settle = async () => settleOpenQuestions({ ...at, ...(await at.load()), headlessLogsDir, conversationLog });
  await settle();
  const thread = await at.comments();
  expect(thread.slice(0, 4).map(({ delivery }) => delivery)).toMatchObject([
    { state: 'replied' },
    { state: 'replied', replyCommentId: `comment-reply-${tasks[1]}` },
    { state: 'failed', taskId: tasks[2], error: 'The Issue reply run ended as interrupted.' },
    { state: 'failed', error: 'Brivora stopped before the Agent could be asked.' },
  ]);
  expect(thread.slice(4).map(({ markdown }) => markdown)).toEqual(['First.', 'Second.']);
  // What no agent was asked, the next run has to know.
  const said = await createIssueTalk(at)({ workspaceId: 'desk', issueId: 'gold' }, 0);
  expect(said.filter((one) => one.resumeId !== 'resume-ada')).toMatchObject([{ text: expect.stringContaining('And silver?') }]);
  const { entries } = conversationLog.query();
  expect(entries.map(({ status, assistantText }) => `${status}: ${assistantText}`).toSorted()).toEqual([
    'done: First.',
    'done: Second.',
    'interrupted: null',
  ]);
  const before = await readFile(at.home.path('desk/.nerith/issues/gold.comments.json'), 'utf8');
  await settle();
  expect(await readFile(at.home.path('desk/.nerith/issues/gold.comments.json'), 'utf8')).toBe(before);
  expect(at.reports).toEqual([expect.stringMatching(/^You wrote: “And silver\?”\./)]);

  at.launches.admit = async () => undefined;
  for (const words of (await at.load()).ownerWords.takeUnasked()) await askAgain(words, at);
  expect(at.requests).toHaveLength(5);
  expect((await at.comments())[3]?.delivery).toMatchObject({ state: 'pending', taskId: expect.stringMatching(/^run-/) });
});

test('a run that begins while its owner writes a comment is told of it', async () => {
  await using at = await discussion();
  const posting = at.post(human, 'From now on 50.');
  const said = await createIssueTalk(at)({ workspaceId: 'desk', issueId: 'gold' }, 0);
  expect(said).toMatchObject([{ text: expect.stringContaining('From now on 50.') }]);
  await posting;
});
