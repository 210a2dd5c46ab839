// Who sends a request: the one rule of every listener. The owner's own programs and the pages that the listener itself serves
// need no login. Where a connection comes from does not prove that: any web page can send requests to this machine, a site can
// point its name here, a reverse proxy makes every visitor look local, and a machine has other users.
import type { IncomingHttpHeaders } from 'node:http';
import { isOwnUser, type Connection } from './connection-user.ts';
import { httpOrigin } from './http-origin.ts';
import { isLoopbackIp, normalizeIp } from './ip-address.ts';

/** What a request tells of its sender. A request of Node's has this form; the desktop channel makes one. */
export interface RequestSource {
  headers: IncomingHttpHeaders;
  httpVersion?: string;
  socket: Connection;
}

/**
 * - `owner`: a program of his, or the listener's own page on this machine.
 * - `foreign page`: whatever he may be logged in as, such a page must not act in his name.
 * - `stranger`: any other sender. He has to log in, where a login is set.
 */
export type Caller = 'owner' | 'foreign page' | 'stranger';

export interface Trust {
  /** Other origins whose pages count as the listener's own. */
  trustedOrigins?: readonly string[];
  /** Behind a proxy every visitor's connection comes from this machine, so none counts as the owner's. */
  trustedProxies?: readonly string[];
}

export const WINDOW_ORIGIN = 'app://brivora';

/**
 * Who sends a request, by its headers and its connection, whatever login it carries. Agents' programs run as the owner's user, and count as
 * his. Only the first request of a connection has to wait for the answer.
 */
export function identifyCaller(source: RequestSource, { trustedOrigins = [], trustedProxies = [] }: Trust = {}): Caller | Promise<Caller> {
  const { headers, socket } = source;
  if (isForeignPage(headers, trustedOrigins)) return 'foreign page';
  const mayBeStrangersPage = isBrowserAtLocalhost(headers) && !trustedOrigins.includes(headers.origin ?? '');
  const isHere =
    trustedProxies.length === 0 &&
    isLoopbackIp(socket.remoteAddress) &&
    isLocalHost(headers.host) &&
    !mayBeStrangersPage &&
    !isForwarded(source);
  const isOwn = isHere && isOwnUser(socket);
  return typeof isOwn === 'boolean' ? callerOf(isOwn) : isOwn.then(callerOf);
}

const callerOf = (isOwn: boolean): Caller => (isOwn ? 'owner' : 'stranger');

function isForeignPage({ origin, host, ...headers }: IncomingHttpHeaders, trustedOrigins: readonly string[]): boolean {
  if (origin !== undefined) return !isOwnOrigin(origin, host) && !trustedOrigins.includes(origin);
  // Browsers name no origin where a page embeds an address or leads to it, but say whether it is another one's.
  const site = headers['sec-fetch-site'];
  const isOpened = headers['sec-fetch-mode'] === 'navigate' && headers['sec-fetch-dest'] === 'document';
  return (site === 'cross-site' || site === 'same-site') && !isOpened;
}

/** Pages of other ports are other programs' pages, such as one that an agent serves. */
const isOwnOrigin = (origin: string, host: string | undefined): boolean =>
  origin === WINDOW_ORIGIN || (host !== undefined && URL.parse(origin)?.host === host.toLowerCase());

/** Whether a Host header names this machine; the desktop channel sends none. */
const isLocalHost = (host: string | undefined): boolean =>
  host === undefined || /^(localhost|127(\.\d{1,3}){3}|\[::1\])(:\d+)?$/i.test(host);

/**
 * Whether a browser asks for `localhost`. That name leads to two addresses, and another user's program may have had the other one: then
 * its page is still open under the same origin.
 */
const isBrowserAtLocalhost = ({ host = '', ...headers }: IncomingHttpHeaders): boolean =>
  /^localhost(:|$)/i.test(host) && (headers.origin ?? headers['sec-fetch-site']) !== undefined;

/**
 * Where the owner's browser is led that opens "localhost": to the listener's IP address, where it is recognized as his, since no foreign
 * host name can lead there. Undefined for every other request.
 */
export async function localhostRedirect({ headers, socket, ...rest }: RequestSource, trust?: Trust): Promise<string | undefined> {
  if (headers['sec-fetch-mode'] !== 'navigate' || !isBrowserAtLocalhost(headers)) return undefined;
  const port = Number(headers.host?.split(':')[1] ?? 80);
  const origin = httpOrigin(normalizeIp(socket.localAddress ?? ''), port);
  const caller = await identifyCaller({ ...rest, socket, headers: { ...headers, host: URL.parse(origin)?.host } }, trust);
  return caller === 'owner' ? origin : undefined;
}

/** What proxies add to the requests that they pass on. */
const forwardingHeaders = ['forwarded', 'x-forwarded-for', 'x-forwarded-host', 'x-forwarded-proto', 'x-real-ip', 'via'];

/**
 * Some proxies add nothing unless they are told to. They can be known by their HTTP/1.0, which no browser and no program of ours speaks.
 */
const isForwarded = ({ headers, httpVersion }: RequestSource): boolean =>
  httpVersion === '1.0' || forwardingHeaders.some((name) => headers[name] !== undefined);
