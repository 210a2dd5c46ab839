/*
 * Tests the routes for agents' AI access and those for an agent's own configuration, mounted
 * together on one router as their paths share a prefix. Each test gets a fresh desk, with a
 * temporary home, the builtin adapters and a single workspace `ws`, and removes it at its end
 * through `await using`. Requests go through the router, while the vault and the settings file are
 * also read or written directly, to see what was really stored. Model calls go to local endpoints
 * that record what reaches them.
 */
import { readFile } from 'node:fs/promises';
import { modelEndpoint } from '@corvask/testing/model-endpoint.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { Hono } from 'hono';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { routeClient } from '#test/route-client.ts';
import { addCredential, readCredentials } from '../../core/credential-vault.ts';
import { createBuiltinAdapterRegistry } from '../../workspaces/adapters/builtin.ts';
import { getAgentCredentialReadiness } from '../../workspaces/launch/credential-readiness.ts';
import { agentAccessRoutes } from './agent-access.ts';
import { agentConfigRoutes } from './agent-config.ts';

/**
 * The last four characters matter: they are what the mask `****1234` shows in the expectations
 * below.
 */
const KEY = 'sk-very-secret-1234';

/**
 * Sets up what one test needs. The empty PATH and the HOME inside the temporary directory keep the
 * adapters from finding programs or logins of the machine that runs the tests.
 */
async function desk() {
  const home = await tempHome({ 'ws/x': '' });
  const adapters = createBuiltinAdapterRegistry({ env: { HOME: home.root, PATH: '' }, appHome: home.root });
  const workspace = { id: 'ws', tag: 'ws', dir: home.path('ws'), createdAt: '' };
  // Any id but `ws` resolves to undefined, which is how the tests reach the answers for an unknown
  // workspace.
  const service = { adapters, resolveRuntimeWorkspace: (id: string) => (id === 'ws' ? workspace : undefined) };
  const options = { service, home: home.root, log: recordedLogger().logger };
  const router = new Hono().route('/', agentAccessRoutes(options)).route('/', agentConfigRoutes(options));
  // Reads the file that the agent itself would use, so a test can see the real key behind a masked
  // answer.
  const settings = async () => JSON.parse(await readFile(home.path('ws/.claude/settings.local.json'), 'utf8')) as unknown;
  // Hands on the disposal of the home, so that `await using` on the desk removes the directory
  // even when an expectation fails.
  return { home, adapters, workspace, router, call: routeClient(router), settings, [Symbol.asyncDispose]: home[Symbol.asyncDispose] };
}

test('the vault is shown without its keys, and each credential as far as an agent can use it', async () => {
  await using its = await desk();
  const { call, home } = its;
  const given = { agent: 'claude', apiKey: ` ${KEY} `, wireShape: 'anthropic', label: ' Mine ' };
  // The same credential is sent twice and gets the same slug both times: the vault keeps one entry
  // and does not add an `anthropic-2`.
  for (const _ of [1, 2]) expect(await call('POST', '/credentials', given)).toEqual([201, { slug: 'anthropic-1', vendor: 'anthropic' }]);
  // The blanks around key and label are gone. The wire is an empty string because the request
  // named a shape but no base URL.
  expect((await readCredentials(home.root))['anthropic-1']).toMatchObject({ apiKey: KEY, label: 'Mine', wires: { anthropic: '' } });
  const row = { slug: 'anthropic-1', vendor: 'anthropic', resolvedModel: expect.any(String) as string };
  const [, all] = await call('GET', '/credentials');
  expect(all).toMatchObject({ credentials: [{ ...row, apiKey: '****1234' }] });
  const [, forClaude] = await call('GET', '/credentials?agent=claude');
  expect(forClaude).toMatchObject({ credentials: [row] });
  expect(JSON.stringify([all, forClaude])).not.toContain(KEY);
  // `codex` finds no credential that fits it, and `none` is no adapter at all. Both give an empty
  // list, not an error.
  for (const agent of ['codex', 'none']) expect(await call('GET', `/credentials?agent=${agent}`)).toEqual([200, { credentials: [] }]);
  // Three ways to send no usable key: blanks that trim to nothing, a mask sent back as if it were
  // a key, and a body that is not JSON.
  for (const body of [{ apiKey: ' ' }, { apiKey: '****1234' }, '{']) {
    expect(await call('POST', '/credentials', body)).toEqual([400, { error: 'apiKey_required' }]);
  }
});

