// Gives the name `electron` to the stand-in. Vitest's workers and the shells that tests start load this before all else.
import { registerHooks } from 'node:module';

const url = new URL('electron.ts', import.meta.url).href;
registerHooks({
  resolve: (specifier, context, next) =>
    specifier === 'electron' ? { url, format: 'module-typescript', shortCircuit: true } : next(specifier, context),
});
