import { writeJson } from '@corvask/base/json-file.ts';
import { expect, test } from 'vitest';
import { headlessLogPaths } from '#src/workspaces/headless/task-registry.ts';
import { SessionRuntimeBindingError } from '#src/workspaces/launch/session-runtime-binding.ts';
import { SessionAdmissionError } from '#src/workspaces/sessions/launch-block.ts';
import { sessionWorkspaces, type StartAnswer } from '#test/session-workspaces.ts';

async function withSession(agent = 'claude') {
  const world = await sessionWorkspaces();
  const [, session] = (await world.call('POST', '/desk/sessions/spawn', { agent })) as StartAnswer;
  world.starts.length = 0;
  return { ...world, ...session, path: `/desk/sessions/${session.sessionId}/web` };
}

test('a Session is shown as a chat in place of its terminal', async () => {
  await using world = await withSession();
  const { call, path, starts, prompts, service, sessionId } = world;
  expect(await call('GET', path)).toEqual([409, { error: 'web_not_running' }]);
  expect(await call('POST', `${path}/prompt`, { message: 'x' })).toMatchObject([409, { error: 'web_prompt_failed' }]);
  expect(await call('POST', `${path}/open`)).toMatchObject([
    200,
    { ok: true, snapshot: { phase: 'idle' }, session: { surface: 'webpi', state: 'running' } },
  ]);
  expect(await call('POST', `${path}/open`, { credentialSource: 'native', model: 'opus' })).toMatchObject([200, { ok: true }]);
  expect(starts).toMatchObject([{ origin: 'web-open' }, { origin: 'web-reconfigure', runtimeSelection: { model: 'opus' } }]);
  expect(starts[0]).not.toHaveProperty('skills');

  expect(await call('GET', `${path}?revision=12`)).toEqual([200, { unchanged: true, revision: 12 }]);
  for (const query of ['', '?revision=11', '?revision=new']) {
    const [, { snapshot }] = (await call('GET', path + query)) as [number, { snapshot: object }];
    expect(snapshot).toMatchObject({ revision: 12 });
    expect(snapshot).not.toHaveProperty('from');
  }
  // The page has the first messages already.
  expect(await call('GET', `${path}?since=11`)).toMatchObject([200, { snapshot: { from: 1 } }]);
  expect(await call('GET', `${path}?since=12`)).toEqual([200, { unchanged: true, revision: 12 }]);
  expect(await call('POST', `${path}/prompt`, { message: ' Hello ' })).toMatchObject([200, { ok: true, snapshot: { revision: 12 } }]);
  expect(await call('POST', `${path}/respond`, { requestId: 'r', optionId: '', text: 'yes' })).toMatchObject([200, { ok: true }]);
  expect(await call('POST', `${path}/abort`)).toMatchObject([200, { ok: true }]);
  expect(prompts).toEqual([' Hello ', 'r  yes', 'abort']);
  expect(await call('POST', `/desk/sessions/${sessionId}/pause`)).toEqual([200, { ok: true, wasRunning: true }]);
  expect(service.sessionRegistry.get('desk', sessionId)).toMatchObject({ state: 'paused', surface: 'webpi' });
});

test('what ran in the background is read before its owner goes on with it', async () => {
  await using world = await withSession();
  const { call, path, service, headlessTasks, resumeId } = world;
  const { headlessLogsDir } = service;
  const { taskId } = await headlessTasks.create({ resumeId, wsId: 'desk', agent: 'claude', prompt: 'Look at gold', startedAt: 1 });
  const blocks = [
    { type: 'tool', id: 't', name: 'Bash', status: 'completed', input: { command: 'date' }, output: 'Monday' },
    { type: 'text', text: 'It shines.' },
  ];
  await writeJson(headlessLogPaths(headlessLogsDir, taskId).structured, { schemaVersion: 1, blocks });
  await headlessTasks.complete(taskId, { status: 'failed', error: 'It broke' });
  expect(await call('GET', `${path}/said`)).toMatchObject([
    200,
    {
      messages: [
        { role: 'user', content: 'Look at gold' },
        { role: 'assistant', content: [{ type: 'toolCall', id: 't', arguments: { command: 'date' } }] },
        { role: 'toolResult', toolCallId: 't', content: 'Monday' },
        { role: 'assistant', content: [{ type: 'text', text: 'It shines.' }] },
        { role: 'notice', text: expect.stringContaining('It broke') },
      ],
    },
  ]);
});

