import { Hono } from 'hono';
import { accountRoutes } from './account-routes.ts';
import { ledgerRoutes } from './ledger-routes.ts';
import { oneShotRoutes } from './one-shot-routes.ts';
import type { UTARouteContext } from './route-context.ts';
import { serviceRoutes } from './service-routes.ts';
import { snapshotRoutes } from './snapshot-routes.ts';

export const createTradingRoutes = (context: UTARouteContext) =>
  new Hono()
    .route('/', serviceRoutes(context))
    .route('/', accountRoutes(context))
    .route('/', ledgerRoutes(context))
    .route('/', oneShotRoutes(context))
    .route('/', snapshotRoutes(context));
