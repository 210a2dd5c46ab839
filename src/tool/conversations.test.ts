import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { toolWorkspaces } from '#test/tool-workspaces.ts';
import { TakeoverError } from '../workspaces/sessions/session-takeovers.ts';
import { workspaceToolFactories } from './workspace-tool-factories.ts';

const openTools = () => toolWorkspaces({ factories: workspaceToolFactories });
const prompt = 'Why?';

test('an agent hands out work, collects the results and looks closer where one failed', async () => {
  await using tools = await openTools();
  const { agents } = tools;
  const create = (args: object) => tools.call('conversation_create', { prompt: ' Look. ', ...args });
  const first = await create({ wsId: 'lab', model: 'big', effort: 'high', timeoutMs: '1000' });
  expect(first).toMatchObject({
    ok: true,
    status: 'running',
    workspaceId: 'lab',
    workspace: 'lab-tag',
    agent: 'claude',
    resolution: { mode: 'reconstructed', reason: 'explicit-workspace' },
  });
  expect(agents.requests[0]).toMatchObject({
    prompt: 'Look.',
    timeoutMs: 1000,
    callerGone: expect.any(AbortSignal),
    selection: { model: 'big', reasoningEffort: 'high' },
    conversation: { source: { kind: 'session', resumeId: 'resume-ada', workspaceId: 'desk' } },
  });
  const second = await create({ harness: 'chat' });
  const third = await create({ wsId: 'desk' });
  await agents.end(first.taskId, { text: 'Gold fell.' });
  const output = { hasAssistantReply: true, blockCount: 2, toolCalls: 1, toolFailures: 0 };
  await agents.end(second.taskId, { text: 'Half', status: 'failed', error: 'no credit', output });
  await writeFile(agents.home.path('logs', `${second.taskId}.stderr.log`), 'out of credit');

  const collected = tools.call('conversation_collect', {
    taskId: [first, second, first, third, { taskId: 'run-x' }].map(({ taskId }) => taskId),
    timeoutMs: 500,
  });
  await expect.poll(agents.clock.waiting).toContain(500);
  await agents.clock.advance(500);
  expect(await collected).toMatchObject({
    ok: false,
    complete: false,
    count: 4,
    running: 1,
    failed: 1,
    missing: 1,
    results: [
      { ok: true, taskId: first.taskId, assistantText: 'Gold fell.', awaited: true },
      { ok: true, taskId: second.taskId, status: 'failed', error: 'no credit', note: expect.stringMatching(/^It may have done a part/) },
      { ok: true, taskId: third.taskId, status: 'running', awaited: false },
      { ok: false, taskId: 'run-x', error: 'conversation task not found: run-x' },
    ],
  });
  const failed = { taskId: second.taskId };
  expect(await tools.call('conversation_read', failed)).not.toHaveProperty('blocks');
  expect(await tools.call('conversation_read', { ...failed, mode: 'detailed' })).toMatchObject({
    stderrTail: 'out of credit',
    stderrTruncated: false,
    tools: [],
    errors: [],
    blocks: [{ type: 'text', text: 'Half' }],
  });
});

test('an agent waits for a reply that it needs, as long as it wants to', async () => {
  await using tools = await openTools();
  const { agents } = tools;
  await agents.session('resume-eve', 'lab');
  const ask = (args: object) => tools.call('conversation_ask', { resumeId: 'resume-eve', prompt, await: true, ...args });
  const hurried = ask({ timeoutMs: 1000 });
  await expect.poll(agents.clock.waiting).toContain(1000);
  await agents.clock.advance(1000);
  const { taskId, next } = await hurried;
  expect([await hurried, next]).toMatchObject([
    { ok: true, status: 'running', awaited: false, assistantText: null },
    `nerith conversation await --task-id ${taskId}`,
  ]);
  const waiting = tools.call('conversation_await', { taskId });
  await agents.end(taskId, { text: 'Because.' });
  expect(await waiting).toMatchObject({ ok: true, status: 'done', assistantText: 'Because.', awaited: true });
  expect(await waiting).not.toHaveProperty('next');

  agents.launches.admit = async ({ callerGone }) => {
    if (callerGone !== undefined) await once(callerGone, 'abort'); // as for a Session that its owner keeps open
    throw new TakeoverError('takeover_withdrawn');
  };
  expect(await ask({ timeoutMs: 200 })).toEqual({ ok: false, error: 'the Session was in use for all of 200 ms, so nothing was asked' });
});

test.for<[tool: string, args: object]>([
  ['conversation_ask', { resumeId: 'resume-eve', prompt: 'Sell half' }],
  ['conversation_create', { wsId: 'lab', prompt: 'Sell half' }],
  ['issue_run', { id: 'gold' }],
])('%s is repeated since its command had ended before the answer: nothing is asked twice', async ([name, args]) => {
  await using tools = await toolWorkspaces({
    factories: workspaceToolFactories,
    files: {
      '.nerith/issues/gold.md':
        '---\ntitle: Gold\nstatus: todo\nassignee: "@new-each-run"\nwhen: { kind: every, every: 4h }\n---\nSell half.',
    },
  });
  const { agents, service } = tools;
  await agents.session('resume-eve', 'lab');
  service.startIssueRun = (workspaceId, issueId) => agents.scanner.runIssueNow(workspaceId, issueId);
  const command = new AbortController();
  const cutOff = tools.call(name, { ...args, await: true }, 'desk', command.signal);
  await expect.poll(() => agents.headlessTasks.runningCount()).toBe(1);
  const [turn] = agents.headlessTasks.list({ limit: 1 });
  command.abort();
  await cutOff.catch(() => undefined);
  await agents.end(turn!.taskId, { text: 'Sold 5.' });
  expect((await tools.call(name, args)).taskId).toBe(turn!.taskId);
  expect((await tools.call(name, args)).taskId).not.toBe(turn!.taskId); // this one was heard, so he means it
});

