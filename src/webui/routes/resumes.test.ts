/*
 * Drives the session routes over a test world with one session, 'resume-ada' of the workspace
 * 'desk'. The first test follows it from active through archived to deleted, with a claim and a
 * few names on the way. The table then holds the refusals, each against a fresh world.
 */
import { expect, test } from 'vitest';
import { sessionWorkspaces } from '#test/session-workspaces.ts';

const path = '/desk/resumes/resume-ada';

/**
 * The session belongs to 'desk', which is what makes the '/lab' requests below refer to the wrong
 * workspace.
 */
async function withAda() {
  const world = await sessionWorkspaces();
  await world.service.resumeRegistry.ensure({ resumeId: 'resume-ada', wsId: 'desk', agent: 'claude' });
  return world;
}

test('the owner puts a Session away, out and back, and gives it a name', async () => {
  await using world = await withAda();
  const { call, claims } = world;
  const move = (presence: unknown) => call('PATCH', path, { presence });
  // An active session cannot be deleted directly; it has to be archived first.
  expect(await move('deleted')).toMatchObject([409, { error: 'invalid_presence_transition' }]);
  expect(await move('archived')).toEqual([200, { resumeId: 'resume-ada', presence: 'archived', lifecycle: 'active' }]);
  // The claim plays the part of a running turn. Once it is released, the same deletion goes
  // through further down.
  claims.claim('resume-ada');
  expect(await move('deleted')).toEqual([409, { error: 'resume_busy', message: 'this conversation already has a running turn' }]);
  claims.release('resume-ada');
  const name = (displayName?: unknown) => call('PATCH', `${path}/metadata`, { displayName });
  expect(await name('  Ada ')).toEqual([200, { resumeId: 'resume-ada', displayName: 'Ada' }]);
  // One character over the limit of 120.
  expect(await name('x'.repeat(121))).toEqual([
    400,
    { error: 'invalid_display_name', message: 'displayName must be at most 120 characters' },
  ]);
  // Null clears the name, and the answer then has no `displayName` at all.
  expect(await name(null)).toEqual([200, { resumeId: 'resume-ada' }]);
  expect(await move('deleted')).toMatchObject([200, { presence: 'deleted' }]);
  expect(await call('PUT', `${path}/runtime`, { credentialSource: 'native' })).toMatchObject([409, { error: 'resume_deleted' }]);
});

// An id of the wrong form ('desk.1') gives 'not_found', an unknown one 'workspace_not_found'. A
// session of another workspace is a 409 for the PATCH routes, but a 404 for the runtime route.
test.for<[string, string, unknown, number, string]>([
  ['PATCH', '/desk.1/resumes/resume-ada', {}, 404, 'not_found'],
  ['PATCH', '/none/resumes/resume-ada', {}, 404, 'workspace_not_found'],
  ['PATCH', path, 'no JSON', 400, 'invalid_presence'],
  ['PATCH', '/desk/resumes/resume-none', { presence: 'active' }, 404, 'resume_not_found'],
  ['PATCH', '/lab/resumes/resume-ada', { presence: 'active' }, 409, 'resume_wrong_workspace'],
  ['PATCH', `${path}/metadata`, {}, 400, 'invalid_display_name'],
  ['PATCH', `${path}/metadata`, { displayName: 5 }, 400, 'invalid_display_name'],
  ['PATCH', '/lab/resumes/resume-ada/metadata', { displayName: null }, 409, 'resume_wrong_workspace'],
  ['PUT', '/none/resumes/resume-ada/runtime', {}, 404, 'workspace_not_found'],
  ['PUT', '/lab/resumes/resume-ada/runtime', {}, 404, 'resume_not_found'],
  ['PUT', `${path}/runtime`, { credentialSource: 'vault' }, 400, 'bad_request'],
])('%s %s %j is refused', async ([method, url, body, status, error]) => {
  await using world = await withAda();
  expect(await world.call(method, url, body)).toEqual([status, expect.objectContaining({ error })]);
  // A refusal must not leave the session claimed, or later turns would find it busy.
  expect(world.isFree('resume-ada')).toBe(true);
});
