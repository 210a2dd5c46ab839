// The window's own pages. Agents' files are served from the same origin, and must not get the bridge that these have.
import { ifPossible } from '@corvask/base/error-code.ts';

/** Whether the window itself may show an address: a page of the interface, served at `origin`. */
export function isWindowPage(address: string, origin: string): boolean {
  const url = URL.parse(address);
  return url !== null && `${url.protocol}//${url.host}` === origin && !isServedPath(url.pathname);
}

/** Read as the server reads it: "/%61pi/" leads there, too. */
export function isServedPath(path: string): boolean {
  const decoded = ifPossible(() => decodeURIComponent(path));
  return decoded === undefined || /^\/+(api|relay)(\/|$)/.test(decoded);
}
