// Who asks the web API, and what a proxy tells of him.
import type { Caller, RequestSource } from '@corvask/base/caller.ts';
import { normalizeIp } from '@corvask/base/ip-address.ts';
import type { Context } from 'hono';

export interface WebPeer {
  incoming: RequestSource;
  caller: Caller;
}
export const peerOf = (c: Context): WebPeer => c.env as WebPeer;

export const isProxy = (address: string, trustedProxies: readonly string[]): boolean =>
  trustedProxies.some((proxy) => normalizeIp(proxy) === normalizeIp(address));

/** The first item of a header that a trusted proxy has sent. Anybody else may write there what he likes. */
export function forwardedItem(c: Context, name: string, trustedProxies: readonly string[]): string | undefined {
  if (!isProxy(peerOf(c).incoming.socket.remoteAddress ?? '', trustedProxies)) return undefined;
  return c.req.header(name)?.split(',')[0]?.trim() || undefined;
}
