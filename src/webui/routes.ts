import type { NerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import type { Hono } from 'hono';
import { ProviderModelCatalogStore } from '../ai-providers/model-catalog.ts';
import type { EntityStore } from '../core/entity-store.ts';
import type { StructuredLogger } from '../core/logger.ts';
import type { OwnerNotices } from '@corvask/base/owner-notices.ts';
import type { PluginContext } from '../core/plugin-context.ts';
import { dataPath, type Roots } from '../core/paths.ts';
import { uiLayoutPath } from '../core/ui-layout.ts';
import type { WebChannels } from '../core/web-channels.ts';
import type { ToolGateway } from '../server/tool-gateway.ts';
import type { WorkspaceService } from '../workspaces/service/workspace-service.ts';
import { createAgentConversationRoutes } from './routes/agent-conversations.ts';
import { createAgentRuntimeLogRoutes } from './routes/agent-runtime.ts';
import { createAgentRuntimeRoutes } from './routes/agent-runtimes.ts';
import { createAgentStatusRoutes } from './routes/agent-status.ts';
import { createBarsRoutes } from './routes/bars.ts';
import { createChannelsRoutes } from './routes/channels.ts';
import { createConfigRoutes } from './routes/config.ts';
import { createConnectorRoutes, type ConnectorRouteOptions } from './routes/connectors.ts';
import { createEntityRoutes, createWikilinkRoutes } from './routes/entities.ts';
import { createHarnessSurfaceRoutes } from './routes/harness-surfaces.ts';
import { createHeadlessRoutes } from './routes/headless-tasks.ts';
import { createInboxRoutes } from './routes/inbox.ts';
import { createInquiryRoutes } from './routes/inquiries.ts';
import { createIssuesRoutes } from './routes/issues.ts';
import { createMarketDataQueryRoutes } from './routes/market-data-queries.ts';
import { createMarketDataRoutes } from './routes/market-data.ts';
import { createMarketRoutes } from './routes/market.ts';
import { createMediaRoutes } from './routes/media.ts';
import { nerithProjectRoutes } from './routes/nerith-project.ts';
import { createNewsRoutes } from './routes/news.ts';
import { noticeRoutes } from './routes/notices.ts';
import { createOfficeRoutes } from './routes/office.ts';
import { createPreferencesRoutes } from './routes/preferences.ts';
import { createReferenceRoutes } from './routes/reference.ts';
import { terminalViewRoutes } from './routes/terminal-view.ts';
import { createScheduleRoutes } from './routes/schedule.ts';
import { createToolsRoutes } from './routes/tools.ts';
import { createTradingConfigRoutes } from './routes/trading-config.ts';
import { createTradingProxyRoutes } from './routes/trading-proxy.ts';
import { createUiLayoutRoutes } from './routes/ui-layout.ts';
import { createUpdateRoutes } from './routes/updates.ts';
import { versionRoutes } from './routes/version.ts';
import { createWorkspaceRoutes } from './routes/workspace-routes.ts';

/** The parts of the system that routers use. */
export interface RouteInputs {
  context: PluginContext;
  roots: Roots;
  project: NerithProjectIdentity;
  env: NodeJS.ProcessEnv;
  notices: OwnerNotices;
  workspaces: WorkspaceService;
  entities: EntityStore;
  tools: Pick<ToolGateway, 'manifestRoutes'>;
  channels: WebChannels;
  chats: Pick<ConnectorRouteOptions, 'address' | 'bridge'>;
  log: StructuredLogger;
  surfaceGatewayPort: () => number | undefined;
}

export type RouteRow = readonly [path: string, router: Hono];

/** Mounted in this order behind the login. */
export function webRoutes(inputs: RouteInputs): RouteRow[] {
  const { context, notices, roots, project, env, workspaces, tools, channels, chats } = inputs;
  const { home } = roots;
  const { config, market } = context;
  const { adapters } = workspaces;
  const modelCatalog = new ProviderModelCatalogStore({ home });
  const tradingProxy = createTradingProxyRoutes({ uta: context.uta, getPolicy: context.tradingModePolicy });
  return [
    ['/api/notices', noticeRoutes(notices)],
    ['/api/channels', createChannelsRoutes(channels)],
    ['/api/inbox', createInboxRoutes(workspaces.inboxStore, (id) => workspaces.registry.get(id)?.dir)],
    ['/api/tools', createToolsRoutes({ ...context, roots, env })],
    ['/api/media', createMediaRoutes(dataPath(home, 'media'))],
    ['/api/config', createConfigRoutes({ ...context, roots, env, adapters, modelCatalog })],
    ['/api/preferences', createPreferencesRoutes({ home, env, adapters })],
    ['/api/connectors', createConnectorRoutes({ ...chats, home, service: workspaces })],
    ['/api/trading/config', createTradingConfigRoutes(context, { ...roots, env })],
    ['/api/trading', tradingProxy],
    ['/api/simulator', tradingProxy],
    ['/api/market-data', createMarketDataRoutes({ config, executor: market.executor, fetch })],
    ['/api/market', createMarketRoutes({ config, ...market })],
    ['/api/news', createNewsRoutes(context.newsProvider)],
    ['/api/bars', createBarsRoutes(market)],
    ['/api/reference', createReferenceRoutes(market)],
    ['/api/market-data-v1', createMarketDataQueryRoutes({ config, executor: market.executor })],
    ['/api/ui-layout', createUiLayoutRoutes(uiLayoutPath(home))],
    // Asking the process for each variable takes longer than the rest of the answer.
    ['/api/version', versionRoutes({ ...env })],
    ['/api/nerith-project', nerithProjectRoutes(project)],
    ['/api/agent-status', createAgentStatusRoutes(context.toolCallLog)],
    ['/api/workspaces', tools.manifestRoutes],
    ...workspaceRoutes(inputs, modelCatalog),
  ];
}

function workspaceRoutes(
  { workspaces: service, entities, roots, env, log, surfaceGatewayPort }: RouteInputs,
  modelCatalog: ProviderModelCatalogStore,
): RouteRow[] {
  return [
    ['/api/workspaces', terminalViewRoutes(service.pool)],
    ['/api/workspaces', createWorkspaceRoutes({ service, roots, env, modelCatalog, log })],
    ['/api/headless', createHeadlessRoutes(service)],
    ['/api/agent-runtimes', createAgentRuntimeRoutes(service)],
    ['/api/agent-runtime', createAgentRuntimeLogRoutes(service.activityJournal)],
    ['/api/agent-conversations', createAgentConversationRoutes(service.agentConversationLog)],
    ['/api/schedule', createScheduleRoutes(service)],
    ['/api/issues', createIssuesRoutes(service, log)],
    ['/api/office', createOfficeRoutes(service)],
    ['/api/inquiries', createInquiryRoutes(service, service.inboxStore)],
    ['/api/entities', createEntityRoutes(entities, service.registry)],
    ['/api/wikilink', createWikilinkRoutes(entities, service)],
    ['/api/updates', createUpdateRoutes({ ...service, home: roots.home })],
    ['/api/harness-surfaces', createHarnessSurfaceRoutes(service.harnessSurfaces, { getGatewayPort: surfaceGatewayPort })],
  ];
}
