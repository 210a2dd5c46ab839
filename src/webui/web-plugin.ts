import type { Server } from 'node:http';
import type { Hono } from 'hono';
import { listen } from '../core/listen.ts';
import type { PluginContext, RuntimePlugin } from '../core/runtime-plugin.ts';
import { stopInOrder } from '../core/stop-in-order.ts';
import { openWebChannels } from '../core/web-channels.ts';
import { initializeWindowsWorkspaceShellPreference } from '../core/windows-workspace-shell.ts';
import type { WorkspaceServiceRef } from '../core/workspace-service-ref.ts';
import { bootstrapToken, getTokenInfo } from '../services/auth/admin-token.ts';
import { openLoginSessions } from '../services/auth/login-sessions.ts';
import { firstTokenNotice } from './first-token.ts';
import { routesAfterWorkspaces, routesBeforeWorkspaces } from './routes.ts';
import { answerUpgrades } from './upgrades.ts';
import { createWebApp } from './web-app.ts';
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
}

const stopBudgetMs = 3000;
const showToken = (token: string): void => void process.stdout.write(firstTokenNotice(token));

/** Carries the web API and the browser interface. Started last, since its routers use what the others have built. */
export class WebPlugin implements RuntimePlugin {
  readonly name = 'webui';
  readonly #config: WebPluginConfig;
  readonly #workspaces: WorkspaceServiceRef;
  #cliSocketServer: Server | undefined;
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
    const inputs = { context, workspaces: this.#workspaces, channels };
    const app = createWebApp({
      settings,
      sessions: await openLoginSessions(sessionsFile),
      home,
      interfaceBundle,
      routes: [...routesBeforeWorkspaces(inputs), ...routesAfterWorkspaces(inputs)],
    });
    // A first token takes a while to hash, and nobody can log in before the owner has read it.
    await Promise.all([bootstrapToken({ onFirstGeneration: showToken }, home), this.#openListeners(app)]);
  }

  async #openListeners(app: Hono): Promise<void> {
    const { settings, port, cliSocketPath } = this.#config;
    if (cliSocketPath !== undefined) {
      this.#cliSocketServer = await listen(app, { path: cliSocketPath });
      console.log(`local tool gateway listening on ${cliSocketPath}`);
    }
    if (!this.#config.listen) {
      console.log('web plugin listening over the desktop channel');
      return;
    }
    this.#server = await listen(app, { host: settings.bindHost, port });
    answerUpgrades(this.#server, { surfaces: [], runtime: [] });
    console.log(`web plugin listening on http://${settings.bindHost}:${port}`);
  }

  stop(): Promise<void> {
    return stopInOrder(
      [
        ['tool socket', () => void this.#cliSocketServer?.close()],
        ['web listener', () => void this.#server?.close()],
      ],
      stopBudgetMs,
    );
  }
}
