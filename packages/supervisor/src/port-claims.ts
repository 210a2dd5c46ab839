// Systems of several homes may start at the same moment, as when their owner logs in. Each binds its ports a while after it has chosen
// them, so they tell each other which ones are taken by then.
import { readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { acquireDirectoryLock, DirectoryLockedError, type DirectoryLock } from '@corvask/base/directory-lock.ts';
import { isOwnEndpoint, sharedDirectory } from '@corvask/guardian-runtime/control-endpoint.ts';
import { hasListener, isPortFree } from './probe-port.ts';

export type PortClaims = ReturnType<typeof portClaims>;

/** After an outgoing connection that used a port, the system lets nothing listen there for a minute. */
const RELEASE_MS = 65_000;

interface PortClaimOptions {
  log?: (line: string) => void;
  /** Aborts when the start is given up. */
  signal?: () => AbortSignal | undefined;
}

/** The ports of one system, until it has ended. */
export function portClaims({ log = console.log, signal = () => undefined }: PortClaimOptions = {}) {
  const claims = new Map<number, DirectoryLock | undefined>();
  /** The locks lie in the temporary directory, which a Mac clears of what has not been touched for three days. */
  let touching: NodeJS.Timeout | undefined;
  /** All ports of a start are waited for together. */
  let deadline: number | undefined;

  /** False when another program listens there. Without one, an outgoing connection has the port or had it a moment ago. */
  const waitUntilFree = async (port: number): Promise<boolean> => {
    for (let isFirst = true; !(await isPortFree(port)); isFirst = false) {
      if (await hasListener(port)) return false;
      deadline ??= performance.now() + RELEASE_MS;
      if (performance.now() > deadline) return false;
      if (isFirst) log(`Port ${port} has just been used by an outgoing connection. Waiting up to a minute until it is free ...`);
      await delay(500, undefined, { signal: signal() });
    }
    return true;
  };

  return {
    has: (port: number): boolean => claims.has(port),
    /** False for a port that is in use or chosen already. The claim comes before the probe, which could be in the way of the other's bind. */
    async claim(port: number): Promise<boolean> {
      if (claims.has(port)) return false;
      let lock: DirectoryLock | undefined;
      try {
        lock = await lockPort(port);
      } catch (error) {
        if (error instanceof DirectoryLockedError) return false;
      }
      let isFree = false;
      try {
        isFree = await waitUntilFree(port);
      } finally {
        if (!isFree) await lock?.release();
      }
      if (isFree) claims.set(port, lock);
      touching ??= setInterval(() => claims.forEach((each) => each?.touch()), 3_600_000).unref();
      return isFree;
    },
    async release(): Promise<void> {
      deadline = undefined;
      clearInterval(touching);
      touching = undefined;
      const locks = [...claims.values()];
      claims.clear();
      for (const lock of locks) await lock?.release().catch(() => undefined);
    },
  };
}

/** Without a directory of this user's own, systems cannot tell each other, and the probe alone counts. */
async function lockPort(port: number): Promise<DirectoryLock | undefined> {
  const path = join(sharedDirectory(), `port-${port}${networkSuffix()}.lock`);
  return (await isOwnEndpoint(path, { make: true })) ? acquireDirectoryLock(path) : undefined;
}

/** Containers may share the directory, but have ports of their own. */
function networkSuffix(): string {
  try {
    return `-${readlinkSync('/proc/self/ns/net').replace(/\D/g, '')}`;
  } catch {
    return ''; // only Linux has more than one
  }
}
