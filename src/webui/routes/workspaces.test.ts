import { readFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { routeClient } from '#test/route-client.ts';
import { addCredential } from '../../core/credential-vault.ts';
import { createBuiltinAdapterRegistry } from '../../workspaces/adapters/builtin.ts';
import type { WorkspaceCreateResult, WorkspaceRequest } from '../../workspaces/lifecycle/workspace-creator.ts';
import { workspacesRoutes } from './workspaces.ts';

async function desk({ created, defaultTemplate }: { created?: WorkspaceCreateResult; defaultTemplate?: string } = {}) {
  const home = await tempHome({ 'ws/.nerith/workspace.json': { displayName: 'Desk', description: 'Old' } });
  const workspace = { id: 'desk', tag: 'desk', dir: home.path('ws'), createdAt: '' };
  const requests: WorkspaceRequest[] = [];
  const service = {
    registry: { get: (id: string) => (id === 'desk' ? workspace : undefined), list: () => [workspace] },
    templates: { defaultName: () => defaultTemplate },
    creator: {
      async create(request: WorkspaceRequest) {
        requests.push(request);
        return created ?? { ok: true as const, workspace };
      },
    },
    adapters: createBuiltinAdapterRegistry({ env: {}, appHome: home.root }),
    publicMeta: async ({ id }: { id: string }) => ({ id }),
  };
  const call = routeClient(workspacesRoutes({ service, home: home.root, log: recordedLogger().logger }));
  const readStored = async (name: string) => JSON.parse(await readFile(home.path('ws/.nerith', name), 'utf8')) as unknown;
  return { home, call, requests, readStored, [Symbol.asyncDispose]: home[Symbol.asyncDispose] };
}

test('a workspace is made from the template that is named, else from the default one', async () => {
  await using its = await desk({ defaultTemplate: 'chat' });
  expect(await its.call('GET', '/')).toEqual([200, { workspaces: [{ id: 'desk' }] }]);
  expect(await its.call('POST', '/', { tag: 'a' })).toEqual([201, { workspace: { id: 'desk' } }]);
  await its.call('POST', '/', { tag: 'b', template: 'verdane-v2', sourceVersion: '1.0.0' });
  expect(its.requests).toEqual([
    { tag: 'a', template: 'chat' },
    { tag: 'b', template: 'verdane-v2', sourceVersion: '1.0.0' },
  ]);
  expect(await its.call('POST', '/')).toEqual([400, { error: 'tag_required' }]);
  await using bare = await desk();
  expect(await bare.call('POST', '/', { tag: 'a' })).toMatchObject([500, { error: 'no_templates_configured' }]);
});

test.for([
  ['tag_in_use', 409],
  ['insufficient_storage', 507],
  ['unknown_template', 400],
  ['bootstrap_failed', 500],
] as const)('a creation that fails with %s is answered %i', async ([code, status]) => {
  await using its = await desk({ created: { ok: false, code, message: 'why', stderr: `${'x'.repeat(5000)}end` }, defaultTemplate: 'chat' });
  const [answered, body] = await its.call('POST', '/', { tag: 'a' });
  expect(answered).toBe(status);
  expect(body).toEqual({ error: code, message: 'why', stderr: `${'x'.repeat(3997)}end` });
});

test('a name is set, taken away and refused by itself', async () => {
  await using its = await desk();
  expect(await its.call('PATCH', '/desk/metadata', { displayName: ' New ' })).toEqual([200, { workspace: { id: 'desk' } }]);
  expect(await its.readStored('workspace.json')).toEqual({ displayName: 'New', description: 'Old' });
  await its.call('PATCH', '/desk/metadata', { displayName: null });
  expect(await its.readStored('workspace.json')).toEqual({ description: 'Old' });
  for (const body of [{ displayName: ' ' }, { description: 'New', defaultAgent: 'pi' }, { description: 5 }]) {
    expect(await its.call('PATCH', '/desk/metadata', body)).toMatchObject([400, { error: 'invalid_metadata' }]);
  }
  expect(await its.call('PATCH', '/a.b/metadata', {})).toEqual([404, { error: 'not_found' }]);
  expect(await its.readStored('workspace.json')).toEqual({ description: 'Old' });
});

const none = { defaultAgent: null, agents: {} };
const vault = (credentialSlug: string) => ({ accessMode: 'vault', credentialSlug });

test('what agents start with is set for both modes at once', async () => {
  await using its = await desk();
  await addCredential({ vendor: 'openai', authType: 'api-key', apiKey: 'k', wires: { 'openai-responses': '' } }, its.home.root);
  const headless = { defaultAgent: 'codex', agents: { codex: vault('openai-1') } };
  expect(await its.call('PUT', '/desk/runtime-settings', { interactive: none, headless })).toMatchObject([
    200,
    { settings: { runtime: { headless } } },
  ]);
  for (const [body, error] of [
    [{ interactive: none }, 'invalid_runtime_settings'],
    [{ interactive: none, headless: { agents: {} } }, 'invalid_runtime_settings'],
    [{ interactive: none, headless: { ...none, defaultAgent: 'shell' } }, 'invalid_agent'],
    [{ interactive: { ...none, agents: { pi: vault('constructor') } }, headless: none }, 'credential_not_found'],
    [{ interactive: { ...none, agents: { claude: vault('openai-1') } }, headless: none }, 'credential_incompatible'],
  ] as const) {
    expect(await its.call('PUT', '/desk/runtime-settings', body)).toMatchObject([400, { error }]);
  }
  expect(await its.readStored('settings.json')).toMatchObject({ runtime: { headless } });
});
