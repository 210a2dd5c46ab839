import { enableCompileCache, flushCompileCache } from 'node:module';
import { fatalText } from '@corvask/base/error-code.ts';
import { resolve } from 'node:path';

/** Serves the trading accounts until the process is told to stop. */
export async function startUTAService(): Promise<void> {
  // Before the service's modules load, which take most of the start.
  enableCompileCache(resolve(import.meta.dirname, '../../../node_modules/.cache/compiled'));
  const service = await import('./uta-service.ts');
  await service.startUTAService(process.env);
  flushCompileCache(); // the platform does it at the end only, and a process that is killed has none
}

// A host that starts the service itself loads this module for its exports only.
if (!Reflect.get(globalThis, '__BRIVORA_INTERNAL_ROLE_DISPATCH__')) {
  startUTAService().catch((error: unknown) => {
    console.error('[uta] fatal:', fatalText(error));
    process.exit(1);
  });
}
