// Small things that the launcher does on this computer's own address.
import { createServer, type AddressInfo } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { errorMessage } from '@corvask/base/error-code.ts';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { growingLimit } from '@corvask/base/time-limit.ts';
import { fetchAuthStatus, type AuthStatus } from '@corvask/guardian-runtime/web-address.ts';
import { LauncherError } from './launcher-error.ts';

export const LOOPBACK = '127.0.0.1';

/** A port that was free a moment ago. */
export const allocateLoopbackPort = (): Promise<number> =>
  new Promise((done, failed) => {
    const server = createServer();
    server.once('error', failed);
    server.listen({ host: LOOPBACK, port: 0, exclusive: true }, () => {
      const { port } = server.address() as AddressInfo;
      server.close(() => (port === 0 ? failed(new Error('Could not reserve a local loopback port')) : done(port)));
    });
  });

/** Gives true as soon as the signal aborts. */
export const sleepOrAbort = (ms: number, signal?: AbortSignal): Promise<boolean> =>
  delay(ms, false, signal && { signal }).catch(() => true);

/** Where a system answers: its address on the machine on which it runs, and this end of the way there if that is another one. */
export interface Endpoint {
  url: string;
  socketPath?: string;
}

/** Waits until a runtime answers there, and gives what it says of the login. */
export async function waitForBrivora(
  { url, socketPath }: Endpoint,
  { timeoutMs = 60_000, pollMs = 250, signal }: { timeoutMs?: number; pollMs?: number; signal?: AbortSignal } = {},
): Promise<AuthStatus> {
  const deadline = performance.now() + timeoutMs;
  const nextLimit = growingLimit(() => deadline - performance.now(), 2000);
  let last = 'connection refused';
  while (performance.now() < deadline) {
    const cancelled = () => new LauncherError('ECANCELLED', `Brivora readiness wait was cancelled at ${url}`);
    if (signal?.aborted) throw cancelled();
    try {
      return await fetchAuthStatus(url, { signal: nextLimit(), socketPath });
    } catch (error) {
      last = errorMessage(error);
    }
    if (await sleepOrAbort(pollMs, signal)) throw cancelled();
  }
  const seconds = Math.ceil(timeoutMs / 1000);
  throw new LauncherError('ENOTREADY', `Brivora did not become ready at ${url} within ${seconds}s (${last})`);
}

/** Opens an address in the system's browser, if there is one. */
export function openBrowser(url: string, platform: string = process.platform): void {
  const [command, ...args] =
    platform === 'darwin' ? ['open', url] : platform === 'win32' ? ['cmd.exe', '/d', '/s', '/c', 'start', '', url] : ['xdg-open', url];
  spawnChild(command, args, { detached: true, stdio: 'ignore', windowsHide: true })
    .on('error', () => undefined)
    .unref();
}
