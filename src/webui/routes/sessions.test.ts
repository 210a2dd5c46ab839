/*
 * Sends requests to the Session routes in a world made by `sessionWorkspaces`, and checks the
 * answers together with what they caused. `starts` lists what each agent was launched with,
 * `activity` lists the events, and `isFree` tells whether a claim on a Session is still held.
 * Tests that begin with `resting` get a paused Session and emptied lists, so they count from zero.
 * `faults.start` and promises that a test resolves itself hold a launch at a chosen moment, which
 * makes the overlapping cases repeatable.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { sessionWorkspaces, type StartAnswer } from '#test/session-workspaces.ts';

/** A Session of "desk" that rests, and whose conversation its agent has named. */
async function resting(body: object = {}) {
  const world = await sessionWorkspaces();
  const [, session] = (await world.call('POST', '/desk/sessions/spawn', body)) as StartAnswer;
  const { sessionId, resumeId } = session;
  // Gives the Session a conversation to resume. The failure is swallowed because the shell test
  // comes through here too, with an agent other than the `claude` named in this call.
  await world.service.resumeRegistry.ensure({ resumeId, wsId: 'desk', agent: 'claude', agentSessionId: 'native' }).catch(() => undefined);
  await world.call('POST', `/desk/sessions/${sessionId}/pause`);
  // Emptied in place, since the world goes on writing to these same arrays. Assigning new ones
  // would cut the tests off from them.
  world.starts.length = 0;
  world.activity.length = 0;
  // The spread also carries the async dispose method along, which lets callers write `await
  // using`.
  return { ...world, sessionId, resumeId, path: `/desk/sessions/${sessionId}` };
}

test('a Session lives from its first prompt to its end', async () => {
  await using world = await sessionWorkspaces();
  const { call, starts, activity, service } = world;
  // Each odd value has its own fate: ` opus ` is trimmed to `opus`, the unknown effort is dropped,
  // and `../other` is no valid id, so the route treats it as absent and begins a new Session.
  const wish = { agent: 'claude', model: ' opus ', reasoningEffort: 'enormous', resumeId: '../other' };
  const [status, session] = (await call('POST', '/desk/sessions/spawn', { ...wish, initialPrompt: ' Look at BTC ' })) as StartAnswer;
  expect(status).toBe(201);
  expect(session).toMatchObject({ wsId: 'desk', name: 'c1', pid: 7, agent: 'claude', startedAt: 1, title: 'Look at BTC' });
  expect(starts).toMatchObject([{ surface: 'terminal', origin: 'session-spawn', initialPrompt: 'Look at BTC', resume: undefined }]);
  const { sessionId, resumeId } = session;
  const binding = { version: 1, credential: { source: 'native' }, model: 'opus' };
  expect(service.resumeRegistry.get(resumeId)).toMatchObject({
    runtimeBinding: binding,
    metadata: { createdBy: { kind: 'interactive', surface: 'spawn' } },
  });
  expect(service.sessionRegistry.get('desk', sessionId)).toMatchObject({ state: 'running', surface: 'terminal' });

  const path = `/desk/sessions/${sessionId}`;
  // This resume launches nothing, which is why the later real one is found at `starts[1]` and not
  // at `starts[2]`.
  expect(await call('POST', `${path}/resume`)).toEqual([200, { ok: true, alreadyRunning: true }]);
  expect(await call('POST', `${path}/pause`)).toEqual([200, { ok: true, wasRunning: true }]);
  // Stopping what already rests succeeds, and `wasRunning` tells the difference.
  expect(await call('POST', `${path}/stop`)).toEqual([200, { ok: true, wasRunning: false }]);
  await service.resumeRegistry.ensure({ resumeId, wsId: 'desk', agent: 'claude', agentSessionId: 'native' });
  // A first prompt that is still stored would be sent again at the next start in place of resuming
  // `native`, so it has to be gone before the resume below.
  await service.sessionRegistry.update('desk', sessionId, { firstPrompt: undefined }); // the agent has it
  expect(await call('POST', `${path}/resume`)).toMatchObject([200, { ok: true, sessionId, resumeId, pid: 7, title: 'Look at BTC' }]);
  expect(starts[1]).toMatchObject({ origin: 'session-resume', resume: { agentSessionId: 'native' }, sessionRuntime: { binding } });
  expect(await call('DELETE', path)).toEqual([200, { ok: true, wasRunning: true }]);
  // Deleting keeps the identity and marks it. The refusals below depend on that mark: without the
  // entry there would be nothing to tell a deleted Session from an unknown one.
  expect(service.resumeRegistry.get(resumeId)).toMatchObject({ presence: 'deleted' });
  // A page that still shows it must not start an agent that no list shows.
  const doors = [
    ['POST', `${path}/resume`],
    ['POST', `${path}/web/open`],
    ['POST', `${path}/web/prompt`, { message: 'Go on' }],
    ['POST', '/desk/sessions/spawn', { resumeId }],
    ['POST', `/desk/resumes/${resumeId}/session`],
    ['PUT', `${path}/runtime`, { credentialSource: 'native' }],
    ['PATCH', `/desk/resumes/${resumeId}/metadata`, { displayName: 'Ada' }],
  ] as const;
  // The door is passed as the message, so a failure names the route that let the Session through.
  for (const [method, door, body] of doors) {
    expect(await call(method, door, body), door).toMatchObject([409, { error: 'resume_deleted' }]);
  }
  // The resume of a running Session and the stop of a resting one leave no entry. A pause ends as
  // `paused`, a deletion of a running Session as `interrupted`.
  expect(activity).toEqual([
    'session.born',
    'runtime.started terminal',
    'runtime.stopped terminal paused',
    'runtime.started terminal',
    'runtime.stopped terminal interrupted',
  ]);
  // What was chosen last is what the next one begins with.
  await call('POST', '/desk/sessions/spawn', {});
  // The body was empty, yet the third start has the model `opus`: the choice outlives the deleted
  // Session. `toEqual` also proves that no effort was stored from the first wish.
  expect(starts[2]?.sessionRuntime?.binding).toEqual(binding);
  expect(world.isFree(resumeId)).toBe(true);
});

