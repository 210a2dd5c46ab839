// The system that the shell itself runs: it owns a data home, and its servers are this process's children.
import type { ChildProcess } from 'node:child_process';
import { rm } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { errorDetails } from '@corvask/base/error-code.ts';
import { DESKTOP_LAUNCHER } from '@corvask/base/launch-profile.ts';
import { currentProcessStartedAt } from '@corvask/base/process-identity.ts';
import { acquireGuardianRuntime, type OwnershipLock } from '@corvask/guardian-runtime/home-ownership.ts';
import type { NerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import { resolveGuardianTradingMode, type GuardianTradingMode } from '@corvask/guardian-runtime/trading-mode.ts';
import { toolSocketPath, type SharedEnvironment } from '@corvask/supervisor/child-environment.ts';
import { makeInterface } from '@corvask/supervisor/made-interface.ts';
import { serverPrograms } from '@corvask/supervisor/made-programs.ts';
import { portClaims } from '@corvask/supervisor/port-claims.ts';
import { selectPorts, type SelectedPorts } from '@corvask/supervisor/ports.ts';
import { startRuntimeControl } from '@corvask/supervisor/runtime-control.ts';
import { serverChildren, type ServerChildren } from '@corvask/supervisor/server-children.ts';
import { readConnectorServiceEnabled, ServerProcesses } from '@corvask/supervisor/server-processes.ts';
import { startServers } from '@corvask/supervisor/start-servers.ts';
import type { DesktopDiagnostics } from './desktop-diagnostics.ts';
import { handleBrivoraIpcMessage } from './runtime-messages.ts';
import { cancelBrivoraWebRequests, fetchNerithWebRequest } from './web-channel.ts';

const READY_TIMEOUT_MS = 30_000;

export interface LocalSystemOptions {
  home: string;
  launcherRoot: string;
  appHome: string;
  /** Where the servers may keep what is faster to read than to make. */
  cache: string;
  project: NerithProjectIdentity;
  env: NodeJS.ProcessEnv;
  /** As the home's lock names this shell. */
  launcher: string;
  provider: string;
  diagnostics: DesktopDiagnostics;
  /** Told when somebody else has taken the home from the running shell. */
  onOwnershipLost: (error: Error) => void;
  /** Told when the runtime ends without having been asked to, with what it said last. */
  onRuntimeExit: (message: string, wasReady: boolean, lastLines: readonly string[]) => void;
  /** A launcher wants it to end. */
  onStopAsked: () => void;
}

export type LocalSystem = ReturnType<typeof localSystem>;

export function localSystem(options: LocalSystemOptions) {
  const { home, launcherRoot, appHome, cache, project, env, launcher, diagnostics } = options;
  let ownership: OwnershipLock | undefined;
  /** While the home is being taken; an end that comes meanwhile must give it back. */
  let owning: Promise<void> | undefined;
  const claims = portClaims();
  let stopControl: (() => Promise<void>) | undefined;
  let servers: ServerProcesses | undefined;
  let runtime: ChildProcess | undefined;
  let children: ServerChildren | undefined;
  let urls = { utaUrl: '', connectorUrl: '' };
  /** Ends with the time that the home is this shell's, or when the servers stop. */
  let period = new AbortController();
  let state: 'starting' | 'running' | 'stopping' = 'starting';

  const own = async (takeover: boolean) => {
    const { onOwnershipLost } = options;
    ownership = await acquireGuardianRuntime({ userDataHome: home, launcherRoot, launcher, takeover, onOwnershipLost });
    stopControl = await startRuntimeControl({
      home,
      appHome,
      project,
      launcher,
      mode: 'foreground',
      provider: { kind: options.provider },
      now: () => ({ state, components: servers?.states() }),
      stop: options.onStopAsked,
    });
  };

  const run = async () => {
    if (children === undefined) throw new Error('The servers of this system have not been prepared.');
    const { spawn, lastLines } = children;
    const { signal } = period;
    const { mode } = await resolveGuardianTradingMode(env, home);
    if (signal.aborted) throw new Error('The servers were stopped while they were to start.'); // nobody would end them
    state = 'starting';
    const started = new ServerProcesses({
      spawn: { ...spawn, nerith: () => (runtime = spawn.nerith()) },
      project: project.id,
      ...urls,
      lastLines,
      onRuntimeExit: (message) => options.onRuntimeExit(message, state === 'running', lastLines('nerith')),
    });
    servers = started;
    startServers(started, { home, env, mode, signal });
    runtime?.once('exit', () => cancelBrivoraWebRequests('The local Nerith process exited before its IPC request completed.'));
    await waitForNerithReady(() => (started.isRunning('nerith') ? runtime : undefined));
    state = 'running';
    // The first start of a home may have brought the wish for chats over from an older one.
    if (readConnectorServiceEnabled(home) && !started.isRunning('connector')) await started.reconcileConnector(true);
  };

  return {
    /** Makes this process the home's only supervisor. */
    own({ takeover = false } = {}): Promise<void> {
      period = new AbortController();
      owning = own(takeover);
      return owning;
    },
    /** Fixes what the servers are started with. After a pause others may have the ports. */
    async prepare(
      shared: Pick<SharedEnvironment, 'managedRuntime' | 'proxy'>,
    ): Promise<{ trading: GuardianTradingMode; ports: SelectedPorts }> {
      const trading = await resolveGuardianTradingMode(env, home);
      const ports = await selectPorts({ home, env, tradingMode: trading.mode, web: false, claims });
      urls = ports;
      const [programOf] = await Promise.all([serverPrograms(appHome), makeInterface(appHome)]);
      children = serverChildren({
        programOf,
        shared: {
          ...shared,
          ports,
          // The shell's executable runs a script instead of opening another window.
          env: { ...env, ELECTRON_RUN_AS_NODE: '1' },
          webTransport: 'ipc',
          launcher: DESKTOP_LAUNCHER,
          launcherRoot,
          guardianStartedAt: currentProcessStartedAt(),
          home,
          appHome,
          cache,
        },
        onRuntimeError: (line) => diagnostics.write('nerith:stderr', line),
        onRuntimeMessage: handleBrivoraIpcMessage,
      });
      return { trading, ports };
    },
    /** Comes back once the runtime answers. */
    run,
    /** The runtime, while it can be asked. */
    runtime: (): ChildProcess | undefined => runtime,
    isRunning: (): boolean => servers?.isRunning('nerith') ?? false,
    /** Comes back when every process has ended; the home stays this shell's. */
    async stop(): Promise<void> {
      state = 'stopping';
      period.abort();
      await servers?.stopAll();
      runtime = undefined;
      await rm(toolSocketPath(), { force: true }).catch(() => undefined); // a runtime that was killed leaves it
    },
    /** Lets go of the home. What fails is told, and holds up nothing. */
    async release(): Promise<void> {
      await owning?.catch(() => undefined);
      const held = { ownership, stopControl };
      ownership = stopControl = undefined;
      try {
        await claims.release();
        await held.stopControl?.();
        await held.ownership?.release();
      } catch (error) {
        console.error('[guardian] runtime lock release failed:', error);
        diagnostics.write('guardian', `runtime lock release failed: ${errorDetails(error)}`);
      }
    },
  };
}

/** Any answer below 500 shows that the runtime serves its pages. */
async function waitForNerithReady(runtime: () => ChildProcess | undefined): Promise<void> {
  const deadline = performance.now() + READY_TIMEOUT_MS;
  for (let child = runtime(); child !== undefined && performance.now() < deadline; child = runtime()) {
    const request = new Request('app://brivora/api/version');
    const response = await fetchNerithWebRequest(request, child, 1000).catch(() => undefined);
    if (response !== undefined && response.status < 500) return;
    await delay(200);
  }
  throw new Error(`Nerith did not become ready over the desktop message channel within ${READY_TIMEOUT_MS}ms`);
}
