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
import { toolSocketPath } from '@corvask/supervisor/server-environment.ts';
import { makeInterface } from '@corvask/supervisor/made-interface.ts';
import { serverPrograms } from '@corvask/supervisor/made-programs.ts';
import { portClaims } from '@corvask/supervisor/port-claims.ts';
import { selectPorts, type SelectedPorts } from '@corvask/supervisor/ports.ts';
import { startRuntimeControl } from '@corvask/supervisor/runtime-control.ts';
import { serverChildren, type ServerChildren } from '@corvask/supervisor/server-children.ts';
import { readConnectorServiceEnabled, READINESS_PATH, ServerProcesses } from '@corvask/supervisor/server-processes.ts';
import { startServers } from '@corvask/supervisor/start-servers.ts';
import { resolveChildProxyEnv } from './child-proxy.ts';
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
  /** The tools that came with this installation. */
  managedRuntime: Record<string, string>;
  /** As the home's lock names this shell. */
  launcher: string;
  provider: string;
  diagnostics: Pick<DesktopDiagnostics, 'write'>;
  /** Told when somebody else has taken the home from the running shell. */
  onOwnershipLost: (error: Error) => void;
  /** Told when the runtime ends without having been asked to. */
  onRuntimeExit: (wasReady: boolean) => void;
  /** A launcher wants it to end. */
  onStopAsked: () => void;
}

/** Thrown into a start that is no longer wanted. */
export class SystemStoppedError extends Error {
  override name = 'SystemStoppedError';
  constructor() {
    super('Brivora is closing.');
  }
}

export type LocalSystem = ReturnType<typeof localSystem>;

/** The steps come in this order: `own`, `prepare`, `run`; then `stop` and `release`, which may come at any moment before. */
export function localSystem(options: LocalSystemOptions) {
  const { home, launcherRoot, appHome, cache, project, env, managedRuntime, launcher, diagnostics } = options;
  let ownership: OwnershipLock | undefined;
  let stopControl: (() => Promise<void>) | undefined;
  const claims = portClaims();
  /** What is being taken at this moment: an end that comes meanwhile gives it back. */
  let taking: Promise<unknown> | undefined;
  let ports: SelectedPorts | undefined;
  let children: ServerChildren | undefined;
  let servers: ServerProcesses | undefined;
  let runtime: ChildProcess | undefined;
  let state: 'starting' | 'running' | 'stopping' = 'starting';
  /** Ends with the next pause. */
  let period = new AbortController();
  let isOver = false;

  const take = async <T>(step: () => Promise<T>): Promise<T> => {
    const { signal } = period;
    signal.throwIfAborted();
    const taken = step();
    taking = taken;
    const result = await taken;
    signal.throwIfAborted();
    return result;
  };

  /** Makes this process the home's only supervisor. */
  const own = ({ takeover = false } = {}): Promise<void> =>
    take(async () => {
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
    });

  /** Fixes what the servers are started with. */
  const prepare = async (): Promise<{ trading: GuardianTradingMode; ports: SelectedPorts }> => {
    const trading = await resolveGuardianTradingMode(env, home);
    const chosen = await take(() => selectPorts({ home, env, tradingMode: trading.mode, web: false, claims }));
    ports = chosen;
    const [programOf, proxy] = await Promise.all([serverPrograms(appHome), resolveChildProxyEnv(env), makeInterface(appHome)]);
    children = serverChildren({
      programOf,
      shared: {
        ports: chosen,
        managedRuntime,
        proxy,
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
    return { trading, ports: chosen };
  };

  /** Comes back once the runtime answers. */
  const run = async (): Promise<void> => {
    if (children === undefined || ports === undefined) throw new Error('The servers of this system have not been prepared.');
    const { spawn, lastLines } = children;
    const { signal } = period;
    const { mode } = await resolveGuardianTradingMode(env, home);
    signal.throwIfAborted(); // nobody would end what starts now
    state = 'starting';
    const started = new ServerProcesses({
      spawn: { ...spawn, nerith: () => (runtime = spawn.nerith()) },
      project: project.id,
      utaUrl: ports.utaUrl,
      connectorUrl: ports.connectorUrl,
      lastLines,
      // An installed application has no terminal that would show it.
      log(line) {
        console.log(line);
        diagnostics.write('guardian', line.replace('[guardian] ', ''));
      },
      onRuntimeExit: () => options.onRuntimeExit(state === 'running'),
    });
    servers = started;
    startServers(started, { home, env, mode, signal });
    console.log(`[guardian] Nerith pid=${runtime?.pid} web=ipc mcpPort=${ports.mcpPort ?? 'disabled'}`);
    runtime?.once('exit', () => cancelBrivoraWebRequests('The local Nerith process exited before its IPC request completed.'));
    await waitForNerithReady(() => (started.isRunning('nerith') ? runtime : undefined));
    signal.throwIfAborted();
    state = 'running';
    // The first start of a home may have brought the wish for chats over from an older one.
    if (readConnectorServiceEnabled(home) && !started.isRunning('connector')) await started.reconcileConnector(true);
    signal.throwIfAborted();
  };

  const pause = async (): Promise<void> => {
    state = 'stopping';
    period.abort(new SystemStoppedError());
    await servers?.stopAll();
    runtime = undefined;
    await rm(toolSocketPath(), { force: true }).catch(() => undefined); // a runtime that was killed leaves it
  };

  /** Lets go of the home. What fails is told, and holds up nothing. */
  const release = async (): Promise<void> => {
    await taking?.catch(() => undefined);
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
  };

  return {
    own,
    prepare,
    run,
    ports: (): Partial<SelectedPorts> => ports ?? {},
    /** The runtime, while it can be asked. */
    runtime: (): ChildProcess | undefined => runtime,
    isRunning: (): boolean => servers?.isRunning('nerith') ?? false,
    /** What the runtime said last on its error output. */
    lastLines: (): readonly string[] => children?.lastLines('nerith') ?? [],
    /** Rests while the window is at another system: others may have the home and the ports. */
    async suspend(): Promise<void> {
      cancelBrivoraWebRequests('The desktop window is changing its backend connection.');
      await pause();
      diagnostics.write('guardian', 'local services stopped; releasing local ownership');
      await release();
      diagnostics.write('guardian', 'local ownership released');
    },
    async resume(): Promise<void> {
      if (isOver) throw new SystemStoppedError();
      period = new AbortController();
      await own();
      await prepare();
      await run();
    },
    /** Comes back when every process has ended, and lets none start again. The home stays this shell's. */
    stop(): Promise<void> {
      isOver = true;
      return pause();
    },
    release,
  };
}

/**
 * Any answer below 500 shows that the runtime serves its pages. It is asked again before it has answered: what reaches it too early
 * is lost, and a slow machine takes its time.
 */
async function waitForNerithReady(runtime: () => ChildProcess | undefined): Promise<void> {
  const deadline = performance.now() + READY_TIMEOUT_MS;
  let isReady = false;
  const ask = async (child: ChildProcess) => {
    const response = await fetchNerithWebRequest(new Request(`app://brivora${READINESS_PATH}`), child, 1000).catch(() => undefined);
    isReady ||= response !== undefined && response.status < 500;
  };
  for (let child = runtime(); child !== undefined && performance.now() < deadline; child = runtime()) {
    await Promise.race([ask(child), delay(100)]);
    if (isReady) return;
    await delay(20); // an answer that came at once, and was none
  }
  if (runtime() === undefined) throw new Error('The local Nerith service exited before it was ready.');
  throw new Error(`Nerith did not become ready over the desktop message channel within ${READY_TIMEOUT_MS}ms`);
}