test('a background turn that waits for a Session does not start there while it is being deleted', async () => {
  await using world = await sessionWorkspaces();
  const { call, service, resumeRegistry } = world;
  const [, { sessionId: recordId, resumeId }] = (await call('POST', '/desk/sessions/spawn', {})) as StartAnswer;
  await service.sessionRegistry.update('desk', recordId, { scrollbackFile: 'old' });
  // `looked` resolves once the waiting turn gets as far as `confirm`, and `presences` keeps what
  // it found there.
  const [looked, presences] = [Promise.withResolvers<void>(), [] as unknown[]];
  service.scrollbackStore.remove = () => delay(600); // the queue is looked at twice meanwhile
  const needs = {
    reservePlace: () => () => undefined,
    async confirm() {
      presences.push(resumeRegistry.get(resumeId)?.presence);
      looked.resolve();
    },
  };
  // Not awaited, because the Session is running and the turn has to be waiting when the deletion
  // begins.
  const waiting = world.takeovers.acquire(
    { workspaceId: 'desk', recordId, resumeId },
    { kind: 'schedule', entry: 'x' },
    60,
    undefined,
    needs,
  );
  expect(await call('DELETE', `/desk/sessions/${recordId}`)).toEqual([200, { ok: true, wasRunning: true }]);
  await looked.promise;
  // A turn let in before the deletion was recorded would have left its earlier presence in this
  // list.
  expect(presences).toEqual(['deleted']);
  await (
    await waiting
  )();
});

test('a Session that retired with its workspace is refused for the same reason wherever it is to go on', async () => {
  await using world = await resting();
  const { call, resumeId, path, workspaces, headlessTasks } = world;
  // The task shares the resume id, which opens the sixth door: going on from a headless task.
  const { taskId } = await headlessTasks.create({ wsId: 'desk', resumeId, agent: 'claude', prompt: 'Look', startedAt: 1 });
  await world.resumeRegistry.retireWorkspace('desk', { reason: 'done', successors: {} });
  // Takes `desk` out of the list, so a route that looks for the workspace before the identity
  // would answer 404 instead of `resume_retired`.
  workspaces.shift();
  const doors = [
    [`${path}/resume`],
    [`${path}/web/open`],
    [`${path}/web/prompt`, { message: 'Go on' }],
    ['/desk/sessions/spawn', { resumeId }],
    [`/desk/resumes/${resumeId}/session`],
    [`/desk/headless/${taskId}/session`],
  ] as const;
  for (const [door, body] of doors) expect(await call('POST', door, body), door).toMatchObject([409, { error: 'resume_retired' }]);
  // Without a resume id there is no identity to explain the absence, so the plain 404 remains.
  expect(await call('POST', '/desk/sessions/spawn')).toEqual([404, { error: 'not_found' }]);
});

