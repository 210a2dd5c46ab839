// `npm start`: runs the whole system for an owner who reaches it with a browser.
import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { errorMessage } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { currentProcessStartedAt } from '@corvask/base/process-identity.ts';
import { acquireGuardianRuntime, takeoverRequested, type OwnershipLock } from '@corvask/guardian-runtime/home-ownership.ts';
import { NATIVE_RELEASE } from '@corvask/cli/launch-context.ts';
import { releaseIdentity } from '@corvask/cli/installed-release.ts';
import { startControlServer } from '@corvask/guardian-runtime/control-server.ts';
import { printLegacyDataNotice } from '@corvask/guardian-runtime/legacy-data-notice.ts';
import { resolveNerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import { proxyEnvFromRules } from '@corvask/guardian-runtime/proxy-env.ts';
import { RuntimeAlreadyRunningError } from '@corvask/guardian-runtime/runtime-lock.ts';
import { parseTradingMode, resolveGuardianTradingMode } from '@corvask/guardian-runtime/trading-mode.ts';
import { childEnvironment, toolSocketPath, type ServerName } from './child-environment.ts';
import { prefixLines } from './line-prefix.ts';
import { resolveManagedRuntimeEnv } from './managed-runtime-env.ts';
import { selectPorts, webUrlOf } from './ports.ts';
import { watchRestartFlags } from './restart-flags.ts';
import { makeInterface } from './made-interface.ts';
import { serverPrograms } from './made-programs.ts';
import { readConnectorServiceEnabled, ServerProcesses, UTA_READY_TIMEOUT_MS } from './server-processes.ts';

const READY_TIMEOUT_MS = 30_000;

async function start(env: NodeJS.ProcessEnv): Promise<void> {
  const startedAt = new Date().toISOString();
  // Who sees that the home is taken learns whether a terminal or nobody looks at the system.
  const isDetached = env['BRIVORA_DETACHED'] === '1';
  const launcher = isDetached ? 'guardian-cli-server' : 'guardian-cli';
  const appHome = env['BRIVORA_APP_HOME'] || fileURLToPath(new URL('../../..', import.meta.url));
  const contentIdentity = releaseIdentity(appHome);
  const home = resolve(env['BRIVORA_HOME'] ?? resolve(homedir(), '.brivora'));
  const launcherRoot = resolve(env['VD_LAUNCHER_ROOT']?.trim() || resolve(home, 'workspaces'));
  assertTradingMode(env['BRIVORA_TRADING_MODE']);

  let servers: ServerProcesses | undefined;
  let state: 'starting' | 'running' = 'starting';
  let webUrl: string | undefined;
  let stopControl: (() => Promise<void>) | undefined;
  let ownership: OwnershipLock | undefined;
  const flags = new AbortController();
  let stopping: Promise<void> | undefined;
  const stop = (exitCode = 0) => {
    process.exitCode ||= exitCode;
    stopping ??= (async () => {
      flags.abort();
      await servers?.stopAll();
      await rm(toolSocketPath(), { force: true }).catch(() => undefined); // a runtime that was killed leaves it
      await stopControl?.();
      await ownership?.release();
      process.exit();
    })();
    return stopping;
  };
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void stop());

  ownership = await acquireGuardianRuntime({
    userDataHome: home,
    launcherRoot,
    launcher,
    takeover: takeoverRequested(env),
    onOwnershipLost: (error) => {
      console.error(`[guardian] runtime ownership lost: ${error.message}`);
      void stop(1);
    },
  });

  const project = resolveNerithProjectIdentity({ home, appRoot: appHome, env });
  stopControl = await startControlServer({
    home,
    log: console.error,
    methods: {
      'runtime.status': () => {
        const components = servers?.states();
        const owner = { surface: launcher.replace('guardian-', ''), pid: process.pid, startedAt, launchRoot: appHome };
        return {
          control: { apiVersion: 1, minClientApiVersion: 1, capabilities: ['runtime.stop'] },
          productVersion: versionOf(appHome),
          state: stopping === undefined ? state : 'stopping',
          nerithProject: project,
          owner: { ...owner, instanceId: String(process.pid), mode: isDetached ? 'detached' : 'foreground' },
          endpoints: { ...(webUrl !== undefined && { web: webUrl }) },
          provider: {
            kind: contentIdentity === null ? 'source' : NATIVE_RELEASE,
            root: appHome,
            ...(contentIdentity && { contentIdentity }),
          },
          components,
          capabilities: ['runtime.stop'],
        };
      },
      // The answer goes out first: the end of this process would cut it off.
      'runtime.stop': () => void setImmediate(() => void stop()),
    },
  });

  printLegacyDataNotice('[guardian]', { env, home });
  try {
    const trading = await resolveGuardianTradingMode(env, home);
    const ports = await selectPorts({ home, env, tradingMode: trading.mode, web: true });
    const shared = {
      env: { ...ownEngines(appHome), ...env },
      ports,
      webTransport: 'http' as const,
      launcher,
      launcherRoot,
      guardianStartedAt: currentProcessStartedAt(),
      home,
      appHome,
      managedRuntime: {
        ...resolveManagedRuntimeEnv({ appHome, launcherMode: contentIdentity === null ? 'dev' : 'cli' }),
        // The runtime tells the owner of newer releases of the same kind.
        ...(contentIdentity !== null && { BRIVORA_INSTALL_SOURCE: resolve(appHome, '../../install-source.json') }),
      },
      proxy: proxyEnvFromRules('', env),
    };
    /** By then the owner has been told the first token, which belongs above the address. */
    const runtimeStarted = Promise.withResolvers<void>();
    const [programOf] = await Promise.all([serverPrograms(appHome), makeInterface(appHome)]);
    const lastLines: Record<ServerName, string[]> = { uta: [], connector: [], nerith: [] };
    const spawnServer = (name: ServerName) => () => {
      lastLines[name].length = 0;
      const child = spawn(process.execPath, [programOf(name)], {
        cwd: appHome,
        env: childEnvironment(name, shared),
        stdio: ['ignore', 'pipe', 'pipe'],
        // Ctrl-C reaches the whole foreground group; the servers are to be told in order, by this process.
        detached: process.platform !== 'win32',
      });
      const prefix = `${name.padEnd(9)} | `;
      prefixLines(child.stdout, process.stdout, prefix, { onLine: (line) => line === 'engine: started' && runtimeStarted.resolve() });
      prefixLines(child.stderr, process.stderr, prefix, { last: lastLines[name] });
      return child;
    };
    const url = webUrlOf(ports, env);
    webUrl = url;
    servers = new ServerProcesses({
      spawn: { uta: spawnServer('uta'), connector: spawnServer('connector'), nerith: spawnServer('nerith') },
      project: project.id,
      utaUrl: ports.utaUrl,
      connectorUrl: ports.connectorUrl,
      lastLines: (name) => lastLines[name],
      onRuntimeExit: () => void stop(1),
    });

    const running = servers;
    if (trading.mode === 'lite') {
      await running.reconcileUTA('lite');
    } else {
      running.start('uta');
      void reportUTA(running, flags.signal);
    }
    if (readConnectorServiceEnabled(home)) running.start('connector');
    // Before the runtime: what it asks for right after its start counts as well.
    watchRestartFlags(
      home,
      {
        uta: () => {
          resolveGuardianTradingMode(env, home)
            .then(({ mode }) => running.reconcileUTA(mode))
            .catch((error: unknown) => console.error('[guardian] UTA mode reconcile failed:', error));
        },
        connector: () => {
          running
            .reconcileConnector(readConnectorServiceEnabled(home))
            .catch((error: unknown) => console.error('[guardian] Connector reconcile failed:', error));
        },
      },
      flags.signal,
    );
    running.start('nerith');
    if (!(await running.waitForNerith(url, READY_TIMEOUT_MS))) {
      if (stopping === undefined) console.error(`[guardian] Nerith did not answer at ${url} within ${READY_TIMEOUT_MS / 1000}s`);
      await stop(1);
      return;
    }
    await Promise.race([runtimeStarted.promise, delay(READY_TIMEOUT_MS, undefined, { ref: false })]);
    state = 'running';
    console.log(`\nBrivora is running. Open ${url} in a browser; Ctrl-C stops it.\n`);
  } catch (error) {
    console.error(errorMessage(error));
    await stop(1);
  }
}

