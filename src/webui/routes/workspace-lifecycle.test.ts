import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { routeClient } from '#test/route-client.ts';
import { openLifecycle } from '../../workspaces/lifecycle/lifecycle-fixture.ts';
import { workspaceAbsorbRoutes } from './workspace-absorb.ts';
import { workspaceLifecycleRoutes } from './workspace-lifecycle.ts';

const publicMeta = async ({ id }: { id: string }) => ({ id });

async function desk() {
  const home = await tempHome();
  const stopped: string[] = [];
  const surfaces = { stopWorkspace: async (id: string) => void stopped.push(id) };
  const it = await openLifecycle(home.root, { surfaces });
  await it.add('a');
  await it.add('b', { 'own.md': '' });
  const { lifecycle, log, registry, absorb: workspaceAbsorbs } = it;
  const call = routeClient(
    workspaceLifecycleRoutes({ service: { lifecycle }, log }).route(
      '/',
      workspaceAbsorbRoutes({ service: { registry, workspaceAbsorbs, publicMeta }, log }),
    ),
  );
  return { ...it, call, stopped, [Symbol.asyncDispose]: home[Symbol.asyncDispose] };
}

test('a workspace goes, comes back and is deleted for good', async () => {
  await using its = await desk();
  const { call } = its;
  expect(await call('GET', '/a/offboarding')).toMatchObject([200, { assessment: { canOffboard: true } }]);
  const wish = { reason: 'Done', notes: 5, successors: ['x'] };
  expect(await call('POST', '/a/offboard', wish)).toMatchObject([200, { ok: true, workspace: { lifecycle: 'departed', reason: 'Done' } }]);
  expect(await call('GET', '/a/offboarding')).toEqual([404, { error: 'not_found' }]);
  expect(await call('GET', '/departed')).toMatchObject([200, { workspaces: [{ id: 'a' }] }]);
  expect(await call('POST', '/departed/a/restore')).toMatchObject([200, { ok: true, workspace: { lifecycle: 'active' } }]);
  expect(await call('DELETE', '/departed/a')).toEqual([409, { error: 'conflict', message: 'offboard the workspace before purging it' }]);
  expect(await call('DELETE', '/a')).toMatchObject([200, { ok: true }]);
  expect(its.stopped).toEqual(['a', 'a']);
  expect(await call('DELETE', '/departed/a')).toMatchObject([200, { workspace: { lifecycle: 'purged' } }]);
  expect(await call('POST', '/departed/a/restore')).toMatchObject([409, { error: 'already_purged' }]);
  expect(await call('POST', '/departed/none/restore')).toMatchObject([404, { error: 'not_found' }]);
});

test('a refusal carries what stands in the way', async () => {
  await using its = await desk();
  its.unattended.add('a');
  const blockers = ['a synchronous headless run is still active'];
  expect(await its.call('POST', '/a/offboard')).toMatchObject([409, { error: 'blocked', assessment: { blockers } }]);
  expect(await its.call('DELETE', '/x')).toMatchObject([404, { error: 'not_found', message: 'workspace is not active' }]);
});

test('a workspace is taken over as it was reviewed', async () => {
  await using its = await desk();
  const [, { plan }] = (await its.call('GET', '/b/absorb/a')) as [number, { plan: { planDigest: string } }];
  expect(await its.call('POST', '/b/absorb/a', {})).toMatchObject([400, { error: 'bad_request', message: 'planDigest is required' }]);
  expect(await its.call('POST', '/b/absorb/a', { planDigest: 'old' })).toMatchObject([409, { error: 'stale_plan', plan }]);
  expect(await its.call('POST', '/b/absorb/b', { planDigest: '' })).toMatchObject([400, { error: 'same_workspace' }]);
  expect(await its.call('POST', '/b/absorb/a', { ...plan, resolutions: { x: 'none' } })).toMatchObject([
    200,
    { result: { changedPaths: ['notes.md'] }, workspace: { id: 'b' } },
  ]);
  expect(await its.call('GET', '/b/absorb/a')).toMatchObject([404, { error: 'not_found' }]);
});
