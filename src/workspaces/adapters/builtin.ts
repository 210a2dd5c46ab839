import { AdapterRegistry } from '../adapter-registry.ts';
import type { AdapterContext, CliAdapter } from '../cli-adapter.ts';
import { createAgyAdapter } from './antigravity.ts';
import { createClaudeAdapter } from './claude.ts';
import { createCodexAdapter } from './codex.ts';
import { createCursorAdapter } from './cursor.ts';
import { createGrokAdapter } from './grok.ts';
import { createOmpAdapter } from './omp.ts';
import { createOpencodeAdapter } from './opencode.ts';
import { createPiAdapter } from './pi.ts';
import { shellAdapter } from './shell.ts';

/** In the order in which the owner sees them; the first one is the default. `env` is the runtime's own environment. */
export const createBuiltinAdapters = (context: AdapterContext): CliAdapter[] => [
  createClaudeAdapter(context),
  createCodexAdapter(context),
  createCursorAdapter(context),
  createAgyAdapter(context),
  createGrokAdapter(context),
  createOmpAdapter(context),
  createOpencodeAdapter(context),
  createPiAdapter(context),
  shellAdapter,
];

export function createBuiltinAdapterRegistry(context: AdapterContext): AdapterRegistry {
  const registry = new AdapterRegistry();
  for (const adapter of createBuiltinAdapters(context)) registry.register(adapter);
  return registry;
}
