// Errors of the platforms' clients quote what they sent, addresses with the bot's token in them too. Nothing shows, logs or
// stores such an error but as the text made here.
import type { ConnectorAdapterConfig } from '@corvask/connector-protocol/connector-config.ts';
import type { ConnectorDefinition } from '@corvask/connector-protocol/connector-definition.ts';
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { redact } from '@corvask/base/redact.ts';

/** There is no chat to write into: the bot is not connected, or no owner is linked. No fault of the platform's. */
export class NoChat extends Error {}

/** The secrets that an adapter was given. */
export const secretsOf = ({ fields }: ConnectorDefinition, { settings }: ConnectorAdapterConfig): string[] =>
  fields
    .filter(({ kind }) => kind === 'secret')
    .map(({ key }) => settings[key])
    .filter((value): value is string => typeof value === 'string' && value.trim() !== '')
    .map((value) => value.trim());

/** What went wrong and up to three causes of it, without the adapter's secrets or anything else that looks like one. */
export function formatAdapterError(error: unknown, secrets: readonly string[] = []): string {
  const texts = new Set<string>();
  const visited = new Set<unknown>();
  for (let next = error; next !== undefined && next !== null && !visited.has(next) && texts.size < 4; next = causeOf(next)) {
    visited.add(next);
    // An address with several connections fails with a code and no message.
    texts.add((next instanceof Error && next.message === '' && errorCode(next)) || errorMessage(next));
  }
  let text = [...texts].join(' — ') || String(error);
  for (const secret of secrets) {
    for (const form of [secret, encodeURIComponent(secret.toWellFormed())]) text = text.replaceAll(form, '[REDACTED]');
  }
  return redact(text);
}

/** Some clients keep the underlying error under a name of their own. */
function causeOf(error: unknown): unknown {
  if (!(error instanceof Error)) return undefined;
  return error.cause ?? ('error' in error ? error.error : undefined);
}

/** The code of a connection that took too long to come up. */
export const CONNECTION_LATE = 'CONNECTION_LATE';

/** The code of an answer that is the network's own. */
const NETWORKS_PAGE = 'NETWORKS_PAGE';

/** Platforms answer in JSON. In a hotel or a company a page may come in its place, and then nothing has reached the platform. */
export function refuseNetworksPage(isOk: boolean, contentType: unknown): void {
  if (!isOk || !/^text\/html\b/i.test(String(contentType))) return;
  const message = 'The network answered with a page of its own, as where one has to log in first';
  throw Object.assign(new Error(message), { code: NETWORKS_PAGE });
}

/** Faults before a connection stood: with the name, the way, the door, and the certificate, as in a hotel that wants a login first. */
const faultsBeforeSending =
  /^(CONNECTION_LATE|NETWORKS_PAGE|ENOTFOUND|EAI_\w+|ECONNREFUSED|EHOSTUNREACH|ENETUNREACH|ENETDOWN|UND_ERR_CONNECT_TIMEOUT|ERR_PROXY_TUNNEL|CERT_\w+|ERR_TLS_CERT\w+|SELF_SIGNED\w+|DEPTH_ZERO\w+|UNABLE_TO\w+)$/;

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

const networkFaults = [
  'did not become ready',
  'did not answer getme',
  'api is unreachable',
  'network request',
  'fetch failed',
  'econn',
  'etimedout',
  'enotfound',
  'enetunreach',
  'ehostunreach',
  'socket disconnected',
  'aborted delay',
  'certificate',
  'eai_again',
  'socket hang up',
  'tls connection',
];

/** Whether a start that failed may work out later, when the network is back. */
export function classifyNetworkStartFailure(error: unknown): 'retry' | 'fatal' {
  const text = formatAdapterError(error).toLowerCase();
  return networkFaults.some((fault) => text.includes(fault)) ? 'retry' : 'fatal';
}
