import { Hono, type Context } from 'hono';
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { HttpError } from '../../core/http-error.ts';
import type { HarnessSurfaces, HarnessSurfaceSnapshot } from '../../core/workspace-service-ref.ts';

interface SurfaceRouteOptions {
  /** The port of the listener that serves surfaces only, where there is one. */
  getGatewayPort: () => number | undefined;
}

const identifier = /^[a-z\d][\w-]{0,127}$/i;

/** Reads, starts and stops the web applications of workspaces. */
export function createHarnessSurfaceRoutes(manager: HarnessSurfaces, { getGatewayPort }: SurfaceRouteOptions) {
  const answer = (c: Context, surface: HarnessSurfaceSnapshot) =>
    c.json({ surface, gatewayPort: surface.routeHost === undefined ? undefined : getGatewayPort() });
  return new Hono()
    .use('/:workspaceId/:capability/*', (c, next) => {
      if (Object.values(c.req.param()).every((id) => identifier.test(id))) return next();
      throw new HttpError(404, 'not_found');
    })
    .get('/:workspaceId/:capability', (c) => answer(c, manager.snapshot(c.req.param('workspaceId'), c.req.param('capability'))))
    .post('/:workspaceId/:capability/:operation{start|restart|stop}', async (c) => {
      const { workspaceId, capability, operation } = c.req.param();
      return answer(c, await mutate(() => manager[operation as 'start' | 'restart' | 'stop'](workspaceId, capability)));
    });
}

async function mutate(operation: () => Promise<HarnessSurfaceSnapshot>): Promise<HarnessSurfaceSnapshot> {
  try {
    return await operation();
  } catch (error) {
    const [status, code] = failureOf(error);
    throw new HttpError(status, code, { message: errorMessage(error) });
  }
}

function failureOf(error: unknown): [status: number, code: string] {
  const name = error instanceof Error ? error.name : '';
  if (name === 'WorkspaceNotFound') return [404, 'workspace_not_found'];
  if (name === 'HarnessCapabilityNotFound') return [404, 'capability_not_found'];
  if (name !== 'HarnessManifestError') return [500, 'surface_failed'];
  const code = errorCode(error) ?? 'invalid_manifest';
  return [code === 'missing' ? 404 : 422, code];
}
