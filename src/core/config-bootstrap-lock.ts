/*
 * Puts a directory lock around one load of the configuration, and turns a wait that ran out into
 * an error that names the holder. What the environment says of the launcher goes into the lock's
 * record, so `x` becomes `x-config-bootstrap`.
 */
import { resolve } from 'node:path';
import { DirectoryLockedError, withDirectoryLock } from '@corvask/base/directory-lock.ts';
import { lockDetails, lockOptionsFromEnv, runtimeOwner } from '@corvask/guardian-runtime/runtime-lock.ts';

export interface BootstrapLockOptions {
  lockDir: string;
  env: NodeJS.ProcessEnv;
  waitMs?: number;
  pollMs?: number;
}

export const bootstrapLockDir = (home: string): string => resolve(home, 'data/state/config-bootstrap.lock');

/** Runs `run` while no other load of this home's configuration runs, in this process or another. Must not be nested. */
export async function withConfigBootstrapLock<T>(
  run: () => Promise<T>,
  { lockDir, env, waitMs = 120_000, pollMs = 25 }: BootstrapLockOptions,
): Promise<T> {
  const { launcher, ...guardian } = lockOptionsFromEnv(env);
  const details = lockDetails({ launcher: `${launcher}-config-bootstrap`, ...guardian });
  try {
    return await withDirectoryLock(lockDir, run, { waitMs, pollMs, details });
  } catch (error) {
    // Errors of `run` itself pass unchanged, and so does a failure to get some other directory's
    // lock within it.
    if (!(error instanceof DirectoryLockedError) || error.directory !== lockDir) throw error;
    // When the error carries no owner, the message names the lock's directory instead of a pid.
    const owner = error.owner && runtimeOwner(error.owner);
    const holder = owner === undefined ? `lock at ${lockDir}: its holder cannot be told` : `owned by ${owner.launcher} pid=${owner.pid}`;
    throw new Error(`Timed out waiting for config bootstrap ${holder}`, { cause: error });
  }
}
