// `npm start`: runs the whole system for an owner who reaches it with a browser.
import { rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { errorMessage } from '@corvask/base/error-code.ts';
import { surviveLostOutput } from '@corvask/base/lost-output.ts';
import { currentProcessStartedAt } from '@corvask/base/process-identity.ts';
import { acquireGuardianRuntime, takeoverRequested, type OwnershipLock } from '@corvask/guardian-runtime/home-ownership.ts';
import { NATIVE_RELEASE } from '@corvask/cli/launch-context.ts';
import { releaseIdentity } from '@corvask/cli/installed-release.ts';
import { printLegacyDataNotice } from '@corvask/guardian-runtime/legacy-data-notice.ts';
import { resolveNerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import { proxyEnvFromRules } from '@corvask/guardian-runtime/proxy-env.ts';
import { RuntimeAlreadyRunningError } from '@corvask/guardian-runtime/runtime-lock.ts';
import { assertTradingMode, resolveGuardianTradingMode } from '@corvask/guardian-runtime/trading-mode.ts';
import { toolSocketPath } from './server-environment.ts';
import { resolveManagedRuntimeEnv } from './managed-runtime-env.ts';
import { portClaims } from './port-claims.ts';
import { selectPorts, webUrlOf } from './ports.ts';
import { startRuntimeControl } from './runtime-control.ts';
import { serverChildren } from './server-children.ts';
import { startServers } from './start-servers.ts';
import { makeInterface } from './made-interface.ts';
import { cacheDirectory, serverPrograms } from './made-programs.ts';
import { ServerProcesses } from './server-processes.ts';

const READY_TIMEOUT_MS = 30_000;

async function start(env: NodeJS.ProcessEnv): Promise<void> {
  // Who sees that the home is taken learns whether a terminal or nobody looks at the system.
  const isDetached = env['BRIVORA_DETACHED'] === '1';
  const launcher = isDetached ? 'guardian-cli-server' : 'guardian-cli';
  const appHome = env['BRIVORA_APP_HOME'] || fileURLToPath(new URL('../../..', import.meta.url));
  const contentIdentity = releaseIdentity(appHome);
  const home = resolve(env['BRIVORA_HOME'] ?? resolve(homedir(), '.brivora'));
  const launcherRoot = resolve(env['VD_LAUNCHER_ROOT']?.trim() || resolve(home, 'workspaces'));
  assertTradingMode(env);

  let servers: ServerProcesses | undefined;
  let state: 'starting' | 'running' = 'starting';
  let webUrl: string | undefined;
  let stopControl: (() => Promise<void>) | undefined;
  let ownership: OwnershipLock | undefined;
  const claims = portClaims();
  const flags = new AbortController();
  let stopping: Promise<void> | undefined;
  const stop = (exitCode = 0) => {
    process.exitCode ||= exitCode;
    stopping ??= (async () => {
      flags.abort();
      await servers?.stopAll();
      await rm(toolSocketPath(), { force: true }).catch(() => undefined); // a runtime that was killed leaves it
      await claims.release();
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
  stopControl = await startRuntimeControl({
    home,
    appHome,
    project,
    launcher,
    mode: isDetached ? 'detached' : 'foreground',
    provider: contentIdentity === null ? { kind: 'source' } : { kind: NATIVE_RELEASE, contentIdentity },
    now: () => ({ state: stopping === undefined ? state : 'stopping', web: webUrl, components: servers?.states() }),
    stop: () => void stop(),
  });

  printLegacyDataNotice('[guardian]', { env, home });
  try {
    const trading = await resolveGuardianTradingMode(env, home);
    const ports = await selectPorts({ home, env, tradingMode: trading.mode, web: true, claims });
    const shared = {
      env,
      ports,
      webTransport: 'http' as const,
      launcher,
      launcherRoot,
      guardianStartedAt: currentProcessStartedAt(),
      home,
      appHome,
      cache: cacheDirectory(appHome),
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
    const { spawn, lastLines } = serverChildren({
      programOf,
      shared,
      onRuntimeLine: (line) => line === 'engine: started' && runtimeStarted.resolve(),
    });
    const url = webUrlOf(ports, env);
    webUrl = url;
    servers = new ServerProcesses({
      spawn,
      project: project.id,
      utaUrl: ports.utaUrl,
      connectorUrl: ports.connectorUrl,
      lastLines,
      onRuntimeExit: () => void stop(1),
    });

    startServers(servers, { home, env, mode: trading.mode, signal: flags.signal });
    if (!(await servers.waitForNerith(url, READY_TIMEOUT_MS))) {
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

surviveLostOutput();

try {
  await start(process.env);
} catch (error) {
  console.error(errorMessage(error));
  process.exitCode = error instanceof RuntimeAlreadyRunningError ? error.exitCode : 1;
}
