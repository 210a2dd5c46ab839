// The life of the connector service: it builds its parts in order, serves, starts the bots, and stops in order.
import { socketFromEnv } from '@corvask/base/server-address.ts';
import { DEFAULT_CONNECTOR_PORT } from '@corvask/connector-protocol/connector-service.ts';
import { acquireServiceLock, connectorServiceLock } from '@corvask/guardian-runtime/home-ownership.ts';
import { resolveNerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import { readConnectorConfig, updateConnectorAdapterSettings } from '#src/core/connector-config.ts';
import { createInboxReader, type InboxReader } from '#src/core/inbox-store.ts';
import { loopbackService } from '#src/core/loopback-service.ts';
import { dataPath, rootsFromEnv } from '#src/core/paths.ts';
import { portFromEnv, runServerProcess } from '#src/core/server-process.ts';
import type { StopList } from '#src/core/stop-list.ts';
import type { ConnectorAdapterRegistration } from './core/connector-adapter.ts';
import { ConnectorRegistry } from './core/connector-registry.ts';
import { createDeliveryManager, type DeliveryManager } from './core/delivery-manager.ts';
import { ConnectorIOJournal } from './core/io-journal.ts';
import { installConnectorProxyTransport, type ConnectorProxyTransport } from './core/proxy-transport.ts';
import { createConnectorWorkQueue } from './core/work-queue.ts';
import { createConnectorApp } from './http/connector-app.ts';
import { renderMarketChart } from './market-chart.ts';
import { createRuntimeClient } from './runtime-client.ts';

/** The supervisor kills this process five seconds after asking it to stop. */
const stopBudgetMs = 4000;
/** Where a runtime that was started alone serves its tools. */
const defaultToolPort = 3001;

/**
 * A function and not a ready list, because the adapters take the proxy transport and the inbox
 * reader, and both exist only once `start` has made them.
 */
export type AdapterRegistrations = (proxy: ConnectorProxyTransport, inbox: InboxReader) => ConnectorAdapterRegistration[];

/** Settles once every bot that is switched on has had its first start. */
export async function startConnectorService(env: NodeJS.ProcessEnv, registrations: AdapterRegistrations): Promise<void> {
  const { host } = await runServerProcess((stops) => start(env, registrations, stops), {
    env,
    stopBudgetMs,
    onStop: (reason) => console.log(`[connector] ${reason} → shutdown`),
  });
  // By now `start` has handed the app to `serve`, so HTTP requests need not wait for the bots to
  // connect.
  await host.start();
}

/**
 * Parts that have to be closed add their closing to `stops` as soon as they exist, so a stop that
 * comes midway finds those built so far. The manager goes back to the caller, which starts its
 * host only after this has resolved.
 */
async function start(env: NodeJS.ProcessEnv, registrations: AdapterRegistrations, stops: StopList): Promise<DeliveryManager> {
  const startedAt = new Date().toISOString();
  console.log(`[connector] bootstrap @ ${startedAt}`);
  const port = portFromEnv(env, 'BRIVORA_CONNECTOR_PORT', DEFAULT_CONNECTOR_PORT);
  const { home } = rootsFromEnv(env);
  const project = resolveNerithProjectIdentity({ home, env }).id;
  // Comes before the configuration is read and the journal is made: if the lock cannot be had and
  // this rejects, none of the steps below run.
  const lock = await acquireServiceLock(home, connectorServiceLock(home), env);
  stops.add('lock', () => lock.release());
  const configuration = await readConnectorConfig(home);
  const proxy = await installConnectorProxyTransport(env);
  stops.add('proxy', () => proxy.close());
  if (proxy.active) console.log('[connector] shared HTTP proxy transport enabled');
  const registry = new ConnectorRegistry();
  // The registry throws on a second adapter with the same id, so a duplicate in the list makes the
  // whole start fail here, before a bot is installed.
  for (const registration of registrations(proxy, createInboxReader({ home }))) registry.register(registration);
  const journal = new ConnectorIOJournal({
    path: dataPath(home, 'logs/connector-io.jsonl'),
    warn: (text) => console.warn(`[connector] ${text}`),
  });
  stops.add('journal', () => journal.flush());
  const socket = socketFromEnv(env, 'BRIVORA_CONNECTOR_SOCKET');
  // Gives back a function that takes the app later: the app needs the manager, which is built in
  // between.
  const serve = await loopbackService({ name: 'connector service', home, port, socket, stops });
  const runtime = createRuntimeClient({
    baseUrl: `http://127.0.0.1:${portFromEnv(env, 'BRIVORA_MCP_PORT', defaultToolPort)}`,
    project,
    socket: socketFromEnv(env, 'BRIVORA_TOOL_SOCKET'),
  });
  const manager = createDeliveryManager({
    home,
    registry,
    configuration,
    startedAt,
    recorder: journal,
    queue: createConnectorWorkQueue({ home }),
    readWorkspaceFile: (workspaceId, path) => runtime.fetchWorkspaceAttachment(workspaceId, path),
    // The runtime supplies the series and the chart is drawn in this process; if the read fails,
    // nothing is drawn and the rejection goes to the manager.
    renderMarket: async (reference) => renderMarketChart(reference, await runtime.readMarketSeries(reference)),
    sessionModel: (connectorId, request) => runtime.sessionModel(connectorId, request),
    patchAdapter: (connectorId, patch) => updateConnectorAdapterSettings(connectorId, patch, home),
  });
  stops.add('bots', () => manager.stop());
  surviveStrayErrors(manager);
  manager.host.installEnabledAdapters(); // so that the first answer about them names them all
  manager.lostWords.start();
  serve(
    createConnectorApp({
      project,
      manager,
      definitions: () => registry.definitions(),
      // Reads again on each call. The `configuration` from the start may be outdated once
      // `patchAdapter` has changed an adapter's settings.
      readConfiguration: () => readConnectorConfig(home),
    }),
  );
  console.log(`[connector] listening on http://127.0.0.1:${port}`);
  return manager;
}

/** An unhandled rejection in one platform's client must not end the process, and with it all bots. */
function surviveStrayErrors({ host }: DeliveryManager): void {
  // Node raises an unhandled rejection as an uncaught exception when nothing listens for
  // rejections, so this one listener covers both and keeps the process alive. It logs the text
  // from `describe`, because a client's raw error may quote an address with the token in it.
  process.on('uncaughtException', (error) => console.error(`[connector] uncaught error: ${host.describe(error)}`));
}
