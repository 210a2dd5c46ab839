import { Hono } from 'hono';
import { cors } from 'hono/cors';
import { errorHandler } from '../core/http-error.ts';
import { isTrustedLocalOrigin } from '../core/local-pass.ts';
import type { WorkspaceServiceRef } from '../core/workspace-service-ref.ts';
import type { LoginSessions } from '../services/auth/login-sessions.ts';
import { createAuthMiddleware } from './auth-middleware.ts';
import { interfaceFiles } from './interface-files.ts';
import type { RouteRow } from './routes.ts';
import { createAuthRoutes } from './routes/auth.ts';
import { surfaceHosts } from './surface-proxy.ts';
import type { WebSettings } from './web-settings.ts';

export interface WebAppOptions {
  settings: WebSettings;
  sessions: LoginSessions;
  home: string;
  interfaceBundle: string;
  workspaces: WorkspaceServiceRef;
  routes: readonly RouteRow[];
}

/** The web API and the interface behind the login: one application for every listener. */
export function createWebApp({ settings, sessions, home, interfaceBundle, workspaces, routes }: WebAppOptions): Hono {
  const { trustedProxies, trustedOrigins } = settings;
  const crossOrigin = cors({ origin: (origin) => (isTrustedLocalOrigin(origin) || trustedOrigins.includes(origin) ? origin : null) });

  const app = new Hono();
  app.onError(errorHandler('web'));
  app.use(surfaceHosts(workspaces));
  app.use('/api/*', (c, next) => (c.req.header('origin') === undefined ? next() : crossOrigin(c, next)));
  app.route('/api/auth', createAuthRoutes({ trustedProxies, sessions, home }));
  app.use(createAuthMiddleware({ settings, sessions }));
  for (const [path, router] of routes) app.route(path, router);
  app.route('/', interfaceFiles(interfaceBundle, ['/api/auth', ...routes.map(([path]) => path)]));
  return app;
}
