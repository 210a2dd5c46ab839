import { AdapterRegistry } from '../adapter-registry.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import { agyAdapter } from './antigravity.ts';
import { claudeAdapter } from './claude.ts';
import { codexAdapter } from './codex.ts';
import { cursorAdapter } from './cursor.ts';
import { grokAdapter } from './grok.ts';
import { ompAdapter } from './omp.ts';
import { opencodeAdapter } from './opencode.ts';
import { piAdapter } from './pi.ts';
import { shellAdapter } from './shell.ts';

/** In the order in which the owner sees them; the first one is the default. */
export const BUILTIN_ADAPTERS: readonly CliAdapter[] = [
  claudeAdapter,
  codexAdapter,
  cursorAdapter,
  agyAdapter,
  grokAdapter,
  ompAdapter,
  opencodeAdapter,
  piAdapter,
  shellAdapter,
];

export function createBuiltinAdapterRegistry(): AdapterRegistry {
  const registry = new AdapterRegistry();
  for (const adapter of BUILTIN_ADAPTERS) registry.register(adapter);
  return registry;
}
