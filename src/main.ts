import { enableCompileCache } from 'node:module';
import { resolve } from 'node:path';
import { runInternalBootstrapRole } from './workspaces/lifecycle/bootstrap-role.ts';

/** The whole life of the process: a bootstrap script, or the runtime. */
export async function runNerithEntrypoint(): Promise<void> {
  try {
    if (await runInternalBootstrapRole(process.argv)) return;
    await startNerithRuntime();
  } catch (error) {
    const { endFatally } = await import('./runtime-process.ts');
    endFatally(error);
  }
}

/** Owns the data home and runs the runtime until the process is told to stop. */
export async function startNerithRuntime(): Promise<void> {
  // Before the runtime's modules load, which take most of the start.
  enableCompileCache(resolve(import.meta.dirname, '../node_modules/.cache/compiled'));
  const runtimeProcess = await import('./runtime-process.ts');
  await runtimeProcess.startNerithRuntime();
}

// A host that dispatches the roles itself loads this module for its exports only.
if (!Reflect.get(globalThis, '__BRIVORA_INTERNAL_ROLE_DISPATCH__')) void runNerithEntrypoint();
