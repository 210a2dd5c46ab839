// Whether a call that failed has reached the other side. One that has may have been carried out, and is not repeated.
import { errorCode, errorMessage } from './error-code.ts';

/** Some clients keep the underlying error under a name of their own. */
export function causeOf(error: unknown): unknown {
  if (!(error instanceof Error)) return undefined;
  return error.cause ?? ('error' in error ? error.error : undefined);
}

/** The code of a connection that took too long to come up. */
export const CONNECTION_LATE = 'CONNECTION_LATE';

/** The code of an answer that is the network's own. */
export const CAPTIVE_PORTAL = 'CAPTIVE_PORTAL';

/** Faults before a connection stood: with the name, the way, the door, and the certificate, as in a hotel that wants a login first. */
const faultsBeforeSending =
  /^(CONNECTION_LATE|CAPTIVE_PORTAL|ENOTFOUND|EAI_\w+|ECONNREFUSED|EHOSTUNREACH|ENETUNREACH|ENETDOWN|UND_ERR_CONNECT_TIMEOUT|ERR_PROXY_TUNNEL|CERT_\w+|ERR_TLS_CERT\w+|SELF_SIGNED\w+|DEPTH_ZERO\w+|UNABLE_TO\w+)$/;

/** Whether a call has surely not reached the platform. */
export function wasNeverSent(error: unknown): boolean {
  for (let [next, depth] = [error, 0]; next !== undefined && next !== null && depth < 5; [next, depth] = [causeOf(next), depth + 1]) {
    const { syscall } = next as { syscall?: unknown };
    if (syscall === 'connect' || syscall === 'getaddrinfo') return true;
    if (syscall === undefined && faultsBeforeSending.test(errorCode(next) ?? '')) return true;
    // These have codes that stand for all that was cut off: a proxy that gave no way, and a connection that broke before it was secure.
    if (/^Proxy response \(|before secure TLS connection/.test(errorMessage(next))) return true;
    // So Telegram's client tells of a network's page. Telegram's own pages, for its troubles, begin otherwise.
    if (/^invalid json response body .*"\s*<!doctype/i.test(errorMessage(next))) return true;
  }
  return false;
}