test('a Session that something else is using is not deleted', async () => {
  await using world = await resting();
  // The claim stands for another user of the Session. It is paused, so only the claim can be the
  // cause of the refusal.
  world.claims.claim(world.resumeId);
  expect(await world.call('DELETE', world.path)).toMatchObject([409, { error: 'resume_busy' }]);
});

test('a Session whose agent was ended before it began gets its first prompt at the next start', async () => {
  await using world = await resting({ initialPrompt: 'Look at BTC' });
  const { call, starts, path, resumeId } = world;
  await call('POST', `${path}/resume`); // Claude Code has no conversation of that id
  await call('POST', `${path}/pause`);
  await call('POST', '/desk/sessions/spawn', { resumeId });
  // Expected twice, once for the resume and once for the spawn by `resumeId`. Although `native` is
  // registered, the stored first prompt wins and `resume` stays undefined.
  const start = { initialPrompt: 'Look at BTC', resume: undefined };
  expect(starts).toMatchObject([start, start]);
});

test('an existing Session is continued by its identity, as it is', async () => {
  await using world = await resting();
  const { call, starts, resumeId, service, claims } = world;
  const spawn = (body: object) => call('POST', '/desk/sessions/spawn', { resumeId, ...body });
  // An existing Session keeps its agent and its AI access, so a spawn that names others is refused
  // instead of changing them.
  expect(await spawn({ model: 'opus' })).toMatchObject([400, { error: 'resume_binding_conflict' }]);
  expect(await spawn({ agent: 'codex' })).toMatchObject([400, { error: 'resume_wrong_agent' }]);
  claims.claim(resumeId);
  expect(await spawn({})).toMatchObject([409, { error: 'resume_busy' }]);
  claims.release(resumeId);
  // The prompt is not refused but left out: the route passes on a prompt only when it begins a new
  // Session.
  expect(await spawn({ initialPrompt: 'ignored' })).toMatchObject([201, { resumeId, sessionId: world.sessionId }]);
  // `toMatchObject` compares the length of arrays too, so the three refused attempts have started
  // nothing.
  expect(starts).toMatchObject([{ resume: { agentSessionId: 'native' }, initialPrompt: undefined }]);
  // This identity belongs to `lab` and has no agent session id. From `desk` it fails on the
  // workspace, and from `lab` itself on having no conversation to resume.
  await service.resumeRegistry.ensure({ resumeId: 'resume-new', wsId: 'lab', agent: 'claude' });
  expect(await spawn({ resumeId: 'resume-new' })).toMatchObject([400, { error: 'resume_wrong_workspace' }]);
  expect(await call('POST', '/lab/sessions/spawn', { resumeId: 'resume-new' })).toMatchObject([409, { error: 'resume_not_ready' }]);
  expect(world.isFree(resumeId)).toBe(true);
});

// Each row gives method, path, body, status and a part of the answer. `test.for` hands a row over
// as one array, hence the destructuring in the callback.
test.for<[string, string, unknown, number, object]>([
  ['POST', '/none/sessions/spawn', {}, 404, { error: 'not_found' }],
  ['POST', '/desk.1/sessions/spawn', {}, 404, { error: 'not_found' }],
  ['POST', '/desk/sessions/spawn', { initialPrompt: 5 }, 400, { error: 'bad_request' }],
  ['POST', '/desk/sessions/spawn', { agent: 'nobody' }, 400, { error: 'unknown_agent', message: 'no adapter: nobody' }],
  ['POST', '/desk/sessions/spawn', { agent: 'shell', model: 'm' }, 400, { error: 'runtime_selection_unsupported' }],
  ['POST', '/desk/sessions/spawn', { credentialSlug: 'none' }, 400, { error: 'credential_not_found' }],
  ['POST', '/desk/sessions/spawn', { resumeId: 'resume-none' }, 404, { error: 'resume_not_found' }],
  ['POST', '/lab/sessions/spawn', {}, 400, { error: 'workspace_runtime_settings_invalid' }],
  ['POST', '/desk/sessions/none/pause', undefined, 404, { error: 'not_found' }],
  ['POST', '/desk/sessions/none/resume', undefined, 404, { error: 'not_found' }],
  ['DELETE', '/desk/sessions/none', undefined, 404, { error: 'not_found' }],
  ['PUT', '/none/sessions/none/runtime', {}, 404, { error: 'workspace_not_found' }],
])('%s %s %j is refused, and nothing stays held', async ([method, path, body, status, answer]) => {
  // Text that is no JSON makes the settings of `lab` unreadable, which the spawn in `lab` needs.
  // The other rows do not work in `lab`.
  await using world = await sessionWorkspaces({ files: { 'workspaces/lab/.nerith/settings.json': 'no settings' } });
  expect(await world.call(method, path, body)).toEqual([status, expect.objectContaining(answer)]);
  // A refusal has to come before the launch and give back whatever it had claimed on the way.
  expect([world.isFree(), world.starts]).toEqual([true, []]);
});

