import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { routeClient } from '#test/route-client.ts';
import { sessionWorkspaces } from '#test/session-workspaces.ts';
import { ProviderModelCatalogStore } from '../../ai-providers/model-catalog.ts';
import { TemplateRegistry } from '../../workspaces/lifecycle/template-registry.ts';
import type { WorkspaceService } from '../../workspaces/service/workspace-service.ts';
import { createWorkspaceRoutes } from './workspace-routes.ts';

test('paths that fit more than one route go to the right one', async () => {
  const files = { 'templates/absorb/bootstrap.mjs': '', 'workspaces/desk/session-takeovers': 'x' };
  await using its = await sessionWorkspaces({ files });
  const { home, service: sessions } = its;
  const { logger: log } = recordedLogger();
  const service = {
    ...sessions,
    templates: await TemplateRegistry.load({ directory: home.path('templates'), log }),
    lifecycle: { listDeparted: () => [] },
    sessionDirectory: async (id: string) => (id === 'desk' ? { sessions: [] } : undefined),
  } as unknown as WorkspaceService;
  const modelCatalog = new ProviderModelCatalogStore({ home: home.root });
  const roots = { home: home.root, appHome: home.root };
  const call = routeClient(createWorkspaceRoutes({ service, roots, env: {}, modelCatalog, log }));
  const { resumeId } = await its.resumeRegistry.ensure({ wsId: 'desk', agent: 'pi', agentSessionId: 'x' });
  for (const [path, status, answer] of [
    ['/templates/absorb/readme', 404, { error: 'no_readme' }],
    ['/departed', 200, { workspaces: [] }],
    ['/manager', 200, { manager: { activeWorkspaceCount: 2 } }],
    ['/credentials', 200, { credentials: [] }],
    ['/verdane/default-workspace', 200, { ready: false }],
    [`/signatures/${resumeId}`, 200, { signature: `@${resumeId}`, workspaceId: 'desk', agent: 'pi', resumable: true }],
    ['/signatures/none', 404, { error: 'not_found' }],
    ['/desk/resumes', 200, { sessions: [] }],
    ['/none/resumes', 404, { error: 'workspace_not_found' }],
    ['/desk/file?path=session-takeovers', 200, { content: 'x' }],
  ] as const) {
    expect([path, ...(await call('GET', path))]).toMatchObject([path, status, answer]);
  }
  for (const presence of ['archived', 'deleted'] as const) await its.resumeRegistry.setPresence({ resumeId, wsId: 'desk', presence });
  expect(await call('GET', `/signatures/${resumeId}`)).toMatchObject([200, { presence: 'deleted', resumable: false }]);
  await its.resumeRegistry.retireWorkspace('desk', { reason: '', successors: { [resumeId]: 'next' } });
  expect(await call('GET', `/signatures/${resumeId}`)).toMatchObject([
    200,
    { lifecycle: 'retired', successorResumeId: 'next', resumable: false },
  ]);
});
