import { UTA_HEALTH_PATH } from '@corvask/uta-protocol/uta-service.ts';
import { Hono } from 'hono';
import { errorHandler, HttpError } from '#src/core/http-error.ts';
import { callerOf, isLocalRequest } from '#src/core/local-pass.ts';
import { answer } from './json-exchange.ts';
import type { UTARouteContext } from './route-context.ts';
import { createSimulatorRoutes } from './simulator-routes.ts';
import { createTradingRoutes } from './trading-routes.ts';

const reading = new Set(['GET', 'HEAD', 'OPTIONS']);

/** The whole HTTP API of the service. `startedAt` tells callers one process from the next. */
export const createUTAApp = ({ startedAt, ...context }: UTARouteContext & { startedAt: string }): Hono =>
  new Hono()
    .onError(errorHandler('uta'))
    // There is no login: what keeps web pages from trading is that they cannot hide where they come from.
    .use((c, next) => {
      const caller = callerOf(undefined, (name) => c.req.header(name));
      if (isLocalRequest(caller) && (caller.origin === undefined || reading.has(c.req.method))) return next();
      throw new HttpError(403, 'The trading service answers programs of this machine only, not web pages');
    })
    .get(UTA_HEALTH_PATH, () => answer({ ok: true, startedAt, utas: context.utaManager.size }))
    .route('/api/trading', createTradingRoutes(context))
    .route('/api/simulator', createSimulatorRoutes(context));
