/*
 * Turns requests for a Workspace's surfaces into calls on the manager, and the manager's error
 * codes into HTTP statuses. On paths that name a capability, both ids are checked before the
 * handler runs. Surfaces go out through one function, which decides whether the gateway port is
 * told.
 */
import { Hono, type Context } from 'hono';
import { errorMessage } from '@corvask/base/error-code.ts';
import { failures, HttpError, refusal } from '../../core/http-error.ts';
import type { HarnessSurfaceManager, HarnessSurfaceSnapshot } from '../../workspaces/harness/harness-surfaces.ts';

interface SurfaceRouteOptions {
  /** The port of the listener that serves surfaces only, where there is one. */
  getGatewayPort: () => number | undefined;
}

const statuses = {
  workspace_not_found: 404,
  workspace_busy: 409,
  capability_not_found: 404,
  missing: 404,
  too_large: 422,
  invalid_json: 422,
  invalid_manifest: 422,
};
/**
 * One letter or digit, then up to 127 letters, digits, underscores or hyphens. Dots and slashes
 * don't match, so such an id can't be a path.
 */
const identifier = /^[a-z\d][\w-]{0,127}$/i;

/** Reads, starts and stops the web applications of workspaces. */
export function createHarnessSurfaceRoutes(
  manager: Pick<HarnessSurfaceManager, 'capabilities' | 'snapshot' | 'start' | 'restart' | 'stop'>,
  { getGatewayPort }: SurfaceRouteOptions,
) {
  // An undefined gatewayPort is absent from the JSON. That is so for a surface without a
  // routeHost, and where there is no gateway listener.
  const answerSurface = (c: Context, surface: HarnessSurfaceSnapshot) =>
    c.json({ surface, gatewayPort: surface.routeHost === undefined ? undefined : getGatewayPort() });
  return new Hono()
    .onError(failures(statuses, (error) => refusal(500, 'surface_failed', errorMessage(error))))
    .use('/:workspaceId/:capability/*', (c, next) => {
      if (Object.values(c.req.param()).every((id) => identifier.test(id))) return next();
      throw new HttpError(404, 'not_found');
    })
    .get('/:workspaceId', async (c) => c.json({ capabilities: await manager.capabilities(c.req.param('workspaceId')) }))
    .get('/:workspaceId/:capability', (c) => answerSurface(c, manager.snapshot(c.req.param('workspaceId'), c.req.param('capability'))))
    .post('/:workspaceId/:capability/:operation{start|restart|stop}', async (c) => {
      // The route's pattern lets only three operations through, which the cast below relies on.
      const { workspaceId, capability, operation } = c.req.param();
      return answerSurface(c, await manager[operation as 'start' | 'restart' | 'stop'](workspaceId, capability));
    });
}
