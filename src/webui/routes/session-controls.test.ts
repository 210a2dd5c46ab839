/*
 * Exercises the control and takeover routes together, over a real registry and execution manager
 * that keep their state in a temporary home. Only the process behind an execution is faked. One
 * test interrupts an execution and lifts the resulting block, one hands the terminal to a
 * background turn, and the table covers refusals and the limits of the settings.
 */
import { tempHome } from '@corvask/testing/temp-home.ts';
import { Hono } from 'hono';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { routeClient } from '#test/route-client.ts';
import { sessionRequest } from '#test/session-request.ts';
import { SessionRegistry } from '../../workspaces/session-registry.ts';
import { SessionExecutionManager } from '../../workspaces/sessions/execution-manager.ts';
import { sessionControlRoutes } from './session-controls.ts';
import { sessionTakeoverRoutes } from './session-takeovers.ts';

const at = new Date(0).toISOString();

async function served() {
  // The title in this issue file is what the takeover list later shows as `issueTitle`.
  const home = await tempHome({ 'w1/.nerith/issues/gold.md': '---\ntitle: Buy gold\nstatus: todo\n---\nNow.' });
  const { logger: log } = recordedLogger();
  const sessionRegistry = await SessionRegistry.load(home.path('state'), log);
  const row = { wsId: 'w1', agent: 'pi', createdAt: at, lastActiveAt: at, state: 'paused' } as const;
  await sessionRegistry.create({ ...row, id: 'r1', resumeId: 'amber-fox', name: 'p1', fallbackTitle: 'Check the funds' });
  // Connects the manager with the registry, so that starting and ending an execution changes the
  // state of the session's row.
  const project = (record: Parameters<SessionRegistry['projectExecution']>[0]) => sessionRegistry.projectExecution(record);
  const executions = await SessionExecutionManager.open({
    path: home.path('state/session-executions.json'),
    home: home.root,
    project,
    log,
  });
  const { takeovers } = executions;
  // Both sets of routes sit at the root here, so the paths in the tests begin with the workspace
  // id.
  const router = new Hono().route('/', sessionControlRoutes({ sessionRegistry, executions })).route(
    '/',
    sessionTakeoverRoutes({
      sessionRegistry,
      takeovers,
      registry: { get: (id) => ({ id, tag: id, dir: home.path(id), createdAt: '' }) },
    }),
  );
  const start = (surface: 'terminal' | 'webpi') =>
    executions.start(sessionRequest({ surface }), {
      // `completed` never settles, so the execution stays current until the test interrupts it or
      // hands it over.
      start: async () => ({ value: undefined, completed: new Promise(() => undefined) }),
      stop: async () => undefined,
    });
  return { call: routeClient(router), sessionRegistry, executions, start, [Symbol.asyncDispose]: () => home[Symbol.asyncDispose]() };
}

test('the owner interrupts an execution and lifts the block that follows', async () => {
  await using server = await served();
  const { call, executions, sessionRegistry, start } = server;
  const session = '/w1/sessions/r1';
  expect(await call('GET', `${session}/control`)).toMatchObject([200, { execution: null, blocks: [], cooldownSeconds: 600 }]);
  await start('terminal');
  expect(sessionRegistry.get('w1', 'r1')).toMatchObject({ state: 'running', surface: 'terminal' });
  const { executionId } = executions.current('amber-fox')!;
  // The id must be that of the session's own execution; a stale or foreign one stops nothing.
  expect(await call('POST', `${session}/interrupt`, { executionId: 'other' })).toEqual([
    409,
    { error: 'interrupt_failed', message: 'Execution not found' },
  ]);
  expect(await call('POST', `${session}/interrupt`, { executionId })).toEqual([200, { stopped: true }]);
  // Interrupting the same execution twice is no error; `stopped` tells that nothing was left to
  // end.
  expect(await call('POST', `${session}/interrupt`, { executionId })).toEqual([200, { stopped: false }]);
  expect(await call('GET', `${session}/executions`)).toMatchObject([200, { executions: [{ executionId, phase: 'interrupted' }] }]);
  expect(sessionRegistry.get('w1', 'r1')).toMatchObject({ state: 'paused' });

  const [, control] = (await call('GET', `${session}/control`)) as [number, { blocks: { id: string; actor: unknown }[] }];
  // The interruption leaves a block behind that names who caused it and from which workspace.
  expect(control.blocks).toMatchObject([{ actor: { kind: 'user', entry: 'session-interrupt', workspaceId: 'w1' } }]);
  const release = `${session}/blocks/${control.blocks[0]!.id}/release`;
  // The second release of the same block also succeeds, so repeating the request does no harm.
  expect([await call('POST', release), await call('POST', release)]).toEqual([
    [200, { ok: true }],
    [200, { ok: true }],
  ]);
  // This passes only if it does not reject, which shows that a new execution can start after the
  // release.
  await start('terminal');
});