test('two Sessions that wait for each other are told so at once', async () => {
  await using tools = await openTools();
  const { agents, service } = tools;
  await agents.session('resume-eve', 'lab');
  const done = service.sessionWaits.begin('resume-eve', 'resume-ada');
  const ask = () => tools.call('conversation_ask', { resumeId: 'resume-eve', prompt, await: true });
  expect(await ask()).toEqual({ ok: false, error: expect.stringContaining('@resume-eve is waiting for you') });
  expect(agents.requests).toEqual([]);
  const { taskId } = await tools.call('conversation_ask', { resumeId: 'resume-eve', prompt });
  expect(await tools.call('conversation_await', { taskId })).toMatchObject({ ok: false });
  await agents.end(taskId);
  expect(await tools.call('conversation_await', { taskId })).toMatchObject({ ok: true, status: 'done' });
  done();
});

test('whoever sent a report to the Inbox can be asked about it', async () => {
  await using tools = await openTools();
  await tools.agents.session('resume-ada');
  const { entryId } = await tools.call('inbox_push', { body: 'Gold fell.' });
  const subject = { kind: 'inbox', id: entryId };
  const asked = await tools.call('conversation_ask', { inboxId: entryId, prompt }, 'lab');
  expect(asked).toMatchObject({ ok: true, subject, resumeId: 'resume-ada', resolution: { mode: 'exact' } });
  expect(tools.agents.requests[0]?.inquiry).toMatchObject({ subject: { kind: 'inbox', entryId }, question: prompt });

  const unsigned = await tools.call('inbox_push', { body: 'From the lab' }, 'lab');
  expect(await tools.call('conversation_ask', { inboxId: unsigned.entryId, prompt })).toMatchObject({
    workspaceId: 'lab',
    resolution: { mode: 'reconstructed', reason: 'non-session-origin' },
  });
});

test.for<[tool: string, args: object, answer: object | string]>([
  [
    'conversation_create',
    { prompt, wsId: 'lab', harness: 'chat' },
    { error: expect.stringMatching(/^conversation create requires exactly one/) },
  ],
  ['conversation_create', { prompt }, { error: expect.stringMatching(/^conversation create requires exactly one/) }],
  ['conversation_ask', { prompt }, { error: expect.stringMatching(/^choose exactly one target/) }],
  ['conversation_ask', { prompt, resumeId: 'a', harness: 'chat' }, { error: expect.stringMatching(/^choose exactly one target/) }],
  [
    'conversation_ask',
    { prompt, wsId: 'lab', credential: 'a', credentialSource: 'native' },
    { error: expect.stringMatching(/exclusive$/) },
  ],
  ['conversation_ask', { prompt, inboxId: 'gone' }, { error: 'inbox entry not found: gone' }],
  [
    'conversation_ask',
    { prompt, resumeId: 'nobody' },
    { status: 'unavailable', resolution: { mode: 'unavailable', reason: 'missing-session' }, error: expect.anything() },
  ],
  [
    'conversation_ask',
    { prompt, wsId: 'nowhere' },
    expect.objectContaining({
      ok: false,
      desks: [
        { id: 'desk', tag: 'desk-tag' },
        { id: 'lab', tag: 'lab-tag' },
      ],
    }),
  ],
  ['conversation_ask', { prompt, wsId: 'lab', agent: 'shell' }, { error: 'unknown agent runtime: shell' }],
  ['conversation_await', { taskId: 'run-x' }, { error: 'conversation task not found: run-x' }],
  ['conversation_ask', { prompt: '  ', wsId: 'lab' }, expect.stringMatching(/^Validation failed: prompt:/)],
  ['conversation_ask', { prompt: 'x'.repeat(16_001), wsId: 'lab' }, expect.stringMatching(/^Validation failed: prompt:/)],
  ['conversation_await', { taskId: 'run-x', timeoutMs: 2_147_478_648 }, expect.stringMatching(/^Validation failed: timeoutMs:/)],
])('%s refuses %o', async ([name, args, answer]) => {
  await using tools = await openTools();
  expect(await tools.call(name, args)).toEqual(typeof answer === 'object' && 'error' in answer ? { ok: false, ...answer } : answer);
  expect(tools.agents.requests).toEqual([]);
});

test('an Issue of another Workspace is one target', async () => {
  await using tools = await openTools();
  await tools.call('conversation_ask', { prompt, issueId: 'gold', wsId: 'LAB-tag' });
  expect(tools.agents.requests[0]?.conversation?.requestedTarget).toEqual({ kind: 'issue', workspaceId: 'lab', issueId: 'gold' });
});