test('a start that fails leaves a Session that can be started again', async () => {
  await using world = await sessionWorkspaces();
  const { call, faults, service, activity } = world;
  faults.start = async () => Promise.reject(new Error('agent exited during startup (code=1)'));
  const failure = { error: 'spawn_failed', message: 'agent exited during startup (code=1)' };
  expect(await call('POST', '/desk/sessions/spawn', {})).toEqual([500, failure]);
  // The record is written before the agent launches and survives the failure as `paused`, so the
  // owner can try again from the list.
  const [record] = service.sessionRegistry.pageOf('desk', { limit: 1 }).items;
  expect(record).toMatchObject({ state: 'paused', name: 'c1' });
  expect(await call('POST', `/desk/sessions/${record?.id}/resume`)).toMatchObject([500, { error: 'resume_failed' }]);
  // The Session is born once, however often its start fails: one event for the spawn, then one
  // failure each for spawn and resume.
  expect(activity).toEqual(['session.born', 'runtime.spawn_failed terminal', 'runtime.spawn_failed terminal']);
  expect(world.isFree(record?.resumeId)).toBe(true);
});

test('a shell shows again what it had shown', async () => {
  await using world = await resting({ agent: 'shell' });
  const { call, path, starts, scrollback, faults, service, sessionId } = world;
  const file = `desk/${sessionId}`;
  // The pause in `resting` has stored the output of the shell under this name.
  expect(service.sessionRegistry.get('desk', sessionId)).toMatchObject({ scrollbackFile: file });
  faults.start = async () => Promise.reject(new Error('no terminal'));
  expect(await call('POST', `${path}/resume`)).toMatchObject([500, { error: 'resume_failed' }]);
  // The stored output may go only after a successful start. Removed earlier, it would be lost with
  // this failed one.
  expect([...scrollback.keys()]).toEqual([file]);
  faults.start = async () => undefined;
  expect(await call('POST', `${path}/resume`)).toMatchObject([200, { ok: true }]);
  // Both attempts were given the same bytes, the failed one and the one that worked.
  expect(starts.map(({ initialReplayBytes }) => String(initialReplayBytes))).toEqual(['$ ls', '$ ls']);
  // After the success both the file and the reference to it are gone, so the record names no file
  // that is missing.
  expect([scrollback.size, service.sessionRegistry.get('desk', sessionId)?.scrollbackFile]).toEqual([0, undefined]);
});

