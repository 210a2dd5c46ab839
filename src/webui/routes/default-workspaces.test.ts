/*
 * Drives the routes for default Workspaces, and the update routes beside them, over a small
 * in-memory service. desk() builds the state that a test shares: a growing list of Workspaces, a
 * temporary home where the choice is stored as a preference, and a log of preparations. The calls
 * in a test must keep their order, because later ones rely on what earlier ones made or
 * remembered.
 */
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { routeClient } from '#test/route-client.ts';
import type { WorkspaceResolution } from '../../workspaces/lifecycle/default-workspaces.ts';
import type { WorkspaceMeta } from '../../workspaces/lifecycle/workspace-registry.ts';
import { defaultWorkspaceRoutes } from './default-workspaces.ts';
import { createUpdateRoutes } from './updates.ts';

/**
 * Without an id the template's name is used, so a Workspace that the service makes is called
 * 'chat' or 'verdane-v2', while desk() numbers the ones it is given.
 */
const workspaceFrom = (template: string, id = template): WorkspaceMeta => ({ id, tag: id, dir: '', createdAt: '', template });

async function desk(...templates: string[]) {
  const home = await tempHome();
  const workspaces = templates.map((template, index) => workspaceFrom(template, `w${index}`));
  // Adds a newly made Workspace to the shared list, so that the next call finds it through the
  // registry and makes no duplicate.
  const make = (template: string) => async (): Promise<WorkspaceResolution> => {
    const workspace = workspaces.find((each) => each.template === template) ?? workspaceFrom(template);
    if (!workspaces.includes(workspace)) workspaces.push(workspace);
    return { ok: true, workspace };
  };
  const prepared: string[] = [];
  const projectWorkspaces = {
    readProjectWorkspaceSetup: async () => ({ schemaVersion: 1 as const, pending: [], errors: {}, phase: 'idle' as const }),
    prepareProjectWorkspaces: async () => void prepared.push('workspaces'),
  };
  const service = {
    registry: { get: (id: string) => workspaces.find((each) => each.id === id), list: () => workspaces },
    projectWorkspaces,
    resolveOrCreateChatWorkspace: make('chat'),
    resolveOrCreateVerdaneWorkspace: make('verdane-v2'),
    // A kind that can't be made, to follow a refusal by the service through to the answer.
    resolveOrCreateAutoPredictionWorkspace: async () => ({ ok: false as const, code: 'tag_in_use' as const, message: 'taken' }),
    publicMeta: async ({ id }: { id: string }) => ({ id }),
  };
  const call = routeClient(defaultWorkspaceRoutes({ service, home: home.root, log: recordedLogger().logger }));
  return { home, call, workspaces, projectWorkspaces, prepared, [Symbol.asyncDispose]: home[Symbol.asyncDispose] };
}

test('the first workspace of a kind is made, and later the owner says which one counts', async () => {
  await using its = await desk('chat');
  const { call, workspaces } = its;
  expect(await call('POST', '/verdane/initialize')).toEqual([201, { workspace: { id: 'verdane-v2' } }]);
  expect(await call('POST', '/verdane/initialize')).toEqual([200, { workspace: { id: 'verdane-v2' } }]);
  // Replaces the Workspace just made, at index 1, by one of the same template with another id. The
  // preference still names 'verdane-v2', which is gone.
  workspaces.splice(1, 1, { ...workspaces[1]!, id: 'other' });
  expect(await call('GET', '/verdane/default-workspace')).toEqual([
    200,
    { defaultWorkspaceId: null, configuredWorkspaceId: 'verdane-v2', ready: false },
  ]);
  // A Workspace of this kind exists but isn't the remembered one, so the route asks for a choice
  // instead of making a second.
  expect(await call('POST', '/verdane/initialize')).toMatchObject([409, { error: 'verdane_workspace_selection_required' }]);
  // In order: a malformed id, one that isn't a string, an unknown one, and w0, which exists but
  // has the chat template.
  for (const [workspaceId, status, error] of [
    ['a/b', 400, 'invalid_workspace_id'],
    [5, 400, 'invalid_workspace_id'],
    ['none', 404, 'workspace_not_found'],
    ['w0', 400, 'workspace_template_mismatch'],
  ] as const) {
    expect(await call('PUT', '/verdane/default-workspace', { workspaceId })).toEqual([status, { error }]);
  }
  expect(await call('PUT', '/verdane/default-workspace', { workspaceId: 'other' })).toEqual([
    200,
    { defaultWorkspaceId: 'other', ready: true },
  ]);
  expect(await call('POST', '/verdane/initialize')).toEqual([200, { workspace: { id: 'other' } }]);
  expect(await call('POST', '/auto-prediction/initialize')).toEqual([409, { error: 'tag_in_use', message: 'taken' }]);
});

test('the chat is there, or is made', async () => {
  await using its = await desk();
  expect(await its.call('POST', '/chat/initialize')).toEqual([201, { workspace: { id: 'chat' } }]);
  expect(await its.call('POST', '/chat/initialize')).toEqual([200, { workspace: { id: 'chat' } }]);
  expect(await its.call('POST', '/project-setup/retry')).toMatchObject([200, { phase: 'idle' }]);
  expect(its.prepared).toEqual(['workspaces']);
});

test('the first interface has the workspaces prepared and then kept up to date', async () => {
  await using its = await desk();
  const { home, projectWorkspaces, prepared } = its;
  // Lets the test wait until the updates have begun, which the 202 alone doesn't tell.
  const started = Promise.withResolvers<void>();
  const workspaceAutoUpdates = {
    list: () => [],
    check: async () => prepared.push('check'),
    start() {
      prepared.push('updates');
      started.resolve();
    },
  };
  const call = routeClient(createUpdateRoutes({ home: home.root, projectWorkspaces, workspaceAutoUpdates }));
  for (const _ of [1, 2]) expect(await call('POST', '/activate')).toEqual([202, { accepted: true }]);
  await started.promise;
  expect(await call('POST', '/check')).toMatchObject([200, { preferences: { autoUpdateVerdane: true }, workspaces: [] }]);
  // Two activations leave one 'workspaces' and one 'updates', with the preparation first.
  expect(prepared).toEqual(['workspaces', 'updates', 'check']);
});
