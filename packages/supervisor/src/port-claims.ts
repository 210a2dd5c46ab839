// Systems of several homes may start at the same moment, as when their owner logs in. Each binds its ports a while after it has chosen
// them, so they tell each other which ones are taken by then.
import { readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { acquireDirectoryLock, DirectoryLockedError, type DirectoryLock } from '@corvask/base/directory-lock.ts';
import { isOwnEndpoint, sharedDirectory } from '@corvask/guardian-runtime/control-endpoint.ts';
import { isPortFree } from './probe-port.ts';

export type PortClaims = ReturnType<typeof portClaims>;

/** The ports of one system, until it has ended. */
export function portClaims() {
  const claims = new Map<number, DirectoryLock | undefined>();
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
      if (!(await isPortFree(port))) {
        await lock?.release();
        return false;
      }
      claims.set(port, lock);
      return true;
    },
    async release(): Promise<void> {
      const locks = [...claims.values()];
      claims.clear();
      for (const lock of locks) await lock?.release().catch(() => undefined);
    },
  };
}

/** Without a directory of this user's own, systems cannot tell each other, and the probe alone counts. */
async function lockPort(port: number): Promise<DirectoryLock | undefined> {
  const path = join(sharedDirectory(), `port-${port}${network()}.lock`);
  return (await isOwnEndpoint(path, { make: true })) ? acquireDirectoryLock(path) : undefined;
}

/** Containers may share the directory, but have ports of their own. */
function network(): string {
  try {
    return `-${readlinkSync('/proc/self/ns/net').replace(/\D/g, '')}`;
  } catch {
    return ''; // only Linux has more than one
  }
}