test('starts in a workspace take turns, and wait for nothing that moves it', async () => {
  await using world = await resting();
  const { call, path, faults, operationGuard, starts } = world;
  // `begun` reports that the first start is under way, and `gate` keeps it there until the test
  // has sent the rest.
  const begun = Promise.withResolvers<void>();
  const gate = Promise.withResolvers<void>();
  faults.start = async () => {
    begun.resolve();
    await gate.promise;
  };
  const first = call('POST', `${path}/resume`);
  // Without this wait the requests below could arrive before the first start holds the workspace,
  // and the order would be left to chance.
  await begun.promise;
  // Resumes queue behind the running start instead of failing. When their turn comes the Session
  // already runs, so they answer `alreadyRunning`.
  const [second, third] = [call('POST', `${path}/resume`), call('POST', `${path}/resume`)];
  const busy = { error: 'workspace_busy', message: 'workspace is busy with interactive-session-start' };
  // A new Session does not queue: it is refused while the gate is still closed.
  expect(await call('POST', '/desk/sessions/spawn', {})).toEqual([409, busy]);
  await world.resumeRegistry.ensure({ resumeId: 'resume-other', wsId: 'desk', agent: 'claude', agentSessionId: 'native-other' });
  const other = call('POST', '/desk/resumes/resume-other/session');
  // Sent after `other`, which waits its turn but already holds `resume-other`. So this one is
  // refused as `resume_busy`.
  const again = call('POST', '/desk/sessions/spawn', { resumeId: 'resume-other' });
  gate.resolve();
  expect(await first).toMatchObject([200, { pid: 7 }]);
  expect(await Promise.all([second, third])).toEqual([
    [200, { ok: true, alreadyRunning: true }],
    [200, { ok: true, alreadyRunning: true }],
  ]);
  expect(await other).toMatchObject([201, { created: true }]);
  expect(await again).toMatchObject([409, { error: 'resume_busy' }]);
  // The first resume and `other` are the two launches. The four further requests launched nothing.
  expect(starts).toHaveLength(2);
  await call('POST', `${path}/pause`);
  // A lease for something other than a start is not waited for: the resume is refused at once.
  const lease = operationGuard.acquire('desk', 'offboarding');
  expect(await call('POST', `${path}/resume`)).toEqual([409, { error: 'workspace_busy', message: 'workspace is busy with offboarding' }]);
  lease?.release();
});

test.for(['sessions', 'resumes'] as const)('the AI access that %s show is the one that the next start uses', async (route) => {
  await using world = await resting();
  const { call, path, claims, resumeId, starts, service } = world;
  const own = route === 'sessions' ? `${path}/runtime` : `/desk/resumes/${resumeId}/runtime`;
  // Both routes refuse in the same situation, each with its own code.
  const busy = { error: route === 'sessions' ? 'session_not_paused' : 'session_busy' };
  const choice = { credentialSource: 'native', model: 'opus', reasoningEffort: 'high' };
  claims.claim(resumeId); // something starts in the Session right now
  expect(await call('PUT', own, choice)).toMatchObject([409, busy]);
  claims.release(resumeId);
  expect(await call('PUT', own, { ...choice, more: 1 })).toMatchObject([400, { error: 'bad_request' }]);
  expect(await call('PUT', own, 'no JSON')).toMatchObject([400, { error: 'bad_request' }]);
  expect(await call('PUT', own, { credentialSource: 'vault', credentialSlug: 'none' })).toMatchObject([
    400,
    { error: 'credential_not_found' },
  ]);
  const runtime = { credentialSource: 'native', model: 'opus', reasoningEffort: 'high' };
  const shown = route === 'sessions' ? { session: { resumeId, runtime, presence: 'active' } } : { resumeId, agent: 'claude', runtime };
  expect(await call('PUT', own, choice)).toMatchObject([200, shown]);
  await call('POST', `${path}/resume`);
  expect(starts).toMatchObject([{ sessionRuntime: { binding: { model: 'opus', reasoningEffort: 'high' } } }]);
  expect(await call('PUT', own, choice)).toMatchObject([409, busy]);
  // Ends the run, since the next part needs a resting Session again.
  await service.executions.stop(resumeId, 'end');

  // A start has looked the access up, and has not started yet.
  const preparing = Promise.withResolvers<void>();
  const { adapters } = service;
  const claude = adapters.get('claude')!;
  // Holds a start inside `prepareWorkspace`. Replacing `service.adapters` works because the routes
  // read it anew at each request.
  service.adapters = { get: () => ({ ...claude, lifecycle: { prepareWorkspace: () => preparing.promise } }) };
  const start = call('POST', `${path}/resume`);
  // Waits until the start has its claim. A change sent sooner could win the race and be accepted.
  await expect.poll(() => world.isFree()).toBe(false);
  // Accepting `sonnet` here would show a model that the start under way does not use.
  expect(await call('PUT', own, { ...choice, model: 'sonnet' })).toMatchObject([409, busy]);
  preparing.resolve();
  expect(await start).toMatchObject([200, { ok: true }]);
  await service.executions.stop(resumeId, 'end');
  expect(world.isFree(resumeId)).toBe(true);
});
