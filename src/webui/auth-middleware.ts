import type { MiddlewareHandler } from 'hono';
import { hasLocalPass } from '../core/local-pass.ts';
import type { LoginSessions } from '../services/auth/login-sessions.ts';
import { readSessionCookie } from './session-cookie.ts';
import { webCaller } from './web-caller.ts';
import type { WebSettings } from './web-settings.ts';

/** What everybody may ask for. */
export const publicPaths: ReadonlySet<string> = new Set(['/api/auth/login', '/api/auth/logout', '/api/auth/status', '/api/version']);
const publicPrefixes = ['/login', '/favicon', '/assets/', '/mcp'];
const mutatingMethods = new Set(['POST', 'PUT', 'DELETE', 'PATCH']);

const isPublic = (method: string, path: string) =>
  publicPaths.has(path) || publicPrefixes.some((prefix) => path.startsWith(prefix)) || (method === 'GET' && !path.startsWith('/api/'));

/** Lets the owner's own programs and pages pass, and everybody else only with a login session. */
export function createAuthMiddleware({ settings, sessions }: { settings: WebSettings; sessions: LoginSessions }): MiddlewareHandler {
  const requireSession: MiddlewareHandler = async (c, next) => {
    const sid = readSessionCookie(c.req.header('cookie') ?? '');
    if (sid === null) return c.json({ error: 'Unauthorized', code: 'NO_SESSION' }, 401);
    if ((await sessions.validateAndTouch(sid)) === null) return c.json({ error: 'Unauthorized', code: 'INVALID_SESSION' }, 401);
    if (mutatingMethods.has(c.req.method) && !mayChange(c.req.header('origin'), c.req.header('host'), settings.trustedOrigins)) {
      return c.json({ error: 'Forbidden: origin not allowed', code: 'CSRF_ORIGIN' }, 403);
    }
    return next();
  };

  return (c, next) => {
    // The path as the router matches it: in the address as sent, "/%61pi/" would hide an API path.
    const passes = settings.authDisabled || isPublic(c.req.method, c.req.path) || hasLocalPass(webCaller(c), settings.trustedProxies);
    return passes ? next() : requireSession(c, next);
  };
}

/** A login session's cookie travels with any page's requests, so a change must come from a page of this server or a listed one. */
function mayChange(origin: string | undefined, host: string | undefined, trustedOrigins: readonly string[]): boolean {
  if (origin === undefined) return true;
  if (host !== undefined) {
    const url = URL.parse(origin);
    if (url === null) return false;
    if (url.host === host) return true;
  }
  return trustedOrigins.includes(origin);
}
