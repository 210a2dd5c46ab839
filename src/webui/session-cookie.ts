import type { Context } from 'hono';
import { setCookie } from 'hono/cookie';
import type { LoginSession } from '../services/auth/login-sessions.ts';
import { forwardedItem } from './web-peer.ts';

export const SESSION_COOKIE = 'nerith_session';

/** The login session's id in a Cookie header. */
export function readSessionCookie(header = ''): string | null {
  for (const piece of header.split(';')) {
    const at = piece.indexOf('=');
    if (at >= 0 && piece.slice(0, at).trim() === SESSION_COOKIE) return piece.slice(at + 1).trim() || null;
  }
  return null;
}

/** Has the browser keep the login as long as it holds here: written only once, it would end after seven days of daily use. */
export function writeSessionCookie(c: Context, { sid, expiresAt }: LoginSession, trustedProxies: readonly string[]): void {
  setCookie(c, SESSION_COOKIE, sid, {
    httpOnly: true,
    sameSite: 'Lax',
    path: '/',
    maxAge: Math.floor((Date.parse(expiresAt) - Date.now()) / 1000),
    secure: forwardedItem(c, 'x-forwarded-proto', trustedProxies)?.toLowerCase() === 'https',
  });
}
