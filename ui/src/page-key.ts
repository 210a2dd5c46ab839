import { ifPossible } from '@corvask/base/error-code.ts';

/** Shared by all pages of this address, and unknown to other sites. Where the browser keeps nothing, each page logs in for itself. */
export const pageKey: string = ifPossible(() => (localStorage['page-key'] ??= newKey()) as string) ?? newKey();

/**
 * The address of a file of a workspace, for pictures and links. It names the page's key, since a browser gives the login's cookie to
 * every server of the same host.
 */
export const fileHref = (workspace: string, path: string): string =>
  `/api/workspaces/${encodeURIComponent(workspace)}/content?${new URLSearchParams({ path, page: pageKey })}`;

/** A random key that other pages and users can't guess. */
export function newKey(): string {
  return Array.from(crypto.getRandomValues(new Uint8Array(16)), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
