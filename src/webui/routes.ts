import type { Hono } from 'hono';
import type { PluginContext } from '../core/runtime-plugin.ts';
import type { WebChannels } from '../core/web-channels.ts';
import type { WorkspaceServiceRef } from '../core/workspace-service-ref.ts';
import { createBuiltinAdapterRegistry } from '../workspaces/adapters/builtin.ts';
import { createChannelsRoutes } from './routes/channels.ts';
import { createConfigRoutes } from './routes/config.ts';
import { createHarnessSurfaceRoutes } from './routes/harness-surfaces.ts';
import { createMediaRoutes } from './routes/media.ts';
import { nerithProjectRoutes } from './routes/nerith-project.ts';
import { createPreferencesRoutes } from './routes/preferences.ts';
import { createTradingConfigRoutes } from './routes/trading-config.ts';
import { createTradingProxyRoutes } from './routes/trading-proxy.ts';
import { createUiLayoutRoutes } from './routes/ui-layout.ts';
import { versionRoutes } from './routes/version.ts';

/** What routers may be given. */
export interface RouteInputs {
  context: PluginContext;
  workspaces: WorkspaceServiceRef;
  channels: WebChannels;
  surfaceGatewayPort: () => number | undefined;
}

export type RouteRow = readonly [path: string, router: Hono];

/** Mounted in this order behind the login, before the workspace service is created. */
export const routesBeforeWorkspaces: (inputs: RouteInputs) => RouteRow[] = ({ context, channels }) => {
  const adapters = createBuiltinAdapterRegistry();
  const tradingProxy = createTradingProxyRoutes({ utaBaseUrl: context.utaUrl, getPolicy: context.tradingModePolicy });
  return [
    ['/api/channels', createChannelsRoutes(channels)],
    ['/api/media', createMediaRoutes()],
    ['/api/config', createConfigRoutes({ config: context.config, adapters })],
    ['/api/preferences', createPreferencesRoutes({ adapters })],
    ['/api/trading/config', createTradingConfigRoutes(context)],
    ['/api/trading', tradingProxy],
    ['/api/simulator', tradingProxy],
    ['/api/ui-layout', createUiLayoutRoutes()],
    ['/api/version', versionRoutes()],
    ['/api/nerith-project', nerithProjectRoutes()],
  ];
};

/** Mounted in this order once the workspace service exists. */
export const routesAfterWorkspaces: (inputs: RouteInputs) => RouteRow[] = ({ workspaces: { current: service }, surfaceGatewayPort }) =>
  service === undefined
    ? []
    : [['/api/harness-surfaces', createHarnessSurfaceRoutes(service.harnessSurfaces, { getGatewayPort: surfaceGatewayPort })]];
