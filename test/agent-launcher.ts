// Prepares a workspace for every agent and gives it a provider, again and again until it is killed; with "reset" it takes the
// providers out again and ends. The user is the one whose home directory the environment names.
import { writeSync } from 'node:fs';
import { createBuiltinAdapters } from '#src/workspaces/adapters/builtin.ts';
import type { CliAdapter } from '#src/workspaces/cli-adapter.ts';
import type { WorkspaceAiCred } from '#src/workspaces/launch/credential-projection.ts';

const [cwd = '', task] = process.argv.slice(2);
const adapters = createBuiltinAdapters({ env: process.env, appHome: process.cwd() });
const none: WorkspaceAiCred = { baseUrl: null, apiKey: null, model: null };
const providers: WorkspaceAiCred[] = [
  { baseUrl: 'https://endpoint.example', apiKey: 'key-of-the-first', model: 'one' },
  { baseUrl: null, apiKey: 'key-of-the-second', model: 'two' },
  { ...none, model: 'three' },
];

async function launch(adapter: CliAdapter, provider: WorkspaceAiCred): Promise<void> {
  await adapter.lifecycle?.prepareWorkspace?.({ wsId: 'ws', cwd, launcherRepoRoot: '/' });
  const wireShape = adapter.capabilities.aiProvider?.defaultWire;
  await adapter.writeAiConfig?.(cwd, { ...provider, wireShape });
}

for (let launchRound = 0; ; launchRound += 1) {
  const provider = task === 'reset' ? none : (providers[launchRound % providers.length] ?? none);
  await Promise.all(adapters.map((adapter) => launch(adapter, provider)));
  if (task === 'reset') break;
  writeSync(1, 'launched\n');
}
