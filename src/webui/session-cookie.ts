export const SESSION_COOKIE = 'nerith_session';

/** The login session's id in a Cookie header. Throws when the value cannot be decoded. */
export function readSessionCookie(header: string): string | null {
  for (const piece of header.split(';')) {
    const at = piece.indexOf('=');
    if (at < 0 || piece.slice(0, at).trim() !== SESSION_COOKIE) continue;
    return decodeURIComponent(piece.slice(at + 1).trim()) || null;
  }
  return null;
}
