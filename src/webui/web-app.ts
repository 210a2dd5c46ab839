import { isForOtherProject, otherProjectMessage, PROJECT_HEADER } from '@corvask/base/own-home.ts';
import { Hono } from 'hono';
import { cors } from 'hono/cors';
import { errorHandler } from '../core/http-error.ts';
import { callerOf, hasLocalPass, isTrustedLocalOrigin } from '../core/local-pass.ts';
import type { SurfaceLookup } from '../workspaces/harness/harness-surfaces.ts';
import type { LoginSessions } from '../services/auth/login-sessions.ts';
import { createAuthMiddleware, publicPaths } from './auth-middleware.ts';
import { interfaceFiles } from './interface-files.ts';
import type { RouteRow } from './routes.ts';
import { createAuthRoutes } from './routes/auth.ts';
import { surfacesBefore } from './surface-proxy.ts';
import type { PeerBindings } from './web-caller.ts';
import type { WebSettings } from './web-settings.ts';

export interface WebAppOptions {
  /** The home whose system this is. */
  project: string;
  settings: WebSettings;
  sessions: LoginSessions;
  home: string;
  interfaceBundle: string;
  workspaces: SurfaceLookup;
  routes: readonly RouteRow[];
  /** The agents' commands, where this listener serves them. They ask for no login, so only programs of this machine find them. */
  cli?: Hono | undefined;
}

/** What listeners serve. */
export type WebApp = Pick<Hono, 'fetch'>;

/** The web API and the interface behind the login: one application for every listener. */
export function createWebApp({ project, settings, sessions, home, interfaceBundle, workspaces, routes, cli }: WebAppOptions): WebApp {
  const { trustedProxies, trustedOrigins } = settings;
  const crossOrigin = cors({ origin: (origin) => (isTrustedLocalOrigin(origin) || trustedOrigins.includes(origin) ? origin : null) });
  const rows: RouteRow[] = [['/api/auth', createAuthRoutes({ trustedProxies, sessions, home })], ...routes];
  const pages = interfaceFiles(
    interfaceBundle,
    rows.map(([path]) => path),
  );
  const guarded = new Hono()
    .use('/api/*', (c, next) => (c.req.header('origin') === undefined ? next() : crossOrigin(c, next)))
    .use(createAuthMiddleware({ settings, sessions }));
  const open = new Hono();
  if (cli !== undefined) open.route('/cli', cli);
  for (const app of [guarded, open]) {
    app.onError(errorHandler('web'));
    for (const [path, router] of rows) app.route(path, router);
    app.notFound((c) => pages.fetch(c.req.raw, c.env));
  }
  const others = surfacesBefore(guarded.fetch, workspaces);
  // No guard stops or changes what this machine's own programs ask, and just passing them takes longer than many an answer.
  return {
    fetch(request, peer) {
      const { headers } = (peer as PeerBindings | undefined)?.incoming ?? {};
      if (isForOtherProject(headers?.[PROJECT_HEADER], project)) return Response.json({ error: otherProjectMessage }, { status: 409 });
      return (isOwnProgram(peer as PeerBindings | undefined, trustedProxies) ? open.fetch : others)(request, peer);
    },
  };
}

function isOwnProgram({ incoming }: PeerBindings = {}, trustedProxies: readonly string[]): boolean {
  const headers = incoming?.headers;
  if (headers === undefined || headers.origin !== undefined) return false;
  const { socket, ...caller } = callerOf(incoming, (name) => headers[name]?.toString());
  // Whose connection it is takes long to find out, and does not matter for what everybody may ask.
  const isPublic = publicPaths.has(incoming?.url?.split('?', 1)[0] ?? '');
  return hasLocalPass(isPublic ? caller : { ...caller, socket }, trustedProxies);
}
