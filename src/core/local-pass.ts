// The owner's own programs and pages need no login. Where a connection comes from does not prove that: a web site can point
// its name at this machine, and a reverse proxy makes every visitor look local. So the headers have to agree as well.

import { isServiceAccount, type ConnectionEnd } from './service-account.ts';

export interface Caller {
  /** The peer's address; undefined on the tool socket, where there is none. */
  address: string | undefined;
  host: string | undefined;
  origin: string | undefined;
  /** Whether a proxy has passed the request on. */
  forwarded: boolean;
  /** The connection itself. */
  socket?: ConnectionEnd | undefined;
}

/** What a request's connection tells. The desktop channel gives a record of the same form. */
export interface Peer {
  socket: ConnectionEnd & { remoteAddress?: string | undefined };
  httpVersion?: string;
}

/** What proxies add to the requests that they pass on. */
const forwardingHeaders = ['forwarded', 'x-forwarded-for', 'x-forwarded-host', 'x-forwarded-proto', 'x-real-ip', 'via'];

export const callerOf = (peer: Peer | undefined, header: (name: string) => string | undefined): Caller => ({
  address: peer?.socket.remoteAddress,
  host: header('host'),
  origin: header('origin'),
  // Some proxies add nothing unless they are told to. They can be known by their HTTP/1.0, which no browser and no program of ours speaks.
  forwarded: peer?.httpVersion === '1.0' || forwardingHeaders.some((name) => header(name) !== undefined),
  socket: peer?.socket,
});

/** An address as it is compared: without zone index and IPv4-mapped prefix. */
export const normalizeIp = (address: string): string => (address.split('%')[0] ?? '').replace(/^::ffff:/, '');

export function isLoopbackIp(address: string | undefined): boolean {
  const plain = normalizeIp(address ?? '');
  return plain === '::1' || /^127(\.\d{1,3}){3}$/.test(plain);
}

/** Whether a Host header names this machine; the desktop channel sends none. */
const isLocalHost = (host: string | undefined): boolean =>
  host === undefined || /^(localhost|127(\.\d{1,3}){3}|\[::1\])(:\d+)?$/i.test(host);

/** Whether an Origin is the desktop window or a page that this machine serves, on any port. */
export function isTrustedLocalOrigin(origin: string): boolean {
  const url = URL.parse(origin);
  if (url === null) return false;
  if (url.protocol === 'app:') return url.host === 'brivora';
  return /^https?:$/.test(url.protocol) && ['localhost', '127.0.0.1', '[::1]'].includes(url.hostname);
}

/** Whether a request was meant for this machine and sent by a program or page of it. The whole test for doors that ask for no login. */
export const isLocalRequest = ({ host, origin, forwarded }: Caller): boolean =>
  !forwarded && isLocalHost(host) && (origin === undefined || isTrustedLocalOrigin(origin));

/**
 * Whether a caller passes without logging in. With declared proxies nobody does.
 * A terminal upgrade leaves out the `origin`, which its own list of origins has judged before.
 */
export const hasLocalPass = (caller: Caller, trustedProxies: readonly string[]): boolean =>
  trustedProxies.length === 0 &&
  isLoopbackIp(caller.address) &&
  isLocalRequest(caller) &&
  !(caller.socket && isServiceAccount(caller.socket));
