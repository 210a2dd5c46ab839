import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { httpOrigin } from '@corvask/base/http-origin.ts';
import { Hono } from 'hono';
import { listen } from '../core/listen.ts';
import type { PluginContext, RuntimePlugin } from '../core/runtime-plugin.ts';
import { stopInOrder } from '../core/stop-in-order.ts';
import { openWebChannels } from '../core/web-channels.ts';
import { initializeWindowsWorkspaceShellPreference } from '../core/windows-workspace-shell.ts';
import type { WorkspaceServiceRef } from '../core/workspace-service-ref.ts';
import { bootstrapToken, getTokenInfo } from '../services/auth/admin-token.ts';
import { openLoginSessions, type LoginSessions } from '../services/auth/login-sessions.ts';
import { firstTokenNotice } from './first-token.ts';
import type { ParentChannel } from './parent-channel.ts';
import { routesAfterWorkspaces, routesBeforeWorkspaces } from './routes.ts';
import { surfaceHosts, surfaceNotFound } from './surface-proxy.ts';
import { attachHarnessSurfaceWS } from './surface-upgrades.ts';
import { attachWorkspacesIpc } from './terminal-ipc.ts';
import { attachWorkspacesWS } from './terminal-upgrades.ts';
import { answerUpgrades } from './upgrades.ts';
import { createWebApp, type WebApp } from './web-app.ts';
import { attachWebIpc } from './web-ipc.ts';
import type { WebSettings } from './web-settings.ts';

export interface WebPluginConfig {
  settings: WebSettings;
  home: string;
  /** The file of the login sessions. */
  sessionsFile: string;
  /** The directory of the browser interface. */
  interfaceBundle: string;
  port: number;
  /** False when only the desktop's message channel carries the web API. */
  listen: boolean;
  /** Where this machine's agents reach the same application without a port. */
  cliSocketPath?: string | undefined;
  /** Where the desktop window's requests come from, and where its terminals. */
  webChannel?: ParentChannel | undefined;
  terminalChannel?: ParentChannel | undefined;
}

const stopBudgetMs = 3000;
const showToken = (token: string): void => void process.stdout.write(firstTokenNotice(token));

/** Carries the web API and the browser interface. Started last, since its routers use what the others have built. */
export class WebPlugin implements RuntimePlugin {
  readonly name = 'webui';
  readonly #config: WebPluginConfig;
  readonly #workspaces: WorkspaceServiceRef;
  #webIpc: { dispose: () => void } | undefined;
  #workspacesIpc: { dispose: () => void } | undefined;
  #cliSocketServer: Server | undefined;
  #surfaceGatewayServer: Server | undefined;
  #server: Server | undefined;

  constructor(config: WebPluginConfig, workspaces: WorkspaceServiceRef) {
    this.#config = config;
    this.#workspaces = workspaces;
  }

  async start(context: PluginContext): Promise<void> {
    const { settings, home, sessionsFile, interfaceBundle } = this.#config;
    if (settings.publicBind && !settings.authDisabled && !(await getTokenInfo(home)).exists) {
      throw new Error(
        `Refusing to start: BRIVORA_BIND_HOST="${settings.bindHost}" exposes Nerith to non-localhost callers, but no admin token has been provisioned. Start once with BRIVORA_BIND_HOST=127.0.0.1 to generate the token, then re-set the bind. Set BRIVORA_DISABLE_AUTH=1 only when you understand the implication (no protection at the Nerith boundary).`,
      );
    }
    const channels = await openWebChannels(home);
    await initializeWindowsWorkspaceShellPreference();
    const sessions = await openLoginSessions(sessionsFile);
    const workspaces = this.#workspaces;
    const inputs = { context, workspaces, channels, surfaceGatewayPort: () => portOf(this.#surfaceGatewayServer) };
    const app = createWebApp({
      settings,
      sessions,
      home,
      interfaceBundle,
      workspaces,
      routes: [...routesBeforeWorkspaces(inputs), ...routesAfterWorkspaces(inputs)],
    });
    // A first token takes a while to hash, and nobody can log in before the owner has read it.
    await Promise.all([bootstrapToken({ onFirstGeneration: showToken }, home), this.#openListeners(app, sessions)]);
  }

  async #openListeners(app: WebApp, sessions: LoginSessions): Promise<void> {
    const { settings, port, cliSocketPath, webChannel, terminalChannel } = this.#config;
    const workspaces = this.#workspaces;
    const surfaces = [attachHarnessSurfaceWS(workspaces)];
    if (terminalChannel !== undefined) this.#workspacesIpc = attachWorkspacesIpc({ workspaces, channel: terminalChannel });
    if (webChannel !== undefined) this.#webIpc = attachWebIpc(app, webChannel);
    if (cliSocketPath !== undefined) {
      this.#cliSocketServer = await listen(app, { path: cliSocketPath });
      console.log(`local tool gateway listening on ${cliSocketPath}`);
    }
    if (!this.#config.listen) {
      const gateway = new Hono().use(surfaceHosts(workspaces)).all('*', surfaceNotFound);
      this.#surfaceGatewayServer = await listen(gateway, { host: '127.0.0.1', port: 0 });
      answerUpgrades(this.#surfaceGatewayServer, { surfaces, runtime: [] });
      console.log(`Harness Surface Gateway listening on 127.0.0.1:${portOf(this.#surfaceGatewayServer)}`);
      console.log('web plugin listening over the desktop channel');
      return;
    }
    this.#server = await listen(app, { host: settings.bindHost, port });
    answerUpgrades(this.#server, { surfaces, runtime: [attachWorkspacesWS({ workspaces, settings, sessions })] });
    console.log(`web plugin listening on ${httpOrigin(settings.bindHost, port)}`);
  }

  stop(): Promise<void> {
    return stopInOrder(
      [
        ['desktop requests', () => this.#webIpc?.dispose()],
        ['tool socket', () => void this.#cliSocketServer?.close()],
        ['surface gateway', () => void this.#surfaceGatewayServer?.close()],
        ['desktop terminals', () => this.#workspacesIpc?.dispose()],
        ['web listener', () => void this.#server?.close()],
      ],
      stopBudgetMs,
    );
  }
}

const portOf = (server: Server | undefined): number | undefined => (server?.address() as AddressInfo | null | undefined)?.port;
