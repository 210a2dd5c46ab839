/*
 * Checks over the routes that a Session which ran in the background can go on in a terminal. Each
 * test builds a fresh world with one run, calls the paths as a client would, and then looks at the
 * answers, the recorded starts and whether the Session is free again.
 */
import { expect, test } from 'vitest';
import type { IdentityRequest } from '#src/workspaces/sessions/resume-registry.ts';
import { sessionWorkspaces } from '#test/session-workspaces.ts';

/** A Session of "desk" that has run in the background. */
async function afterRun({ status = 'done', ...identity }: Partial<IdentityRequest> & { status?: 'running' | 'done' } = {}) {
  const world = await sessionWorkspaces();
  const { headlessTasks, resumeRegistry } = world;
  const owner = { wsId: 'desk', resumeId: 'resume-run', agent: 'claude' };
  const { taskId } = await headlessTasks.create({ ...owner, prompt: 'Scan the funds', startedAt: 1 });
  await headlessTasks.complete(taskId, { status });
  // `identity` is spread last, so a test can override a default: `agentSessionId: undefined` takes
  // away the native id.
  await resumeRegistry.ensure({ ...owner, agentSessionId: 'native', latestTaskId: taskId, ...identity });
  return { ...world, taskId, byIdentity: '/desk/resumes/resume-run/session', byRun: `/desk/headless/${taskId}/session` };
}

test('a background run goes on in a terminal, once however often it is asked for', async () => {
  await using world = await afterRun();
  const { call, byRun, byIdentity, starts, taskId } = world;
  const session = { resumeId: 'resume-run', title: 'Scan the funds', surface: 'terminal', state: 'running', pid: 7, sourceRunId: taskId };
  // The blank title is trimmed away, so the prompt of the run becomes the title. Both answers are
  // 201, as the second request joins the opening of the first.
  const both = await Promise.all([call('POST', byRun, { title: ' ' }), call('POST', byRun)]);
  expect(both).toMatchObject([
    [201, { created: true, session }],
    [201, { created: true, session }],
  ]);
  expect(await call('POST', byIdentity, 'no JSON')).toMatchObject([200, { created: false, session }]);
  // Three requests, but a single start: the last one found the terminal running.
  expect(starts).toMatchObject([{ origin: 'headless-session-open', resume: { agentSessionId: 'native' } }]);
  expect(world.isFree('resume-run')).toBe(true);
});

test('what keeps the start from happening is a fault here, whatever it is elsewhere', async () => {
  await using world = await afterRun();
  const lease = world.operationGuard.acquire('desk', 'offboarding');
  // The same code would be a 409 where a Session is started directly.
  expect(await world.call('POST', world.byIdentity)).toMatchObject([500, { error: 'workspace_busy' }]);
  lease?.release();
  expect(await world.call('POST', world.byIdentity)).toMatchObject([201, { created: true }]);
});

// `lab` exists but does not own the Session, so its answer differs from that of `none`.
test.for([
  [{ status: 'running' }, '/desk/resumes/resume-run/session', 409, 'run_still_running'],
  [{ agentSessionId: undefined }, '/desk/resumes/resume-run/session', 409, 'session_unavailable'],
  [{}, '/desk/resumes/resume-none/session', 404, 'resume_not_found'],
  [{}, '/lab/resumes/resume-run/session', 404, 'resume_not_found'],
  [{}, '/none/resumes/resume-run/session', 404, 'workspace_not_found'],
  [{}, '/desk/headless/run-none/session', 404, 'run_not_found'],
] as const)('with %j, %s is refused', async ([options, path, status, error]) => {
  await using world = await afterRun(options);
  expect(await world.call('POST', path)).toEqual([status, expect.objectContaining({ error })]);
  // A refusal must neither start anything nor leave the Session claimed.
  expect([world.starts, world.isFree('resume-run')]).toEqual([[], true]);
});
