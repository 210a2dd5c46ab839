/*
 * Sends requests to the surface routes over a fake manager and compares status and body. A
 * workspace id that is a key of failures makes start, restart and stop throw an error with that
 * entry's code, while other ids give a snapshot. The table covers both the mapping of codes to
 * statuses and the ids that are refused on the way in.
 */
import { Hono } from 'hono';
import { expect, test } from 'vitest';
import { errorHandler } from '../../core/http-error.ts';
import { createHarnessSurfaceRoutes } from './harness-surfaces.ts';

/**
 * The entry full has no code at all, so its error has to end in the general 500.
 */
const failures: Record<string, object> = {
  lost: { code: 'workspace_not_found' },
  bare: { code: 'missing' },
  wrong: { code: 'invalid_json' },
  other: { code: 'capability_not_found' },
  full: {},
};

/**
 * routeHost is missing only for 'stopped', which decides whether the answer carries a gatewayPort.
 */
const operate = (phase: string) => async (workspaceId: string, capability: string) => {
  const failure = failures[workspaceId];
  if (failure) throw Object.assign(new Error('why'), failure);
  return { workspaceId, capability, phase, ...(phase !== 'stopped' && { routeHost: 'x' }) };
};
const manager = {
  capabilities: async () => ['b'],
  snapshot: (workspaceId: string, capability: string) => ({ workspaceId, capability, phase: 'stopped' }),
  start: operate('starting'),
  restart: operate('ready'),
  stop: operate('stopped'),
} as unknown as Parameters<typeof createHarnessSurfaceRoutes>[0];

const app = new Hono().route('/', createHarnessSurfaceRoutes(manager, { getGatewayPort: () => 5 }));
app.onError(errorHandler('test'));

const surface = { workspaceId: 'a', capability: 'b' };

// The refused ids are one with a leading hyphen, one that decodes to '/b', and one of 129
// characters, one over the limit.
test.for<[method: string, path: string, status: number, body: object]>([
  ['GET', 'a', 200, { capabilities: ['b'] }],
  ['GET', 'a/b', 200, { surface: { ...surface, phase: 'stopped' } }],
  ['POST', 'a/b/start', 200, { surface: { ...surface, phase: 'starting', routeHost: 'x' }, gatewayPort: 5 }],
  ['POST', 'a/b/restart', 200, { surface: { ...surface, phase: 'ready', routeHost: 'x' }, gatewayPort: 5 }],
  ['POST', 'a/b/stop', 200, { surface: { ...surface, phase: 'stopped' } }],
  ['GET', '-a/b', 404, { error: 'not_found' }],
  ['GET', 'a/%2Fb', 404, { error: 'not_found' }],
  ['POST', `${'a'.repeat(129)}/b/start`, 404, { error: 'not_found' }],
  ['POST', 'lost/b/start', 404, { error: 'workspace_not_found', message: 'why' }],
  ['POST', 'other/b/stop', 404, { error: 'capability_not_found', message: 'why' }],
  ['POST', 'bare/b/start', 404, { error: 'missing', message: 'why' }],
  ['POST', 'wrong/b/restart', 422, { error: 'invalid_json', message: 'why' }],
  ['POST', 'full/b/start', 500, { error: 'surface_failed', message: 'why' }],
])('%s %s: %i', async ([method, path, status, body]) => {
  const answer = await app.request(`/${path}`, { method });
  expect([answer.status, await answer.json()]).toEqual([status, body]);
});
