export const SESSION_COOKIE = 'nerith_session';

/** The login session's id in a Cookie header. */
export function readSessionCookie(header = ''): string | null {
  for (const piece of header.split(';')) {
    const at = piece.indexOf('=');
    if (at >= 0 && piece.slice(0, at).trim() === SESSION_COOKIE) return piece.slice(at + 1).trim() || null;
  }
  return null;
}
