import { enableCompileCache, flushCompileCache } from 'node:module';

/** Serves the trading accounts until the process is told to stop. */
export async function startUTAService(): Promise<void> {
  enableCompileCache(); // before the service's modules load, which take most of the start
  const service = await import('./uta-service.ts');
  await service.startUTAService(process.env);
  flushCompileCache(); // the platform does it at the end only, and a process that is killed has none
}

// A host that starts the service itself loads this module for its exports only.
if (!Reflect.get(globalThis, '__BRIVORA_INTERNAL_ROLE_DISPATCH__')) {
  startUTAService().catch((error: unknown) => {
    console.error('[uta] fatal:', error);
    process.exit(1);
  });
}
