import { readFile, writeFile } from 'node:fs/promises';
import { modelEndpoint } from '@corvask/testing/model-endpoint.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { REGISTRY } from '#src/migrations/registry.ts';
import { ProviderModelCatalogStore } from '../../ai-providers/model-catalog.ts';
import { loadConfig } from '../../core/config.ts';
import { readCredentials } from '../../core/credential-vault.ts';
import { AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import { createBuiltinAdapters } from '../../workspaces/adapters/builtin.ts';
import { createClaudeAdapter } from '../../workspaces/adapters/claude.ts';
import type { CliAdapter } from '../../workspaces/cli-adapter.ts';
import { createConfigRoutes } from './config.ts';
import { routeClient } from '#test/route-client.ts';
import { rootsIn } from '#test/roots.ts';

/** An agent that speaks two wires and must be told the facts of a model. */
const claude = createClaudeAdapter({ env: {}, appHome: '/' });
const versatile: CliAdapter = {
  ...claude,
  id: 'versatile',
  capabilities: {
    ...claude.capabilities,
    aiProvider: {
      credentialSource: 'workspace-required',
      wirePreference: ['openai-chat', 'anthropic'],
      modelRegistration: { contextWindow: true, reasoning: true },
    },
  },
};

async function openConfig({
  files = {},
  env = {},
  running = true,
}: { files?: Record<string, unknown>; env?: NodeJS.ProcessEnv; running?: boolean } = {}) {
  const home = await tempHome({ 'data/config/_meta.json': { appliedMigrations: REGISTRY }, ...files });
  const adapters = new AdapterRegistry();
  for (const adapter of [...createBuiltinAdapters({ env, appHome: '/' }), versatile]) adapters.register(adapter);
  const config = await loadConfig(rootsIn(home.root), env);
  const restarts: string[] = [];
  const router = createConfigRoutes({
    config,
    adapterRegistry: adapters,
    roots: rootsIn(home.root),
    env,
    modelCatalog: new ProviderModelCatalogStore({ home: home.root }),
    utaRuns: () => Promise.resolve(running),
    restartUTA: async () => restarts.push(config.trading.mode ?? 'none'),
  });
  return { home, config, restarts, call: routeClient(router), [Symbol.asyncDispose]: () => home[Symbol.asyncDispose]() };
}

const vault = (credentials: object, more: object = {}) => ({ 'data/config/ai-provider-manager.json': { credentials, ...more } });
const key = 'sk-a-long-stored-key';
const storedCredential = (wires: object, more: object = {}) => ({ vendor: 'custom', authType: 'api-key', apiKey: key, wires, ...more });

test('no answer tells a key, and a masked one that comes back keeps it', async () => {
  await using settings = await openConfig({
    files: {
      ...vault({ 'custom-1': storedCredential({ anthropic: '' }) }, { apiKeys: { openai: key } }),
      'data/config/market-data.json': { providerKeys: { fred: key } },
      'data/config/crypto.json': { provider: { type: 'ccxt', exchange: 'okx', apiSecret: key } },
    },
  });
  const [, config] = await settings.call('GET', '/');
  expect(config).toMatchObject({ marketData: { providerKeys: { fred: '****-key' } }, crypto: { provider: { apiSecret: '****-key' } } });
  const sections = config as Record<string, unknown>;
  const answers = [
    config,
    await settings.call('GET', '/credentials'),
    await settings.call('PUT', '/marketData', sections['marketData']),
    await settings.call('PUT', '/crypto', sections['crypto']),
    await settings.call('PUT', '/aiProvider', sections['aiProvider']),
  ];
  expect(JSON.stringify(answers)).not.toContain(key);
  const { marketData, crypto, aiProvider } = await loadConfig(rootsIn(settings.home.root), {});
  expect([marketData.providerKeys.fred, crypto.provider, aiProvider.apiKeys.openai, aiProvider.credentials['custom-1']?.apiKey]).toEqual([
    key,
    expect.objectContaining({ apiSecret: key }),
    key,
    key,
  ]);
});

test('saving that agents may send orders answers the setting, and not the proof that lets it count', async () => {
  await using settings = await openConfig();
  const { allowAiTrading: _, ...others } = settings.config.agent;
  expect(await settings.call('PUT', '/agent', { allowAiTrading: true })).toEqual([200, { ...others, allowAiTrading: true }]);
  expect(settings.config.agent.allowAiTrading).toBe(true);
});

test('saving the trading settings as they are brings back a service that is down', async () => {
  await using settings = await openConfig({ running: false });
  await settings.call('PUT', '/trading', settings.config.trading);
  expect(settings.restarts).toHaveLength(1);
});

test('the trading mode that was saved counts also while the file of another section is broken', async () => {
  await using settings = await openConfig();
  await writeFile(settings.home.path('data/config/snapshot.json'), '{');
  expect(await settings.call('PUT', '/trading', { mode: 'lite' })).toMatchObject([200, { mode: 'lite' }]);
  expect(settings.restarts).toEqual(['lite']);
});

test('a section is written whole, applies at once, and restarts the account service where that reads it', async () => {
  await using settings = await openConfig({ files: { 'data/config/ports.json': { web: 5000, uta: 6000 } } });
  const trading = { mode: 'readonly', observeExternalOrdersEvery: '15m', keylessDataSources: [] };
  expect(await settings.call('PUT', '/trading', { mode: 'readonly', other: 1 })).toEqual([200, trading]);
  expect(settings.config.trading).toEqual(trading);
  expect(await settings.call('PUT', '/ports', { web: 5001, uta: 1 })).toEqual([200, { web: 5001 }]);
  expect(JSON.parse(await readFile(settings.home.path('data/config/ports.json'), 'utf8'))).toEqual({ web: 5001, uta: 6000 });
  expect(settings.restarts).toEqual(['readonly']);
  expect(await settings.call('PUT', '/snapshot', { every: '1h' })).toMatchObject([200, { every: '1h' }]);
  expect(settings.restarts).toHaveLength(2);
  expect(await settings.call('PUT', '/snapshot', { every: '1h' })).toMatchObject([200, { every: '1h' }]);
  expect(settings.restarts, 'a restart for nothing costs the owner his pending commits').toHaveLength(2);
  await Promise.all(['lite', 'pro', 'readonly', 'lite', 'pro'].map((mode) => settings.call('PUT', '/trading', { mode })));
  expect(settings.config).toEqual(await loadConfig(rootsIn(settings.home.root), {}));
});

const nested = (depth: number): object => JSON.parse(`${'{"a":'.repeat(depth)}1${'}'.repeat(depth)}`) as object;
const keyLost = (...path: string[]) => ({
  error: 'Validation failed',
  details: [{ path, message: expect.stringContaining('Enter the key') }],
});

test.for<[path: string, body: unknown, status: number, answer: object]>([
  ['/marketData', { providerKeys: { fred: '****', eia: '' } }, 400, keyLost('providerKeys', 'fred')],
  ['/crypto', { provider: { type: 'ccxt', exchange: 'okx', apiKey: '****-key' } }, 400, keyLost('provider', 'apiKey')],
  ['/crypto', { provider: { type: 'ccxt', exchange: 'okx', options: nested(2000) } }, 400, { error: 'body_too_deep' }],
  ['/ports', { web: 65_536 }, 400, { error: 'Validation failed', details: [{ path: ['web'] }] }],
  ['/mcp', { port: 99_999_999 }, 400, { error: 'Validation failed', details: [{ path: ['port'] }] }],
  ['/snapshot', { every: 'abc' }, 400, { error: 'Validation failed', details: [{ path: ['every'] }] }],
  ['/snapshot', '{', 500, { error: expect.stringMatching(/^SyntaxError: /) }],
  [
    '/credentials',
    {},
    400,
    {
      error:
        'Invalid section "credentials". Valid: engine, agent, crypto, securities, marketData, aiProvider, snapshot, trading, mcp, ports, news, tools',
    },
  ],
  ['/constructor', {}, 400, { error: expect.stringContaining('Invalid section "constructor"') }],
])('PUT %s with %j is refused', async ([path, body, status, answer]) => {
  await using settings = await openConfig();
  const before = structuredClone(settings.config);
  expect(await settings.call('PUT', path, body)).toMatchObject([status, answer]);
  expect(await loadConfig(rootsIn(settings.home.root), {})).toEqual(before);
});

test('a credential is added, edited and deleted', async () => {
  await using settings = await openConfig();
  const add = (body: object) => settings.call('POST', '/credentials', body);
  const first = { vendor: 'deepseek', label: ' Work ', apiKey: ` ${key} `, wires: { anthropic: ' https://a.example ', smtp: 'x' } };
  expect(await add(first)).toEqual([201, { slug: 'deepseek-1', vendor: 'deepseek' }]);
  expect(await add({ ...first, label: '', wires: { 'openai-chat': '' } })).toEqual([201, { slug: 'deepseek-1', vendor: 'deepseek' }]);
  expect(await add({ vendor: 'nobody', apiKey: 'other-key' })).toEqual([201, { slug: 'custom-1', vendor: 'custom' }]);
  expect(await add({ apiKey: '****-key' })).toEqual([400, { error: 'apiKey is required' }]);
  expect(await add({ apiKey: 5 })).toEqual([500, { error: 'ZodError: apiKey: Invalid input: expected string, received number' }]);

  const [, listed] = await settings.call('GET', '/credentials');
  expect(listed).toEqual({
    credentials: [
      {
        slug: 'deepseek-1',
        vendor: 'deepseek',
        label: 'Work',
        authType: 'api-key',
        wires: { anthropic: 'https://a.example', 'openai-chat': '' },
        apiKey: '****-key',
        hasApiKey: true,
      },
      { slug: 'custom-1', vendor: 'custom', authType: 'api-key', wires: {}, apiKey: '****-key', hasApiKey: true },
    ],
  });

  const edit = (body: object) => settings.call('PUT', '/credentials/deepseek-1', body);
  const now = async () => (await readCredentials(settings.home.root))['deepseek-1'];
  const moved = { baseUrl: 'https://b.example', lastModel: 'm' };
  for (const body of [moved, { ...moved, apiKey: '****-key' }, { wires: { anthropic: 'https://b.example' } }]) {
    expect(await edit(body)).toEqual([400, { error: 'Enter the key again: it would go to another address' }]);
  }
  expect(await edit({ ...moved, apiKey: key })).toEqual([200, { slug: 'deepseek-1' }]);
  expect(await now()).toMatchObject({ apiKey: key, label: 'Work', baseUrl: 'https://b.example', lastModel: 'm' });
  await edit({ apiKey: '', label: '', baseUrl: '', wires: {} });
  expect(await now()).toEqual(
    storedCredential({ anthropic: 'https://a.example', 'openai-chat': '' }, { vendor: 'deepseek', lastModel: 'm' }),
  );
  expect(await settings.call('PUT', '/credentials/constructor', {})).toEqual([400, { error: 'Error: Unknown credential: "constructor"' }]);

  expect(await settings.call('DELETE', '/credentials/deepseek-1')).toEqual([200, { success: true }]);
  expect(await settings.call('DELETE', '/credentials/deepseek-1')).toEqual([200, { success: true }]);
  expect(Object.keys(await readCredentials(settings.home.root))).toEqual(['custom-1']);
});

test('a credential that is renamed or trades places with another does not lose its key without a word', async () => {
  const credentials = {
    'custom-1': storedCredential({ anthropic: '' }),
    'custom-2': storedCredential({ anthropic: 'https://b.example' }, { apiKey: 'sk-another-one' }),
  };
  await using settings = await openConfig({ files: vault(credentials) });
  const [, config] = await settings.call('GET', '/');
  const { aiProvider } = config as { aiProvider: { credentials: Record<string, object> } };
  const { 'custom-1': first, 'custom-2': second } = aiProvider.credentials;
  const save = (edited: object) => settings.call('PUT', '/aiProvider', { ...aiProvider, credentials: edited });
  expect(await save({ work: first, 'custom-2': second })).toMatchObject([400, keyLost('credentials', 'work', 'apiKey')]);
  expect(await save({ 'custom-1': second, 'custom-2': first })).toMatchObject([400, keyLost('credentials', 'custom-1', 'apiKey')]);
  expect(await readCredentials(settings.home.root)).toEqual(credentials);
});

test('edits of one credential at the same moment all count, and none brings a deleted one back', async () => {
  await using settings = await openConfig({ files: vault({ 'custom-1': storedCredential({ anthropic: '' }) }) });
  const edit = (body: object) => settings.call('PUT', '/credentials/custom-1', body);
  await Promise.all([edit({ apiKey: 'new-key' }), edit({ label: 'Work' }), edit({ lastModel: 'm' })]);
  expect(await readCredentials(settings.home.root)).toMatchObject({ 'custom-1': { apiKey: 'new-key', label: 'Work', lastModel: 'm' } });
  await Promise.all([edit({ label: 'Home' }), settings.call('DELETE', '/credentials/custom-1'), edit({ label: 'Away' })]);
  expect(await readCredentials(settings.home.root)).toEqual({});
});

test('a credential is tested and asked for models, and its stored key stays with its endpoint', async () => {
  await using endpoint = await modelEndpoint({ apiKey: key, text: 'Hello' });
  await using elsewhere = await modelEndpoint({ apiKey: key });
  const baseUrl = `${endpoint.url}/v1`;
  await using settings = await openConfig({ files: vault({ 'custom-1': storedCredential({ 'openai-chat': baseUrl }) }) });
  const attempt = async (body: object) => (await settings.call('POST', '/credentials/test', body))[1];
  const wire = { wireShape: 'openai-chat', baseUrl, apiKey: '****-key' };
  expect(await attempt({ ...wire, model: 'm' })).toEqual({ ok: true, response: 'Hello' });
  expect(await attempt({ ...wire, apiKey: 'wrong-key', model: 'm' })).toEqual({ ok: false, error: '401: invalid API key' });
  expect(await attempt({ ...wire, wireShape: 'smtp', apiKey: key, model: 'm' })).toEqual({ ok: false, error: 'Unknown wire shape' });
  expect(await attempt(wire)).toEqual({ ok: false, error: 'apiKey and model are required' });

  const found = { discoverySupported: true, models: [{ id: 'stand-in', label: 'Stand-in' }] };
  const discover = (body: object) => settings.call('POST', '/credentials/models', body);
  expect(await discover(wire)).toMatchObject([200, found]);
  expect(await discover({ ...wire, apiKey: 'wrong-key' })).toEqual([502, { error: 'Model API returned HTTP 401' }]);
  expect(await discover({ ...wire, vendor: 'glm', apiKey: key })).toMatchObject([200, { discoverySupported: false }]);
  expect(await settings.call('POST', '/credentials/custom-1/models')).toMatchObject([200, { ...found, source: 'snapshot', error: null }]);

  const away = { ...wire, baseUrl: `${elsewhere.url}/v1` };
  const invalid = [400, { error: 'A valid protocol, endpoint and API key are required' }];
  expect(await attempt({ ...away, model: 'm' })).toMatchObject({ ok: false, error: expect.stringContaining('its own endpoint') });
  expect(await discover(away)).toEqual(invalid);
  expect(await discover({ ...wire, wires: { 'openai-chat': away.baseUrl } })).toEqual(invalid);
  expect(await discover({ ...wire, more: 1 })).toEqual(invalid);
  expect(elsewhere.requests).toEqual([]);
});

test.for<[path: string, status: number, answer: object]>([
  ['nobody/models', 404, { error: 'Credential not found' }],
  ['custom-1/models?agent=nobody', 400, { error: 'Unknown AI runtime' }],
  ['custom-1/models?agent=shell', 400, { error: 'Unknown AI runtime' }],
  ['custom-1/models?wireShape=smtp', 400, { error: 'Unknown wire shape' }],
  ['custom-1/models?agent=codex', 400, { error: 'This access does not expose a model API' }],
  ['custom-2/models', 400, { error: 'A configured API key is required to load models' }],
  ['cursor-1/models', 200, { discoverySupported: false, source: 'bundled', fetchedAt: null }],
])('GET /credentials/%s: %i', async ([path, status, answer]) => {
  const credentials = {
    'custom-1': storedCredential({ anthropic: '' }),
    'custom-2': storedCredential({ anthropic: '' }, { apiKey: ' ' }),
    'cursor-1': storedCredential({}, { vendor: 'cursor' }),
  };
  await using settings = await openConfig({ files: vault(credentials) });
  expect(await settings.call('GET', `/credentials/${path}`)).toMatchObject([status, answer]);
});

test('the first steps can be tried with a stand-in key, which a setting can change', async () => {
  const env = { BRIVORA_ONBOARDING_TEST: '1', BRIVORA_CREDENTIAL_TEST_MODE: 'mock', BRIVORA_ONBOARDING_AI_KEY: 'my-stand-in' };
  await using settings = await openConfig({ env });
  const aimed = { wireShape: 'openai-chat', baseUrl: ' http://127.0.0.1:0/v1 ', model: 'brivora-onboarding-test' };
  const attempt = async (body: object) => (await settings.call('POST', '/credentials/test', { ...aimed, ...body }))[1];
  expect(await attempt({ apiKey: 'my-stand-in' })).toEqual({ ok: true, response: 'Brivora onboarding mock credential is ready.' });
  expect(await attempt({ apiKey: 'x' })).toEqual({ ok: false, error: 'Use the onboarding test key "my-stand-in".' });
  await using endpoint = await modelEndpoint({ text: 'real' });
  expect(await attempt({ baseUrl: `${endpoint.url}/v1`, apiKey: endpoint.apiKey })).toEqual({ ok: true, response: 'real' });
});

const credentials = {
  'custom-1': storedCredential({ anthropic: '', 'openai-chat': '' }),
  'deepseek-1': storedCredential({ 'openai-chat': '' }, { vendor: 'deepseek' }),
};

test('defaults for new workspaces keep what their agent needs, and guard the credentials that they name', async () => {
  await using settings = await openConfig({ files: vault(credentials) });
  const facts = { model: 'm', contextWindow: 1000, reasoning: true };
  const defaults = {
    claude: { credentialSlug: 'custom-1', ...facts },
    versatile: { credentialSlug: 'custom-1', wireShape: 'anthropic', ...facts },
    codex: { credentialSlug: '' },
    nobody: { credentialSlug: 'x' },
  };
  const kept = {
    claude: { credentialSlug: 'custom-1', model: 'm' },
    versatile: { credentialSlug: 'custom-1', wireShape: 'anthropic', ...facts, reasoningModel: 'm' },
  };
  expect(await settings.call('PUT', '/workspace-credential-defaults', { defaults })).toEqual([200, { defaults: kept }]);
  expect(await settings.call('GET', '/workspace-credential-defaults')).toEqual([
    200,
    {
      defaults: kept,
      compatibleByAgent: expect.objectContaining({ claude: ['custom-1'], versatile: ['custom-1', 'deepseek-1'], codex: [] }),
    },
  ]);
  const dropWire = () => settings.call('PUT', '/credentials/custom-1', { wires: { 'openai-chat': '' } });
  expect(await dropWire()).toEqual([
    400,
    {
      error: 'This credential is the claude Workspace default. Choose a compatible default protocol before removing its current wire.',
    },
  ]);
  await settings.call('PUT', '/workspace-credential-defaults', { defaults: { versatile: defaults.versatile } });
  expect(await dropWire()).toMatchObject([400, { error: expect.stringContaining('the versatile Workspace default') }]);
  expect(await readCredentials(settings.home.root)).toMatchObject({ 'custom-1': { wires: { anthropic: '' } } });
  expect(await settings.call('PUT', '/workspace-credential-defaults', { defaults: {} })).toEqual([200, { defaults: {} }]);
  expect(await dropWire()).toEqual([200, { slug: 'custom-1' }]);
});

test.for<[entry: object, error: string]>([
  [{ credentialSlug: 'constructor' }, 'claude cannot use constructor'],
  [{ credentialSlug: 'deepseek-1' }, 'claude cannot use deepseek-1'],
  [{ credentialSlug: 'custom-1', wireShape: null }, 'Invalid protocol for claude'],
  [{ credentialSlug: 'custom-1', wireShape: 'openai-chat' }, 'claude cannot use openai-chat from custom-1'],
  [{ credentialSlug: 'custom-1', contextWindow: 0 }, 'Invalid context window for claude'],
])('a default of %j is refused', async ([entry, error]) => {
  await using settings = await openConfig({ files: vault(credentials) });
  expect(await settings.call('PUT', '/workspace-credential-defaults', { defaults: { claude: entry } })).toEqual([400, { error }]);
});

test.for(['/workspace-default-agent', '/issue-default-agent'])('%s takes an agent and nothing else', async (path) => {
  await using settings = await openConfig();
  expect(await settings.call('GET', path)).toEqual([200, { agent: null }]);
  expect(await settings.call('PUT', path, { agent: 'codex' })).toEqual([200, { agent: 'codex' }]);
  expect(await settings.call('GET', path)).toEqual([200, { agent: 'codex' }]);
  expect(await settings.call('PUT', path, { agent: 'shell' })).toEqual([200, { agent: null }]);
  expect(await settings.call('PUT', path, {})).toEqual([200, { agent: null }]);
  expect(await settings.call('PUT', path, '{')).toEqual([400, { error: expect.stringMatching(/^SyntaxError: /) }]);
});

test('a file that can not be read keeps the owner from no other settings', async () => {
  await using settings = await openConfig({ files: {} });
  await writeFile(settings.home.path('data/config/tools.json'), '{"disabled":');
  const [status, config] = await settings.call('GET', '/');
  expect([status, config]).toEqual([200, expect.objectContaining({ tools: settings.config.tools, snapshot: settings.config.snapshot })]);
});
