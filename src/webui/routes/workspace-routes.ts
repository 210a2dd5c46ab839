import { Hono } from 'hono';
import type { ProviderModelCatalogStore } from '../../ai-providers/model-catalog.ts';
import type { StructuredLogger } from '../../core/logger.ts';
import type { Roots } from '../../core/paths.ts';
import type { SessionTakeovers } from '../../workspaces/sessions/session-takeovers.ts';
import type { SessionPool } from '../../workspaces/terminal/session-pool.ts';
import { agentAccessRoutes, type AgentAccessService } from './agent-access.ts';
import { agentConfigRoutes } from './agent-config.ts';
import { agentRoutes, type AgentsService } from './agents.ts';
import { defaultWorkspaceRoutes, type DefaultWorkspacesService } from './default-workspaces.ts';
import { headlessRunRoutes, type HeadlessRunService } from './headless-runs.ts';
import { sessionControlRoutes, type SessionControlOptions } from './session-controls.ts';
import { sessionDirectoryRoutes, type SessionDirectoryService } from './session-directory.ts';
import type { SessionService } from './session-service.ts';
import { sessionTakeoverRoutes } from './session-takeovers.ts';
import { createStickerRoutes, type StickerService } from './stickers.ts';
import { templateRoutes, type TemplateService } from './templates.ts';
import { terminalViewRoutes } from './terminal-view.ts';
import { workspaceAbsorbRoutes, type WorkspaceAbsorbService } from './workspace-absorb.ts';
import { createWorkspaceContentRoutes } from './workspace-content.ts';
import { workspaceFilesRoutes, type WorkspaceFilesService } from './workspace-files.ts';
import { workspaceLifecycleRoutes, type WorkspaceLifecycleService } from './workspace-lifecycle.ts';
import { createWorkspaceSessionRoutes } from './workspace-sessions.ts';
import { workspaceUpgradeRoutes, type WorkspaceUpgradeService } from './workspace-upgrades.ts';
import { workspacesRoutes, type WorkspacesService } from './workspaces.ts';

/** What the routes under `/api/workspaces` use of the workspace service. */
export type WorkspaceRouteService = SessionService & {
  executions: SessionControlOptions['executions'] & { takeovers: SessionTakeovers };
  pool: Pick<SessionPool, 'setTerminalViewAttributes'>;
} & (TemplateService & AgentsService & WorkspacesService & DefaultWorkspacesService & WorkspaceFilesService & SessionDirectoryService) &
  (WorkspaceLifecycleService & WorkspaceUpgradeService & WorkspaceAbsorbService & StickerService & AgentAccessService & HeadlessRunService);

export interface WorkspaceRouteOptions {
  service: WorkspaceRouteService;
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
