// The address at which a runtime of this computer says it can be opened.
import { isRecord } from '@corvask/base/is-record.ts';
import { callLoopback, type LoopbackRequest } from '@corvask/base/loopback-client.ts';

/** Undefined for anything but an http address of this very computer: it is opened in the owner's browser. */
export function loopbackWebAddress(value: unknown): string | undefined {
  const url = typeof value === 'string' ? URL.parse(value) : null;
  if (url?.protocol !== 'http:' || url.hostname !== '127.0.0.1' || url.username !== '' || url.password !== '') return undefined;
  return url.href.replace(/\/$/, '');
}

/** The port of such an address. A browser leaves out the usual one. */
export const webPortOf = (address: string): number => Number(new URL(address).port || 80);

export interface AuthStatus extends Record<string, unknown> {
  authed: boolean;
  tokenConfigured: boolean;
}

/** What the runtime there says of the login; throws when none answers. */
export async function fetchAuthStatus(
  baseUrl: string,
  options: Pick<LoopbackRequest, 'signal' | 'headers' | 'socketPath'>,
): Promise<AuthStatus> {
  const { status, body } = await callLoopback(`${baseUrl}/api/auth/status`, { ...options, isShort: true });
  if (status < 200 || status >= 300) throw new Error(`HTTP ${status}`);
  if (isRecord(body) && typeof body['authed'] === 'boolean' && typeof body['tokenConfigured'] === 'boolean') return body as AuthStatus;
  throw new Error('unexpected response from /api/auth/status');
}
