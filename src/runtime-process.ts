// The life of the runtime process: it owns the data home, runs, and stops in order.
import { setTimeout as delay } from 'node:timers/promises';
import { fatalText } from '@corvask/base/error-code.ts';
import { acquireBrivoraRuntimeLocks, takeoverRequested } from '@corvask/guardian-runtime/home-ownership.ts';
import { lockOptionsFromEnv, RuntimeAlreadyRunningError } from '@corvask/guardian-runtime/runtime-lock.ts';
import { resolveLauncherRoot, userDataHome } from './core/paths.ts';
import { stopInOrder } from './core/stop-in-order.ts';
import { composeRuntime, type Runtime } from './runtime.ts';

// Whoever supervises this process kills it five seconds after asking.
const stopBudgetMs = 4000;

/** Owns the data home and runs the runtime until the process is told to stop. */
export async function startNerithRuntime(): Promise<void> {
  const { env } = process;
  const lock = await acquireBrivoraRuntimeLocks({
    ...lockOptionsFromEnv(env),
    userDataHome,
    launcherRoot: resolveLauncherRoot(env),
    takeover: takeoverRequested(env),
    onOwnershipLost,
  });
  // What this process starts must not take the home from it, nor keep its own compiled code here.
  delete env['BRIVORA_TAKEOVER'];
  delete env['NODE_COMPILE_CACHE'];
  let runtime: Runtime;
  try {
    runtime = await composeRuntime(env);
  } catch (error) {
    await lock.release().catch((failure: unknown) => console.error('runtime lock release failed after startup error:', failure));
    throw error;
  }

  const stopping = new AbortController();
  const stop = async () => {
    if (stopping.signal.aborted) return; // asked again: the order holds up to the end
    stopping.abort();
    await stopInOrder([...runtime.stopSteps, ['data home lock', () => lock.release()]], stopBudgetMs);
    process.exit(0);
  };
  process.on('SIGINT', () => void stop());
  process.on('SIGTERM', () => void stop());
  console.log('engine: started');
  // Its timer keeps the process alive where there is no listener.
  while (!stopping.signal.aborted) await delay(runtime.idleMs());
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
