import { Hono } from 'hono';
import type { ProviderModelCatalogStore } from '../../ai-providers/model-catalog.ts';
import type { StructuredLogger } from '../../core/logger.ts';
import type { Roots } from '../../core/paths.ts';
import type { WorkspaceService } from '../../workspaces/service/workspace-service.ts';
import { agentAccessRoutes } from './agent-access.ts';
import { agentConfigRoutes } from './agent-config.ts';
import { agentRoutes } from './agents.ts';
import { defaultWorkspaceRoutes } from './default-workspaces.ts';
import { headlessRunRoutes } from './headless-runs.ts';
import { sessionControlRoutes } from './session-controls.ts';
import { sessionDirectoryRoutes } from './session-directory.ts';
import { sessionTakeoverRoutes } from './session-takeovers.ts';
import { createStickerRoutes } from './stickers.ts';
import { templateRoutes } from './templates.ts';
import { terminalViewRoutes } from './terminal-view.ts';
import { workspaceAbsorbRoutes } from './workspace-absorb.ts';
import { createWorkspaceContentRoutes } from './workspace-content.ts';
import { workspaceFilesRoutes } from './workspace-files.ts';
import { workspaceLifecycleRoutes } from './workspace-lifecycle.ts';
import { createWorkspaceSessionRoutes } from './workspace-sessions.ts';
import { workspaceUpgradeRoutes } from './workspace-upgrades.ts';
import { workspacesRoutes } from './workspaces.ts';

interface WorkspaceRouteOptions {
  service: WorkspaceService;
  roots: Pick<Roots, 'home' | 'appHome'>;
  env: NodeJS.ProcessEnv;
  modelCatalog: Pick<ProviderModelCatalogStore, 'read'>;
  log: StructuredLogger;
}

/** All that the owner does with workspaces and what runs in them. The first route that fits a path answers it. */
export function createWorkspaceRoutes({ service, roots, env, modelCatalog, log }: WorkspaceRouteOptions) {
  const { sessionRegistry, executions, registry } = service;
  const options = { service, ...roots, env, modelCatalog, log };
  const routers = [
    terminalViewRoutes(service.pool),
    sessionTakeoverRoutes({ sessionRegistry, registry, takeovers: executions.takeovers }),
    new Hono().route('/stickers', createStickerRoutes(options)),
    templateRoutes(options),
    agentRoutes(options),
    workspacesRoutes(options),
    workspaceLifecycleRoutes(options),
    defaultWorkspaceRoutes(options),
    workspaceUpgradeRoutes(options),
    workspaceAbsorbRoutes(options),
    workspaceFilesRoutes(options),
    createWorkspaceContentRoutes((id) => registry.get(id)?.dir),
    sessionDirectoryRoutes(options),
    sessionControlRoutes({ sessionRegistry, executions }),
    headlessRunRoutes(options),
    createWorkspaceSessionRoutes(options),
    agentAccessRoutes(options),
    agentConfigRoutes(options),
  ];
  return routers.reduce((app, router) => app.route('/', router), new Hono());
}
