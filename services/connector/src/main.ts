import { flushCompileCache } from 'node:module';
import { fatalText } from '@corvask/base/error-code.ts';
import { adapterRegistrations } from './adapters/registrations.ts';
import * as service from './connector-service.ts';

/** Speaks with the owner's chat platforms until the process is told to stop. */
export async function startConnectorService(): Promise<void> {
  await service.startConnectorService(process.env, adapterRegistrations);
  flushCompileCache(); // the platform does it at the end only, and a process that is killed has none
}

// A host that starts the service itself loads this module for its exports only.
if (!Reflect.get(globalThis, '__BRIVORA_INTERNAL_ROLE_DISPATCH__')) {
  startConnectorService().catch((error: unknown) => {
    console.error('[connector] fatal:', fatalText(error));
    process.exit(1);
  });
}
