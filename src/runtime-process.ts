// The life of the runtime process: it owns the data home, runs, and stops in order.
import { setTimeout as delay } from 'node:timers/promises';
import { fatalText } from '@corvask/base/error-code.ts';
import { acquireBrivoraRuntimeLocks, takeoverRequested } from '@corvask/guardian-runtime/home-ownership.ts';
import { lockOptionsFromEnv, RuntimeAlreadyRunningError } from '@corvask/guardian-runtime/runtime-lock.ts';
import { rootsFromEnv } from './core/paths.ts';
import { runServerProcess } from './core/server-process.ts';
import { composeRuntime } from './runtime.ts';

/** Owns the data home and runs the runtime until the process is told to stop. */
export async function startNerithRuntime(): Promise<void> {
  const { env } = process;
  const { idleLoopPauseMs } = await runServerProcess(
    async (stops) => {
      const roots = rootsFromEnv(env);
      const runtimeLock = await acquireBrivoraRuntimeLocks({
        ...lockOptionsFromEnv(env),
        userDataHome: roots.home,
        launcherRoot: roots.launcherRoot,
        takeover: takeoverRequested(env),
        onOwnershipLost,
      });
      stops.add('data home lock', () => runtimeLock.release());
      // Child processes must not inherit these: they would take over the home, or store their compiled code here.
      delete env['BRIVORA_TAKEOVER'];
      delete env['NODE_COMPILE_CACHE'];
      return composeRuntime({ roots, env, fetch, stops });
    },
    { env, stopBudgetMs: 4000 },
  );
  // Ending the process would end all agents and trading, too, so an error that a library has not caught is only logged.
  process.on('uncaughtException', (error) => console.error('engine: uncaught error:', error));
  console.log('engine: started');
  // Its timer keeps the process alive where there is no listener; it runs until the process exits.
  for (;;) await delay(idleLoopPauseMs());
}

function onOwnershipLost(error: Error): void {
  console.error('fatal: Brivora runtime ownership lost:', error.message);
  try {
    process.kill(process.pid, 'SIGTERM');
  } catch {
    process.exit(1);
  }
}

/** Says why the process cannot go on, and ends it with the status that tells. */
export function endFatally(error: unknown): never {
  console.error('fatal:', fatalText(error));
  process.exit(error instanceof RuntimeAlreadyRunningError ? error.exitCode : 1);
}
