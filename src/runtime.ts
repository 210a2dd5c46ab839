// Builds the runtime's parts and joins them, in order. A subsystem has its step here and nowhere else.
import { DESKTOP_LAUNCHER } from '@corvask/base/launch-profile.ts';
import { createUTAClient } from '@corvask/uta-protocol/uta-client.ts';
import { readUTAsConfig } from './core/accounts.ts';
import { loadConfig, readToolsConfig } from './core/config.ts';
import { printLegacyDataNotice } from './core/legacy-data-notice.ts';
import { uiBundlePath, userDataHome } from './core/paths.ts';
import type { PluginContext, RuntimePlugin } from './core/runtime-plugin.ts';
import type { StopStep } from './core/stop-in-order.ts';
import { ToolCenter } from './core/tool-center.ts';
import { createWorkspaceServiceRef } from './core/workspace-service-ref.ts';
import { publishCliEndpoint } from './server/cli-endpoint.ts';
import { chooseToolAddresses } from './server/tool-addresses.ts';
import { loginSessionsPath } from './services/auth/login-sessions.ts';
import { scheduleInstalledBrokerPackReconciliation } from './services/broker-packs/auto-updater.ts';
import { followTradingMode, liteUnavailableReason, readonlyMutationReason, resolveTradingModePolicy } from './services/trading-mode.ts';
import { UTAManagerSDK } from './services/uta-client/uta-manager-sdk.ts';
import { resolveUTAUrl, triggerUTARestart, waitForUTAReady } from './services/uta-supervision.ts';
import { createTradingTools } from './tool/trading.ts';
import { parentChannel } from './webui/parent-channel.ts';
import { WebPlugin } from './webui/web-plugin.ts';
import { readWebSettings } from './webui/web-settings.ts';

export interface Runtime {
  /** How long the idle loop sleeps, as the settings say now. */
  idleMs: () => number;
  /** What to stop, in this order. */
  stopSteps: StopStep[];
}

export async function composeRuntime(env: NodeJS.ProcessEnv): Promise<Runtime> {
  printLegacyDataNotice('[nerith]');
  const config = await loadConfig();
  const toolCenter = new ToolCenter(async () => (await readToolsConfig()).disabled);

  const initialTradingMode = await resolveTradingModePolicy(config, { env, readAccounts: readUTAsConfig });
  const { current: tradingModePolicy, accountAdded } = followTradingMode(initialTradingMode, config);
  const utaUrl = resolveUTAUrl(env);
  void reportUTA(tradingModePolicy().mode === 'lite', utaUrl);
  const utaManager = new UTAManagerSDK({
    client: createUTAClient({ baseUrl: utaUrl }),
    unavailableReason: () => liteUnavailableReason(tradingModePolicy()),
    readonlyMutationReason: () => readonlyMutationReason(tradingModePolicy()),
    restartService: () => triggerUTARestart({ env, baseUrl: utaUrl }),
  });
  toolCenter.register(
    createTradingTools(utaManager, () => config.agent.allowAiTrading),
    'trading',
  );
  console.log(`tool-center: ${toolCenter.list().length} tools registered`);

  const workspaces = createWorkspaceServiceRef();
  const tools = chooseToolAddresses(config, env);
  const toolSocket = env['BRIVORA_TOOL_SOCKET'] || undefined;
  const listen = env['BRIVORA_WEB_TRANSPORT'] !== 'ipc';
  const plugins: RuntimePlugin[] = [
    new WebPlugin(
      {
        settings: readWebSettings(env),
        home: userDataHome,
        sessionsFile: loginSessionsPath(env),
        interfaceBundle: uiBundlePath(),
        port: config.ports.web,
        listen,
        cliSocketPath: toolSocket,
        webChannel: listen ? undefined : parentChannel(),
        terminalChannel: env['BRIVORA_LAUNCHER'] === DESKTOP_LAUNCHER ? parentChannel() : undefined,
      },
      workspaces,
    ),
  ];
  const context: PluginContext = { config, toolCenter, tradingModePolicy, tradingAccountAdded: accountAdded, utaUrl, utaManager };
  for (const plugin of plugins) {
    await plugin.start(context);
    console.log(`plugin started: ${plugin.name}`);
  }
  const removeEndpoint = await publishCliEndpoint(tools.toolBaseUrl, toolSocket);
  scheduleInstalledBrokerPackReconciliation({ env });

  return {
    idleMs: () => Math.min(config.engine.interval, 2 ** 31 - 1), // the longest timer there is
    stopSteps: [['tool endpoint file', removeEndpoint], ...plugins.map((plugin): StopStep => [plugin.name, () => plugin.stop()])],
  };
}

/** Says whether the trading accounts can be reached. Nothing waits for it: they are asked again at each use. */
async function reportUTA(disabled: boolean, url: string): Promise<void> {
  if (disabled) {
    console.warn('uta: disabled by trading mode lite — continuing without trading carrier');
    return;
  }
  const health = await waitForUTAReady(url, 750);
  if (health === undefined) console.warn(`uta: unavailable at ${url} — continuing in lite mode`);
  else console.log(`uta: ready (${health.utas} accounts, startedAt=${health.startedAt})`);
}
