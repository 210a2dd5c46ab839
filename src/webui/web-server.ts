import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { httpOrigin } from '@corvask/base/http-origin.ts';
import { DESKTOP_LAUNCHER } from '@corvask/base/launch-profile.ts';
import { isForOtherProject, otherProjectMessage, PROJECT_HEADER } from '@corvask/base/project-header.ts';
import { PAGE_LISTENER_VARIABLE } from '@corvask/base/web-port.ts';
import type { NerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import { Hono } from 'hono';
import { listen } from '../core/listen.ts';
import type { StructuredLogger } from '../core/logger.ts';
import { uiBundlePath, type Roots } from '../core/paths.ts';
import { unconfirmedPermissionSince } from '../core/trading-permission.ts';
import type { WebPeer } from './web-peer.ts';
import type { StopList } from '../core/stop-list.ts';
import { openWebChannels } from '../core/web-channels.ts';
import { initializeWindowsWorkspaceShellPreference } from '../core/windows-workspace-shell.ts';
import type { ToolGateway } from '../server/tool-gateway.ts';
import { bootstrapToken, getTokenInfo } from '../services/auth/admin-token.ts';
import { loginSessionsPath, openLoginSessions } from '../services/auth/login-sessions.ts';
import { firstTokenNotice, tradingPermissionNotice } from './terminal-notices.ts';
import { parentChannel } from './parent-channel.ts';
import { webRoutes, type RouteInputs } from './routes.ts';
import { surfaceNotFound, withSurfaces } from './surface-proxy.ts';
import { attachHarnessSurfaceWS } from './surface-websocket.ts';
import { attachWorkspacesIpc } from './terminal-ipc.ts';
import { attachWorkspacesWS } from './terminal-websocket.ts';
import { answerUpgrades } from './websocket-upgrades.ts';
import type { StartingPage } from './starting-page.ts';
import { createWebApp, type WebApp } from './web-app.ts';
import { attachWebIpc } from './web-ipc.ts';
import { readWebSettings } from './web-settings.ts';

interface WebPluginConfig {
  roots: Roots;
  project: NerithProjectIdentity;
  env: NodeJS.ProcessEnv;
  stops: StopList;
  log: StructuredLogger;
  port: number;
  starting: StartingPage;
}

interface ServedParts extends Pick<RouteInputs, 'context' | 'notices' | 'workspaceService' | 'entities' | 'chats'> {
  tools: ToolGateway;
  /** Whether the web listener serves the agents' commands too. */
  localCliOnWeb: boolean;
}

/**
 * Opens what the web API keeps, and refuses a public address that has no login yet. Until `serve`, every request is answered with what the
 * runtime is doing.
 */
export async function openWebServer({ roots, project, env, stops, log, port, starting }: WebPluginConfig) {
  const { home } = roots;
  const settings = readWebSettings(env);
  const token = await getTokenInfo(home);
  if (settings.publicBind && !settings.authDisabled && !token.exists && !token.isDamaged) {
    throw new Error(
      `Refusing to start: BRIVORA_BIND_HOST="${settings.bindHost}" exposes Nerith to non-localhost callers, but no admin token has been provisioned. Start once with BRIVORA_BIND_HOST=127.0.0.1 to generate the token, then re-set the bind. Set BRIVORA_DISABLE_AUTH=1 only when you understand the implication (no protection at the Nerith boundary).`,
    );
  }
  const channels = await openWebChannels(home);
  await initializeWindowsWorkspaceShellPreference(home, env);
  const sessions = await openLoginSessions(loginSessionsPath(env, home));
  // The owner makes a new token when the old one may be known to others, so logins made with it end.
  await sessions.revokeSessionsBefore(token.exists ? (token.lastRotatedAt ?? '') : new Date().toISOString());
  const channel = parentChannel();
  let current = starting.app;
  const served: WebApp = {
    fetch(request, peer) {
      if (!isForOtherProject((peer as WebPeer).incoming.headers[PROJECT_HEADER], project.id)) return current.fetch(request, peer);
      return Response.json({ error: otherProjectMessage }, { status: 409 });
    },
  };
  const isHttp = env['BRIVORA_WEB_TRANSPORT'] !== 'ipc';
  const inherited = env[PAGE_LISTENER_VARIABLE];
  const server = isHttp ? await listen(served, inherited ? { fd: Number(inherited) } : { host: settings.bindHost, port }) : undefined;
  stops.add('web listener', () => void server?.close()); // after the workspaces, whose last news the page still gets
  const cliSocketPath = env['BRIVORA_TOOL_SOCKET'];
  let atSocket = served;
  const cliSocketServer = cliSocketPath && (await listen({ fetch: (...request) => atSocket.fetch(...request) }, { path: cliSocketPath }));
  if (cliSocketServer) stops.add('tool socket', () => void cliSocketServer.close());
  if (!isHttp && channel !== undefined) {
    const webIpc = attachWebIpc(served, channel);
    stops.add('desktop requests', () => webIpc.dispose());
  }

  return {
    trustedOrigins: settings.trustedOrigins,
    async serve(parts: ServedParts): Promise<void> {
      const { workspaceService, tools, localCliOnWeb } = parts;
      const surfaceWs = [attachHarnessSurfaceWS(workspaceService)];
      let surfaceGatewayServer: Server | undefined;
      const surfaceGatewayPort = () => (surfaceGatewayServer?.address() as AddressInfo | null | undefined)?.port;
      const routes = webRoutes({ ...parts, roots, project, env, channels, surfaceGatewayPort, log });
      const app = createWebApp({
        settings,
        sessions,
        home,
        interfaceBundle: uiBundlePath(roots.appHome),
        workspaces: workspaceService,
        routes,
        cli: localCliOnWeb ? tools.cli : undefined,
      });
      // Before the first page is served: the launcher then prints the address, which belongs below both notices.
      await bootstrapToken({ onFirstGeneration: (text) => void process.stdout.write(firstTokenNotice(text, home)) }, home);
      const unconfirmed = await unconfirmedPermissionSince(home);
      if (unconfirmed !== undefined) process.stdout.write(tradingPermissionNotice(unconfirmed));

      if (env['BRIVORA_LAUNCHER'] === DESKTOP_LAUNCHER && channel !== undefined) {
        const workspacesIpc = attachWorkspacesIpc({ workspaces: workspaceService, channel, log });
        stops.add('desktop terminals', () => workspacesIpc.dispose());
      }
      if (!isHttp) {
        surfaceGatewayServer = await listen({ fetch: withSurfaces(surfaceNotFound, workspaceService) }, { host: '127.0.0.1', port: 0 });
        stops.add('surface gateway', () => void surfaceGatewayServer?.close());
        answerUpgrades(surfaceGatewayServer, { surfaces: surfaceWs, runtime: [] });
        console.log(`Harness Surface Gateway listening on 127.0.0.1:${surfaceGatewayPort()}`);
      }
      if (cliSocketServer) {
        // Callers at a socket have no IP address that could prove them local, so the web API asks them for a login.
        atSocket = new Hono().route('/cli', tools.cli).all('*', (c) => served.fetch(c.req.raw, c.env));
        console.log(`local tool gateway listening on ${cliSocketPath}`);
      }
      current = app;
      if (server === undefined) {
        console.log('web plugin listening over the desktop channel');
      } else {
        const workspacesWs = attachWorkspacesWS({ project: project.id, workspaces: workspaceService, settings, sessions, log });
        answerUpgrades(server, { surfaces: surfaceWs, runtime: [workspacesWs] });
        console.log(`web plugin listening on ${httpOrigin(settings.bindHost, port)}`);
      }
    },
  };
}
