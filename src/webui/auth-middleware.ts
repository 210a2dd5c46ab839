import { PAGE_HEADER } from '@corvask/base/page-header.ts';
import type { MiddlewareHandler } from 'hono';
import type { LoginSessions } from '../services/auth/login-sessions.ts';
import { readSessionCookie, writeSessionCookie } from './session-cookie.ts';
import { peerOf } from './web-peer.ts';
import type { WebSettings } from './web-settings.ts';

const publicPaths: ReadonlySet<string> = new Set(['/api/auth/login', '/api/auth/logout', '/api/auth/status', '/api/version']);
const publicPrefixes = ['/login', '/favicon', '/assets/', '/mcp'];

const isPublic = (method: string, path: string) =>
  publicPaths.has(path) || publicPrefixes.some((prefix) => path.startsWith(prefix)) || (method === 'GET' && !path.startsWith('/api/'));

/** Files that pages show by their address alone, as pictures and links do: such requests name the page's key in the address. */
const isEmbeddedFile = (method: string, path: string) => method === 'GET' && /^\/api\/workspaces\/[^/]+\/content$/.test(path);

const foreignOriginText =
  'Forbidden: origin not allowed. If this is your own page behind a proxy, let the proxy hand on the Host header, or list the address of the page in BRIVORA_CSRF_TRUSTED_ORIGINS and start Brivora again.';

/** Lets in the owner's own machine, other callers only with a login session, and pages of foreign sites never. */
export function createAuthMiddleware({ settings, sessions }: { settings: WebSettings; sessions: LoginSessions }): MiddlewareHandler {
  return async (c, next) => {
    const { caller } = peerOf(c);
    // The path as the router matches it: in the address as sent, "/%61pi/" would hide an API path.
    const { method, path } = c.req;
    // A link on a foreign site may open a page or a file, but must not start anything.
    const isLinked = c.req.header('origin') === undefined && /^(cross|same)-site$/.test(c.req.header('sec-fetch-site') ?? '');
    if (path.startsWith('/api/') && (caller === 'foreign page' || (isLinked && !isEmbeddedFile(method, path)))) {
      return c.json({ error: foreignOriginText, code: 'CSRF_ORIGIN' }, 403);
    }
    if (caller === 'owner' || settings.authDisabled || isPublic(method, path)) return next();
    const sid = readSessionCookie(c.req.header('cookie'));
    if (sid === null) return c.json({ error: 'Unauthorized', code: 'NO_SESSION' }, 401);
    const page = isEmbeddedFile(method, path) ? c.req.query('page') : c.req.header(PAGE_HEADER);
    const login = await sessions.validateAndTouch(sid, page);
    if (login === null) return c.json({ error: 'Unauthorized', code: 'INVALID_SESSION' }, 401);
    await next();
    if (login.isProlonged) writeSessionCookie(c, login, settings.trustedProxies);
    return undefined;
  };
}
