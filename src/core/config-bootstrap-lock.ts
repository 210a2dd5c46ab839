import { resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { DirectoryLock } from '@corvask/base/directory-lock.ts';
import { acquireRuntimeLock, lockOptionsFromEnv, RuntimeAlreadyRunningError } from '@corvask/guardian-runtime/runtime-lock.ts';

export interface BootstrapLockOptions {
  lockDir: string;
  env: NodeJS.ProcessEnv;
  waitMs?: number;
  pollMs?: number;
}

export const bootstrapLockDir = (home: string): string => resolve(home, 'data/state/config-bootstrap.lock');

/** Runs `run` while no other load of this home's configuration runs, in this process or another. Must not be nested. */
export async function withConfigBootstrapLock<T>(run: () => Promise<T>, options: BootstrapLockOptions): Promise<T> {
  const lock = await acquire(options);
  try {
    return await run();
  } finally {
    await lock.release();
  }
}

async function acquire({ lockDir, env, waitMs = 120_000, pollMs = 25 }: BootstrapLockOptions): Promise<DirectoryLock> {
  const deadline = performance.now() + waitMs;
  const { launcher, ...guardian } = lockOptionsFromEnv(env);
  for (;;) {
    try {
      return await acquireRuntimeLock(lockDir, { launcher: `${launcher}-config-bootstrap`, ...guardian });
    } catch (error) {
      if (!(error instanceof RuntimeAlreadyRunningError)) throw error;
      const left = deadline - performance.now();
      if (left <= 0) throw timedOut(lockDir, error);
      await delay(Math.min(pollMs, Math.max(1, left)));
    }
  }
}

function timedOut(lockDir: string, cause: RuntimeAlreadyRunningError): Error {
  const { owner, reason } = cause.inspection;
  const message =
    owner === undefined
      ? `Timed out waiting for config bootstrap lock at ${lockDir}: ${reason}`
      : `Timed out waiting for config bootstrap owned by ${owner.launcher} pid=${owner.pid}`;
  return new Error(message, { cause });
}
