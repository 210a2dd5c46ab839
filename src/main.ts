import { runInternalBootstrapRole } from './workspaces/lifecycle/bootstrap-role.ts';
import * as runtimeProcess from './runtime-process.ts';

/** The whole life of the process: a bootstrap script, or the runtime. */
export async function runNerithEntrypoint(): Promise<void> {
  try {
    if (await runInternalBootstrapRole(process.argv)) return;
    await startNerithRuntime();
  } catch (error) {
    runtimeProcess.endFatally(error);
  }
}

/** Owns the data home and runs the runtime until the process is told to stop. */
export const startNerithRuntime = runtimeProcess.startNerithRuntime;

// A host that dispatches the roles itself loads this module for its exports only.
if (!Reflect.get(globalThis, '__BRIVORA_INTERNAL_ROLE_DISPATCH__')) void runNerithEntrypoint();