test("an agent's own configuration is set, shown and tried without its key leaving its place", async () => {
  await using its = await desk();
  await using endpoint = await modelEndpoint({ apiKey: KEY, text: 'hello' });
  const { call } = its;
  const access = { baseUrl: endpoint.url, model: 'm', wireShape: 'anthropic', authMode: 'x-api-key' };
  expect(await call('PUT', '/ws/agent-config/claude', { ...access, apiKey: KEY })).toEqual([200, { ok: true }]);
  const [, shown] = await call('GET', '/ws/agent-config');
  expect(shown).toMatchObject({ claude: { apiKey: '****1234', baseUrl: endpoint.url }, codex: null });

  // What a page would send back after showing the configuration: the mask in place of the key.
  const hidden = { ...access, apiKey: '****1234' };
  // The mask means that the stored key stays. Only the model changes, as the settings file then
  // shows.
  expect(await call('PUT', '/ws/agent-config/claude', { ...hidden, model: 'n' })).toEqual([200, { ok: true }]);
  expect(await its.settings()).toMatchObject({ env: { ANTHROPIC_API_KEY: KEY }, model: 'n' });
  expect(await call('POST', '/ws/agent-config/claude/test', hidden)).toEqual([200, { ok: true, response: 'hello' }]);
  // A failed try still answers 200. The status of the model endpoint, here 401, stands at the
  // start of the error text.
  expect(await call('POST', '/ws/agent-config/claude/test', { ...access, apiKey: 'wrong' })).toMatchObject([
    200,
    { ok: false, error: expect.stringMatching(/^401 /) as string },
  ]);
  // With the mask but another base URL the stored key must not be used, or it would be sent to an
  // address it was not given for. The empty list of requests proves that nothing reached the
  // second endpoint.
  await using stranger = await modelEndpoint({ apiKey: KEY });
  const elsewhere = { ...hidden, baseUrl: stranger.url };
  expect(await call('PUT', '/ws/agent-config/claude', elsewhere)).toMatchObject([400, { error: 'apiKey_required' }]);
  expect(await call('POST', '/ws/agent-config/claude/test', elsewhere)).toMatchObject([200, { ok: false }]);
  expect(stranger.requests).toEqual([]);

  // The vault now holds the same key and URL as the workspace, so the configuration is recognised
  // as `anthropic-1`. The model `n` still comes from the workspace.
  await addCredential({ vendor: 'anthropic', authType: 'api-key', apiKey: KEY, wires: { anthropic: endpoint.url } }, its.home.root);
  expect(await call('GET', '/ws/agent-config/claude/credential')).toMatchObject([
    200,
    { configured: true, slug: 'anthropic-1', model: 'n' },
  ]);
  expect(await call('GET', '/ws/agent-readiness/claude')).toMatchObject([
    200,
    { ready: true, source: 'workspace-config', detectedCredentialSlug: 'anthropic-1', injectableCredentialSlugs: ['anthropic-1'] },
  ]);
  // A body that is not JSON counts as one without fields, and that clears the configuration:
  // afterwards no credential is configured.
  expect(await call('PUT', '/ws/agent-config/claude', '{')).toEqual([200, { ok: true }]);
  expect(await call('GET', '/ws/agent-config/claude/credential')).toMatchObject([200, { configured: false, slug: null }]);
});

test('each refusal has its answer, and every old route says that it is old', async () => {
  await using its = await desk();
  for (const [method, path, status, answer] of [
    ['GET', 'a.b/agent-config', 404, { error: 'not_found' }],
    ['GET', 'none/agent-config/claude/credential', 404, { error: 'not_found' }],
    ['PUT', 'ws/agent-config/shell', 400, { error: 'unknown_agent' }],
    ['POST', 'a.b/agent-config/claude/test', 400, { ok: false, error: 'invalid_id' }],
    ['POST', 'ws/agent-config/none/test', 400, { ok: false, error: 'unknown_agent' }],
    ['POST', 'ws/agent-config/claude/test', 400, { ok: false, error: 'apiKey and model are required' }],
    ['GET', 'ws/agent-config', 200, {}],
  ] as const) {
    // The path goes into both sides, so that a failure says which row it belongs to. The last row
    // expects `{}`, which `toMatchObject` accepts for any object.
    expect([path, ...(await its.call(method, `/${path}`))]).toMatchObject([path, status, answer]);
    // Asked a second time on the router itself, because the client gives only status and answer,
    // not the headers. The header has to be there on refusals too.
    const response = await its.router.request(`/${path}`, { method });
    expect([path, response.headers.get('deprecation')]).toEqual([path, 'true']);
  }
  // The vault is empty here, yet `pi` is ready, since it can use the login of its own runtime.
  const [, { agents }] = (await its.call('GET', '/ws/agent-readiness')) as [number, { agents: Record<string, object> }];
  expect(agents['pi']).toMatchObject({ ready: true, source: 'runtime-login', compatibleCredentialSlugs: [] });
  expect(await its.call('GET', '/ws/agent-readiness/none')).toMatchObject([200, { ready: false, source: 'unknown-agent' }]);
});

test('an agent without a login of its own needs a credential with a model', async () => {
  await using its = await desk();
  const pi = its.adapters.get('pi')!;
  // Copies the builtin adapter with one capability changed, so that the login no longer counts.
  // The adapter in the registry stays as it is.
  const aiProvider = { ...pi.capabilities.aiProvider!, credentialSource: 'workspace-required' as const };
  const adapter = { ...pi, capabilities: { ...pi.capabilities, aiProvider } };
  const readiness = () => getAgentCredentialReadiness({ workspace: its.workspace, agent: 'pi', adapter, home: its.home.root });
  // This credential fits the agent by its wire shape, but no model can be resolved for it, so it
  // is listed as compatible and the agent is still not ready.
  await addCredential({ vendor: 'custom', authType: 'api-key', apiKey: KEY, wires: { 'openai-chat': 'http://x' } }, its.home.root);
  expect(await readiness()).toMatchObject({
    ready: false,
    source: 'missing',
    compatibleCredentialSlugs: ['custom-1'],
    settingsTarget: 'ai-provider',
  });
  // The second one does bring a model. Only `openai-1` becomes injectable; `custom-1` does not.
  await addCredential({ vendor: 'openai', authType: 'api-key', apiKey: KEY, wires: { 'openai-chat': '' } }, its.home.root);
  expect(await readiness()).toMatchObject({ ready: true, source: 'launcher-vault', injectableCredentialSlugs: ['openai-1'] });
});
