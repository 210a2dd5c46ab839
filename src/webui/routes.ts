import type { Hono } from 'hono';
import type { PluginContext } from '../core/runtime-plugin.ts';
import type { WorkspaceServiceRef } from '../core/workspace-service-ref.ts';
import { nerithProjectRoutes } from './routes/nerith-project.ts';
import { versionRoutes } from './routes/version.ts';

/** What routers may be given. */
export interface RouteInputs {
  context: PluginContext;
  workspaces: WorkspaceServiceRef;
}

export type RouteRow = readonly [path: string, router: Hono];

/** Mounted in this order behind the login, before the workspace service is created. */
export const routesBeforeWorkspaces: (inputs: RouteInputs) => RouteRow[] = () => [
  ['/api/version', versionRoutes()],
  ['/api/nerith-project', nerithProjectRoutes()],
];

/** Mounted in this order once the workspace service exists. */
export const routesAfterWorkspaces: (inputs: RouteInputs) => RouteRow[] = () => [];
