import { runInternalBootstrapRole } from './workspaces/lifecycle/bootstrap-role.ts';
import { endFatally, startNerithRuntime } from './runtime-process.ts';

export { startNerithRuntime };

/** The whole life of the process: a bootstrap script, or the runtime. */
export async function runNerithEntrypoint(): Promise<void> {
  try {
    if (await runInternalBootstrapRole(process.argv, process.env)) return;
    await startNerithRuntime();
  } catch (error) {
    endFatally(error);
  }
}

// A host that dispatches the roles itself loads this module for its exports only.
if (!Reflect.get(globalThis, '__BRIVORA_INTERNAL_ROLE_DISPATCH__')) void runNerithEntrypoint();
