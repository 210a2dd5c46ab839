/*
 * Builds the table of web API routers: for each row a path, whether programs that agents have
 * started may change what is behind it, and the router itself. `webRoutes` takes the parts of the
 * system, makes the two objects that several rows share, and puts the rows from `workspaceRoutes`
 * after its own. Nothing is mounted or refused here: the table is data on which its caller acts.
 * The order of the rows counts, because one path can lie below another or occur twice.
 */
import type { NerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import type { Hono } from 'hono';
import { ProviderModelCatalogStore } from '../ai-providers/model-catalog.ts';
import type { EntityStore } from '../core/entity-store.ts';
import type { StructuredLogger } from '../core/logger.ts';
import type { OwnerNotices } from '@corvask/base/owner-notices.ts';
import type { PluginContext } from './plugin-context.ts';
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
import { createNerithProjectRoutes } from './routes/nerith-project.ts';
import { createNewsRoutes } from './routes/news.ts';
import { noticeRoutes } from './routes/notices.ts';
import { createOfficeRoutes } from './routes/office.ts';
import { createPreferencesRoutes } from './routes/preferences.ts';
import { createReferenceRoutes } from './routes/reference.ts';
import { createScheduleRoutes } from './routes/schedule.ts';
import { createToolsRoutes } from './routes/tools.ts';
import { createTradeDecisionRoutes } from './routes/trade-decisions.ts';
import { createTradingConfigRoutes } from './routes/trading-config.ts';
import { createTradingProxyRoutes } from './routes/trading-proxy.ts';
import { createUiLayoutRoutes } from './routes/ui-layout.ts';
import { createUpdateRoutes } from './routes/updates.ts';
import { createVersionRoutes } from './routes/version.ts';
import { createWorkspaceRoutes } from './routes/workspace-routes.ts';

/** The parts of the system that routers use. */
export interface RouteInputs {
  context: PluginContext;
  roots: Roots;
  project: NerithProjectIdentity;
  /**
   * The version row gets a copy made when the table is built, so a variable that changes later
   * does not show there. The other rows that take the environment get this object itself.
   */
  env: NodeJS.ProcessEnv;
  notices: OwnerNotices;
  workspaceService: WorkspaceService;
  entities: EntityStore;
  /**
   * The gateway brings a finished router, while the routers of the other rows are built here.
   */
  tools: Pick<ToolGateway, 'manifestRoutes'>;
  channels: WebChannels;
  /**
   * Spread into the options of the connector row, which adds the home and the workspace service.
   */
  chats: Pick<ConnectorRouteOptions, 'address' | 'bridge' | 'noteOwnerAtPage'>;
  log: StructuredLogger;
  /**
   * Passed on without being called, so the port need not be known yet when the table is built.
   * Undefined stands for no port.
   */
  surfaceGatewayPort: () => number | undefined;
}

/**
 * Who may change what is behind a row. Programs that agents have started are refused where it is `owner`: what he has set, what he has
 * to read, what he alone decides on, and wherever Sessions, Issues and reports take what comes for his word. Agents have commands of their
 * own for their work, which name them.
 */
type MayChange = 'owner' | 'agents too';

/**
 * The second field is required, so a router cannot be added without deciding who may change what
 * it holds. Paths are not unique among the rows: a map keyed by path would lose one of the two for
 * `/api/workspaces`.
 */
export type RouteRow = readonly [path: string, mayChange: MayChange, router: Hono];

/** Mounted in this order behind the login. */
export function webRoutes(inputs: RouteInputs): RouteRow[] {
  const { context, notices, roots, project, env, workspaceService, tools, channels, chats } = inputs;
  const { home } = roots;
  // Taking `config` out once is enough, because a written section is replaced within this same
  // object. A single section taken out here would stay as it was when the table was built.
  const { config, market } = context;
  const { adapters } = workspaceService;
  // Made once and handed to both the settings row and the workspace row, so that the two work on
  // the same store.
  const providerModelCatalog = new ProviderModelCatalogStore({ home });
  // One router serves two rows, `/api/trading` and `/api/simulator`. The policy goes in as a
  // function because the mode can change while the process runs; a value read here would hold on
  // to the mode of the start.
  const tradingProxy = createTradingProxyRoutes({ uta: context.uta, getPolicy: context.tradingModePolicy });
  // Hono tries handlers in the order in which they were mounted, so the narrower path stands
  // first. A request for `/api/trading/config` also lies under `/api/trading`: with these rows
  // swapped, the proxy would get it first. Likewise the tool manifests come before the workspace
  // routes on the same path, and the two differ in who may change things. The inbox row looks up a
  // directory by id at each call, and gets undefined for an id that the registry does not know.
  return [
    ['/api/notices', 'owner', noticeRoutes(notices, home)],
    ['/api/channels', 'owner', createChannelsRoutes(channels)],
    ['/api/inbox', 'owner', createInboxRoutes(workspaceService.inboxStore, (id) => workspaceService.registry.get(id)?.dir)],
    ['/api/tools', 'owner', createToolsRoutes({ ...context, roots, env })],
    ['/api/media', 'agents too', createMediaRoutes(dataPath(home, 'media'))],
    ['/api/config', 'owner', createConfigRoutes({ ...context, roots, env, adapterRegistry: adapters, modelCatalog: providerModelCatalog })],
    ['/api/preferences', 'owner', createPreferencesRoutes({ home, env, adapters })],
    ['/api/connectors', 'owner', createConnectorRoutes({ ...chats, home, service: workspaceService })],
    ['/api/trading/config', 'owner', createTradingConfigRoutes(context, { ...roots, env })],
    ['/api/trading', 'owner', tradingProxy],
    ['/api/simulator', 'owner', tradingProxy],
    ['/api/market-data', 'agents too', createMarketDataRoutes({ config, executor: market.executor, fetch })],
    ['/api/market', 'agents too', createMarketRoutes(market)],
    ['/api/news', 'agents too', createNewsRoutes(context.newsProvider)],
    ['/api/bars', 'agents too', createBarsRoutes(market)],
    ['/api/reference', 'agents too', createReferenceRoutes(market)],
    ['/api/market-data-v1', 'agents too', createMarketDataQueryRoutes({ config, executor: market.executor })],
    ['/api/ui-layout', 'owner', createUiLayoutRoutes(uiLayoutPath(home))],
    // Asking the process for each variable takes longer than the rest of the answer.
    ['/api/version', 'agents too', createVersionRoutes({ ...env })],
    ['/api/nerith-project', 'agents too', createNerithProjectRoutes(project)],
    ['/api/agent-status', 'agents too', createAgentStatusRoutes(context.toolCallLog)],
    ['/api/workspaces', 'agents too', tools.manifestRoutes],
    ...workspaceRoutes(inputs, providerModelCatalog),
  ];
}

/**
 * Each row here works from the workspace service or one of its parts.
 */
function workspaceRoutes(
  { workspaceService: service, entities, roots, env, log, surfaceGatewayPort }: RouteInputs,
  modelCatalog: ProviderModelCatalogStore,
): RouteRow[] {
  // In the update row `home` stands after the spread, so it wins over a field of that name in the
  // service. The spread takes the fields as they are when the table is built.
  return [
    ['/api/workspaces', 'owner', createWorkspaceRoutes({ service, roots, env, modelCatalog, log })],
    ['/api/headless', 'agents too', createHeadlessRoutes(service)],
    ['/api/agent-runtimes', 'agents too', createAgentRuntimeRoutes(service)],
    ['/api/agent-runtime', 'agents too', createAgentRuntimeLogRoutes(service.activityJournal)],
    ['/api/agent-conversations', 'agents too', createAgentConversationRoutes(service.agentConversationLog)],
    ['/api/schedule', 'agents too', createScheduleRoutes(service)],
    ['/api/issues', 'owner', createIssuesRoutes(service, log)],
    ['/api/trade-decisions', 'owner', createTradeDecisionRoutes(service)],
    ['/api/office', 'owner', createOfficeRoutes(service)],
    ['/api/inquiries', 'owner', createInquiryRoutes(service, service.inboxStore)],
    ['/api/entities', 'agents too', createEntityRoutes(entities, service.registry)],
    ['/api/wikilink', 'agents too', createWikilinkRoutes(entities, service)],
    ['/api/updates', 'owner', createUpdateRoutes({ ...service, home: roots.home })],
    ['/api/harness-surfaces', 'agents too', createHarnessSurfaceRoutes(service.harnessSurfaces, { getGatewayPort: surfaceGatewayPort })],
  ];
}