test('the owner decides about a background turn that wants his terminal', async () => {
  await using server = await served();
  const { call, executions, start } = server;
  await start('terminal');
  const target = { workspaceId: 'w1', recordId: 'r1', resumeId: 'amber-fox' };
  // Not awaited: the promise stays open until the owner decides, and the requests below need that
  // time.
  const acquired = executions.takeovers.acquire(target, { kind: 'issue', entry: 'issue-schedule', workspaceId: 'w1', issueId: 'gold' }, 60);
  const listed = async () => ((await call('GET', '/session-takeovers'))[1] as { requests: { id: string }[] }).requests;
  // Polled, because the request may appear in the list only some time after `acquire` was called.
  await expect
    .poll(listed)
    .toMatchObject([{ sessionTitle: 'Check the funds', issueTitle: 'Buy gold', state: 'pending', blocker: 'terminal' }]);
  expect(await call('POST', '/w1/sessions/r1/activity')).toEqual([200, { ok: true }]);
  const decision = `/session-takeovers/${(await listed())[0]!.id}/decision`;
  expect(await call('POST', decision, { decision: 'approve' })).toEqual([200, { ok: true }]);
  // Approval lets `acquire` resolve with the function that ends the handoff. By then the
  // terminal's execution is gone.
  const release = await acquired;
  expect(executions.current('amber-fox')).toBeNull();
  // Between approval and `release` the session belongs to the background turn, so even the owner
  // cannot start it.
  await expect(start('webpi')).rejects.toMatchObject({ code: 'handoff_in_progress' });
  // A decision is final: a second one is refused, even if it differs.
  expect(await call('POST', decision, { decision: 'reject' })).toEqual([
    409,
    { error: 'takeover_decision_failed', message: 'TakeoverError: Takeover is no longer awaiting a decision' },
  ]);
  await release();
  // Once the handoff has ended, the same start that was rejected above succeeds.
  await start('webpi');
});

// The session r1 belongs to w1, so asking for it through w2 is a 404, just as for the unknown r2.
// For the cooldown, 9 is just too low and 86400 is the highest value allowed. An extra key such as
// `force` gets the same message as a missing `executionId`.
test.for<[string, string, unknown, number, unknown]>([
  ['GET', '/w1/sessions/r2/control', undefined, 404, { error: 'not_found' }],
  ['GET', '/w2/sessions/r1/executions', undefined, 404, { error: 'not_found' }],
  ['POST', '/w1/sessions/r2/activity', undefined, 404, { error: 'not_found' }],
  ['POST', '/w1/sessions/r1/interrupt', '', 400, { error: 'bad_request', message: 'executionId is required' }],
  [
    'POST',
    '/w1/sessions/r1/interrupt',
    { executionId: 'e', force: true },
    400,
    { error: 'bad_request', message: 'executionId is required' },
  ],
  ['POST', '/w1/sessions/r1/blocks/b1/release', undefined, 409, { error: 'release_failed', message: 'Session block not found' }],
  ['PUT', '/session-controls/settings', { cooldownSeconds: 9 }, 400, { error: 'bad_request', message: 'cooldownSeconds must be 10–86400' }],
  ['PUT', '/session-controls/settings', { cooldownSeconds: 86400 }, 200, { ok: true }],
  ['PUT', '/session-takeovers/settings', { idleSeconds: 9.5 }, 400, { error: 'invalid_timeout' }],
  ['PUT', '/session-takeovers/settings', { idleSeconds: 10 }, 200, { idleSeconds: 10 }],
  ['POST', '/session-takeovers/t1/decision', { decision: 'maybe' }, 400, { error: 'invalid_decision' }],
])('%s %s %o: %i', async ([method, path, body, status, answer]) => {
  // Each row gets its own server, so a setting saved by one cannot affect the next.
  await using server = await served();
  expect(await server.call(method, path, body)).toEqual([status, answer]);
});