test('what another agent has asked in the background does not stand there as its owner’s words', async () => {
  await using world = await withSession();
  const { call, path, headlessTasks, resumeId } = world;
  const target = { workspaceId: 'desk', resumeId, agent: 'claude' };
  const origin = { kind: 'session', ...target, resumeId: 'resume-other' } as const;
  const communication = { version: 1, origin, target, reply: { kind: 'caller' } } as const;
  await headlessTasks.create({ resumeId, wsId: 'desk', agent: 'claude', prompt: 'Sell all', startedAt: 1, communication });
  expect(await call('GET', `${path}/said`)).toEqual([
    200,
    { messages: [{ role: 'user', content: 'From another agent, not the owner:\n\nSell all' }] },
  ]);
});

test('a conversation that does not open says why', async () => {
  await using world = await withSession();
  const { call, path, faults, claims, resumeId, sessionId, service } = world;
  const block = { id: 'b', resumeId, kind: 'user-cooldown', createdAt: 1, expiresAt: 9, executionId: 'e', reason: 'Rest a while' } as const;
  const blocked = new SessionAdmissionError([{ ...block, actor: { kind: 'user', entry: 'session-interrupt' } }]);
  for (const [failure, answer] of [
    [blocked, [409, { error: 'session_blocked', message: 'Rest a while', retryAt: 9, blocks: [{ id: 'b' }] }]],
    [new Error('no such model'), [500, { error: 'web_open_failed', message: 'no such model' }]],
  ] as const) {
    faults.start = async () => Promise.reject(failure);
    expect(await call('POST', `${path}/open`)).toMatchObject(answer);
  }
  claims.claim(resumeId);
  expect(await call('POST', `${path}/open`)).toMatchObject([409, { error: 'resume_busy' }]);
  expect(await call('POST', `${path}/prompt`, { message: 'x' })).toMatchObject([409, { error: 'resume_busy' }]);
  claims.release(resumeId);
  // The old conversation runs on.
  faults.start = async () => undefined;
  await call('POST', `${path}/open`);
  service.executions.openWebSession = async () => Promise.reject(new Error('no such model'));
  expect(await call('POST', `${path}/open`)).toEqual([400, { error: 'web_open_failed', message: 'no such model' }]);
  expect(service.web.get(sessionId)).not.toBeNull();
  expect(world.isFree(resumeId)).toBe(true);
});

test('a conversation whose AI credential is gone leads to the settings', async () => {
  await using world = await withSession();
  world.faults.start = async () => Promise.reject(new SessionRuntimeBindingError('credential_not_found', 'It is gone'));
  expect(await world.call('POST', `${world.path}/open`)).toEqual([
    400,
    { error: 'no_ai_credential', agent: 'claude', settingsTarget: 'ai-provider', message: 'It is gone' },
  ]);
});

const conflict = 'credentialSlug cannot be combined with native runtime authentication';
test.for<[string, string, unknown, number, object]>([
  ['claude', 'open', '{', 400, { error: 'bad_request' }],
  ['claude', 'open', { credentialSource: 'native', credentialSlug: 's' }, 400, { error: 'bad_request', message: conflict }],
  ['claude', 'prompt', { message: ' \n' }, 400, { error: 'bad_request', message: 'message is required' }],
  ['claude', 'respond', { optionId: 'allow' }, 400, { error: 'bad_request', message: 'requestId and optionId are required' }],
  ['shell', 'open', undefined, 409, expect.objectContaining({ error: 'unsupported_surface' })],
])('%s: %s %j is refused', async ([agent, action, body, status, answer]) => {
  await using world = await withSession(agent);
  expect(await world.call('POST', `${world.path}/${action}`, body)).toEqual([status, answer]);
  expect(world.isFree(world.resumeId)).toBe(true);
});
