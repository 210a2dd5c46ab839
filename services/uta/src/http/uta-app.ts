import { UTA_HEALTH_PATH } from '@corvask/uta-protocol/uta-service.ts';
import { Hono, type MiddlewareHandler } from 'hono';
import { errorHandler } from '#src/core/http-error.ts';
import { ownHomeOnly } from '#src/core/owner-access.ts';
import { answer } from './json-exchange.ts';
import { assertInTime, type UTARouteContext } from './route-context.ts';
import { createSimulatorRoutes } from './simulator-routes.ts';
import { createTradingRoutes } from './trading-routes.ts';

/** The whole HTTP API of the service. `startedAt` tells callers one process from the next, `project` one home from another. */
export const createUTAApp = ({ startedAt, project, ...context }: UTARouteContext & { startedAt: string; project: string }): Hono =>
  new Hono()
    .onError(errorHandler('uta'))
    .use(ownHomeOnly(project))
    .use(refuseLateWrites)
    .get(UTA_HEALTH_PATH, () => answer({ ok: true, project, startedAt, utas: context.utaManager.size }))
    .route('/api/trading', createTradingRoutes(context))
    .route('/api/simulator', createSimulatorRoutes(context));

/** Refuses what arrives after the time that its sender has named. */
const refuseLateWrites: MiddlewareHandler = (c, next) => {
  if (c.req.method !== 'GET') assertInTime(c);
  return next();
};
