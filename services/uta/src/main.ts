import { flushCompileCache } from 'node:module';
import { fatalText } from '@corvask/base/error-code.ts';
import * as service from './uta-service.ts';

/** Serves the trading accounts until the process is told to stop. */
export async function startUTAService(): Promise<void> {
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