function versionOf(appHome: string): string | undefined {
  const manifest: unknown = JSON.parse(readFileSync(resolve(appHome, 'package.json'), 'utf8'));
  return isRecord(manifest) && typeof manifest['version'] === 'string' ? manifest['version'] : undefined;
}

/** A checkout brings the broker engines along, so nobody has to install them as packs. */
const ownEngines = (appHome: string): NodeJS.ProcessEnv =>
  existsSync(resolve(appHome, 'packages/uta-broker-ccxt/src/index.ts')) ? { BRIVORA_BROKER_PACK_ALLOW_WORKSPACE: '1' } : {};

/** A misspelt word would count as none, and the owner's money would be open to orders. */
function assertTradingMode(word: string | undefined): void {
  if (!word?.trim() || parseTradingMode(word) !== undefined) return;
  const modes = 'lite (no trading), readonly (no orders) or pro';
  throw new Error(`[guardian] BRIVORA_TRADING_MODE is ${JSON.stringify(word)} — expected ${modes}`);
}

async function reportUTA(servers: ServerProcesses, stopping: AbortSignal): Promise<void> {
  if ((await servers.waitForUTA()) || stopping.aborted || !servers.isRunning('uta')) return;
  console.warn(`[guardian] UTA did not become ready within ${UTA_READY_TIMEOUT_MS / 1000}s — continuing with trading offline`);
}

// A closed terminal or a full disk takes the messages, not the system.
for (const output of [process.stdout, process.stderr]) output.on('error', () => undefined);

try {
  await start(process.env);
} catch (error) {
  console.error(errorMessage(error));
  process.exitCode = error instanceof RuntimeAlreadyRunningError ? error.exitCode : 1;
}
