import { chmod } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { Hono } from 'hono';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { routeClient } from '#test/route-client.ts';
import { ProviderModelCatalogStore } from '../../ai-providers/model-catalog.ts';
import { AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import { createBuiltinAdapterRegistry } from '../../workspaces/adapters/builtin.ts';
import { TemplateRegistry } from '../../workspaces/lifecycle/template-registry.ts';
import { createAgentDetection } from '../../workspaces/service/agent-availability.ts';
import { agentRoutes, type AgentsService } from './agents.ts';
import { templateRoutes } from './templates.ts';

async function desk() {
  const home = await tempHome({
    'bin/claude': '#!/bin/sh\n',
    'templates/absorb/bootstrap.mjs': '',
    'templates/absorb/README.md': '# About\n',
    'templates/bare/bootstrap.mjs': '',
    'templates/bare/template.json': { displayName: 'Bare' },
  });
  await chmod(home.path('bin/claude'), 0o755);
  const env = { HOME: home.root, PATH: home.path('bin') };
  const known = createBuiltinAdapterRegistry({ env, appHome: home.root });
  const adapters = new AdapterRegistry();
  let asked = 0;
  const createQuery = () => {
    asked += 1;
    if (asked > 1) throw new Error('no login');
    return { args: [], parse: () => [{ id: 'new', label: 'New' }] };
  };
  for (const adapter of [{ ...known.get('claude')!, models: { createQuery } }, known.get('shell')!]) adapters.register(adapter);
  const workspace = { id: 'ws', tag: 'ws', dir: home.root, createdAt: '' };
  const detection = createAgentDetection({ adapters, env });
  const service: AgentsService = {
    config: { launcherRepoRoot: home.root },
    adapters,
    detectAgents: () => detection.detectAgents(),
    computeSpawnPlan: (_workspace, adapter) => ({
      resumeMode: 'fresh',
      agentSessionId: undefined,
      composedCommand: [adapter.id, '--api-key', 'sk-1'],
      resolvedCommand: [adapter.id, '--token=sk-1'],
      launchMode: 'direct',
      spawnCwd: '/',
      envPWD: '/',
      environment: [],
      transcriptDir: undefined,
      projectKey: undefined,
    }),
    resolveRuntimeWorkspace: (id) => (id === 'ws' ? workspace : undefined),
    getAgentRuntimeReadiness: () => ({ agents: {}, overallReady: false, checkedAt: null }),
    probeAgentRuntimeReadiness: async (agent) => ({ agents: {}, overallReady: true, checkedAt: agent ?? 'all' }),
  };
  const { logger: log } = recordedLogger();
  const templates = await TemplateRegistry.load({ directory: home.path('templates'), log });
  const modelCatalog = new ProviderModelCatalogStore({ home: home.root });
  const router = new Hono()
    .route('/', templateRoutes({ service: { templates }, log }))
    .route('/', agentRoutes({ service, modelCatalog, env, log }));
  return { home, router, call: routeClient(router), [Symbol.asyncDispose]: home[Symbol.asyncDispose] };
}

test('the owner sees what there is to make workspaces from, and who can work in them', async () => {
  await using its = await desk();
  expect(await its.call('GET', '/templates')).toMatchObject([
    200,
    {
      templates: [
        { name: 'absorb', hasReadme: true, defaultAgents: ['claude'] },
        { name: 'bare', displayName: 'Bare', hasReadme: false },
      ],
    },
  ]);
  const readme = await its.router.request('/templates/absorb/readme');
  expect([await readme.text(), readme.headers.get('content-type')]).toEqual(['# About\n', 'text/markdown; charset=utf-8']);
  expect(await its.call('GET', '/templates/bare/readme')).toEqual([404, { error: 'no_readme' }]);
  expect(await its.call('GET', '/templates/none/readme')).toEqual([404, { error: 'unknown_template' }]);
  expect(await its.call('GET', '/agents')).toMatchObject([
    200,
    {
      agents: [
        { id: 'claude', kind: 'agent', installed: true, binPath: its.home.path('bin/claude') },
        { id: 'shell', kind: 'utility', installed: true, binPath: null, fingerprint: null },
      ],
    },
  ]);
});

test('a launch is shown without its secrets', async () => {
  await using its = await desk();
  expect(await its.call('GET', '/ws/launch-plan?agent=claude')).toMatchObject([
    200,
    {
      launch: {
        intent: 'fresh',
        composedCommand: ['claude', '--api-key', '<redacted>'],
        resolvedCommand: ['claude', '--token=<redacted>'],
      },
    },
  ]);
  expect(await its.call('GET', '/ws/launch-plan')).toMatchObject([400, { error: 'agent_required' }]);
  expect(await its.call('GET', '/ws/launch-plan?agent=none')).toEqual([400, { error: 'unknown_agent' }]);
  expect(await its.call('GET', '/none/launch-plan?agent=claude')).toEqual([404, { error: 'workspace_not_found' }]);
});

test('an agent tells its own models, and they stay when it cannot any more', async () => {
  await using its = await desk();
  expect(await its.call('GET', '/agents/shell/models')).toEqual([404, { error: 'Agent runtime not found' }]);
  expect(await its.call('GET', '/agents/claude/models?workspaceId=none')).toEqual([404, { error: 'Workspace not found' }]);
  const models = [{ id: 'new', label: 'New' }];
  expect(await its.call('POST', '/agents/claude/models?workspaceId=ws')).toMatchObject([200, { models, source: 'snapshot', error: null }]);
  expect(await its.call('POST', '/agents/claude/models?workspaceId=ws')).toMatchObject([
    200,
    { models, error: expect.any(String) as string },
  ]);
});

test('agents are tried one by one or all together', async () => {
  await using its = await desk();
  expect(await its.call('GET', '/agent-runtime-readiness')).toMatchObject([200, { overallReady: false }]);
  expect(await its.call('POST', '/agent-runtime-readiness/probe')).toMatchObject([200, { checkedAt: 'all' }]);
  expect(await its.call('POST', '/agent-runtime-readiness/probe', { agent: 'claude' })).toMatchObject([200, { checkedAt: 'claude' }]);
  expect(await its.call('POST', '/agent-runtime-readiness/probe', { agent: '' })).toMatchObject([400, { error: 'bad_request' }]);
  expect(await its.call('POST', '/agent-runtime-readiness/probe', { agent: 'shell' })).toMatchObject([400, { error: 'unknown_agent' }]);
});
