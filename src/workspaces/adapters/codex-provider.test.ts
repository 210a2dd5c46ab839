import { execFileSync } from 'node:child_process';
import { readFile, symlink, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import type { WorkspaceAiCred } from '../launch/credential-projection.ts';
import { createCodexAdapter } from './codex.ts';

const codex = createCodexAdapter({ env: { HOME: '/home/nobody' } });

async function workspace(files: Record<string, string> = {}) {
  const home = await tempHome({ 'README.md': '', ...files });
  return {
    ...home,
    write: (cred: Partial<WorkspaceAiCred>) => codex.writeAiConfig?.(home.root, { baseUrl: null, apiKey: null, model: null, ...cred }),
    read: () => codex.readAiConfig?.(home.root),
    text: (path: string) => readFile(home.path('.codex', path), 'utf8').catch(() => undefined),
    launch: () => codex.composeCommand([], { cwd: home.root, env: {} }).slice(1, 7),
    env: () => codex.composeEnv?.({ cwd: home.root, env: {} }),
  };
}

test('a model alone goes into the project’s configuration, a key into a home of its own', async () => {
  await using ws = await workspace({ '.codex/config.toml': 'model = "own"\n' });
  await ws.write({ model: 'b' });
  expect(await ws.text('config.toml')).toBe('model = "b"\n');
  expect(await ws.read()).toMatchObject({ baseUrl: null, apiKey: null, model: 'b' });
  expect(ws.env()).toEqual({});

  await ws.write({ model: 'b', reasoningEffort: 'high', apiKey: 'k' });
  expect(await ws.text('config.toml')).toBe('model = "own"\n');
  expect(await ws.text('brivora-home/config.toml')).toBe(
    `model = "b"
model_reasoning_effort = "high"
model_provider = "workspace"

[model_providers.workspace]
name = "Brivora workspace provider"
base_url = "https://api.openai.com/v1"
env_key = "BRIVORA_WORKSPACE_KEY"
wire_api = "responses"
`,
  );
  expect(ws.env()).toEqual({ CODEX_HOME: ws.path('.codex/brivora-home'), BRIVORA_WORKSPACE_KEY: 'k' });
  expect(ws.launch()).toEqual(['-c', 'model="b"', '-c', 'model_reasoning_effort="high"', '-c', 'model_provider="workspace"']);
});

test('a provider on this machine keeps its address', async () => {
  await using ws = await workspace();
  const cred = { baseUrl: 'http://[::1]:8080/v1', apiKey: 'local' };
  await ws.write(cred);
  expect(await ws.read()).toMatchObject(cred);
  await writeFile(ws.path('.codex/brivora-home/config.toml'), 'model = own');
  expect(await ws.read()).toBeUndefined();
});

const large = 100_000;
test.for([
  ['blank lines', '\n'.repeat(large)],
  ['blanks', ' '.repeat(large)],
  ['half a table', '[model_providers.workspace]'.repeat(large / 10)],
] as const)('a configuration of %s holds nobody up', async ([, config]) => {
  await using ws = await workspace({ '.codex/config.toml': config });
  const started = process.cpuUsage();
  expect([ws.env(), await ws.read()]).toEqual([{}, undefined]);
  expect(process.cpuUsage(started).user / 1000).toBeLessThan(2000); // it was 6 s and grew with the square
});

test('what is no file of the workspace is not read', async () => {
  await using ws = await workspace({ '.codex/other': '' });
  execFileSync('mkfifo', [ws.path('.codex/config.toml')]);
  await symlink('/dev/zero', ws.path('.codex/env.json'));
  expect(ws.env()).toEqual({});
});

test('clearing the provider keeps the conversations that were held with it', async () => {
  await using ws = await workspace({ '.codex/brivora-home/sessions/2026/rollout-a.jsonl': 'words' });
  await ws.write({ apiKey: 'k' });
  await ws.write({});
  expect(await ws.text('brivora-home/sessions/2026/rollout-a.jsonl')).toBe('words');
  expect([await ws.read(), ws.env()]).toEqual([undefined, {}]);
});

test('a configuration that cannot be changed keeps the provider there is', async () => {
  await using ws = await workspace();
  await ws.write({ apiKey: 'k' });
  await writeFile(ws.path('.codex/config.toml'), 'model = "a"\nmodel = "b"\n');
  await expect(ws.write({ model: 'c' })).rejects.toThrow('duplicate top-level model');
  expect(await ws.read()).toMatchObject({ apiKey: 'k' });
});

const legacyProvider = `model = "old"
model_provider = "workspace"

[mcp]
x = 1

[model_providers.workspace]
base_url = "https://old"
[model_providers.workspace.http_headers]
a = "b"
[[owner]] # must stay
y = 1

[projects."/a"]
trust_level = "trusted"
`;

test('a provider of an older version is read, and taken out of the owner’s configuration', async () => {
  await using ws = await workspace({ '.codex/config.toml': legacyProvider, '.codex/env.json': '{"BRIVORA_WORKSPACE_KEY":"k"}' });
  expect(await ws.read()).toMatchObject({ baseUrl: 'https://old', apiKey: 'k', model: 'old' });
  expect(ws.env()).toEqual({ CODEX_HOME: ws.path('.codex'), BRIVORA_WORKSPACE_KEY: 'k' });
  await ws.write({});
  expect(await ws.text('config.toml')).toBe('\n[mcp]\nx = 1\n\n[[owner]] # must stay\ny = 1\n\n[projects."/a"]\ntrust_level = "trusted"\n');
  expect(await ws.text('env.json')).toBeUndefined();
});

test('a model that an older version wrote beside a key file is its own to remove', async () => {
  await using ws = await workspace({ '.codex/config.toml': 'model = "old"\nother = 1\n', '.codex/env.json': '{}' });
  await ws.write({});
  expect([await ws.text('config.toml'), await ws.text('env.json')]).toEqual(['other = 1\n', undefined]);
});
