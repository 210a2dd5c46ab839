// The life of one data home on this machine, whoever starts it: `npm start` for a browser, or the shell for its window.
import type { ChildProcess } from 'node:child_process';
import { rm } from 'node:fs/promises';
import { errorDetails } from '@corvask/base/error-code.ts';
import { currentProcessStartedAt } from '@corvask/base/process-identity.ts';
import { endAgentsOf } from '@corvask/base/started-for-home.ts';
import { acquireGuardianRuntime, type OwnershipLock } from '@corvask/guardian-runtime/home-ownership.ts';
import type { NerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import { resolveGuardianTradingMode, type GuardianTradingMode } from '@corvask/guardian-runtime/trading-mode.ts';
import { makeInterface } from './made-interface.ts';
import { serverPrograms } from './made-programs.ts';
import { portClaims } from './port-claims.ts';
import { selectPorts, webUrlOf, type SelectedPorts } from './ports.ts';
import { startRuntimeControl, type RuntimeControlOptions } from './runtime-control.ts';
import { serverChildren, type ServerChildren, type ServerChildrenOptions } from './server-children.ts';
import { toolSocketPath } from './server-environment.ts';
import { readConnectorServiceEnabled, ServerProcesses } from './server-processes.ts';
import { startServers } from './start-servers.ts';

export const READY_TIMEOUT_MS = 30_000;

/** How the owner's pages reach the runtime, and all that follows from it. */
export interface WebWay extends Pick<ServerChildrenOptions, 'output' | 'onRuntimeLine' | 'onRuntimeError' | 'onRuntimeMessage'> {
  transport: 'http' | 'ipc';
  /** What tells the servers of the system's proxy. */
  proxyEnv: () => Promise<Record<string, string>> | Record<string, string>;
  /** Comes back once the runtime answers, and fails when it doesn't. */
  untilReady: (started: StartedRuntime) => Promise<void>;
  /** Told when the runtime can't answer any more what it was asked. */
  onLostRequests?: (reason: string) => void;
}

export interface StartedRuntime {
  servers: ServerProcesses;
  ports: SelectedPorts;
  /** The runtime, while it runs. */
  runtime: () => ChildProcess | undefined;
}

export interface LocalSystemOptions extends Pick<RuntimeControlOptions, 'provider'> {
  home: string;
  launcherRoot: string;
  appHome: string;
  /** Where the servers may keep what is faster to read than to make. */
  cache: string;
  project: NerithProjectIdentity;
  env: NodeJS.ProcessEnv;
  /** The tools that came with this installation. */
  managedRuntime: Record<string, string>;
  /** As the home's lock names this process. */
  launcher: string;
  /** As the servers know it; the same name where none is given. */
  runtimeLauncher?: string;
  /** Whether a terminal looks at the system. */
  mode?: RuntimeControlOptions['mode'];
  web: WebWay;
  /** Hears what happens to the servers. */
  note?: (line: string) => void;
  /** Told when somebody else has taken the home from this process. */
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
  const { home, launcherRoot, appHome, cache, project, env, managedRuntime, launcher, web, note = console.log } = options;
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

  const url = (): string | undefined => (web.transport === 'http' && ports !== undefined ? webUrlOf(ports, env) : undefined);

  const now = () => ({ state, web: url(), components: servers?.states(), detail: servers?.detail() });

  /** Makes this process the home's only supervisor. */
  const own = ({ takeover = false } = {}): Promise<void> =>
    take(async () => {
      const { onOwnershipLost, provider, mode = 'foreground', onStopAsked: stop } = options;
      ownership = await acquireGuardianRuntime({ userDataHome: home, launcherRoot, launcher, takeover, onOwnershipLost });
      stopControl = await startRuntimeControl({ home, appHome, project, launcher, mode, provider, now, stop });
    });

  /** Fixes what the servers are started with. */
  const prepare = async (): Promise<{ trading: GuardianTradingMode; ports: SelectedPorts }> => {
    const trading = await resolveGuardianTradingMode(env, home);
    const isHttp = web.transport === 'http';
    const chosen = await take(() => selectPorts({ home, env, tradingMode: trading.mode, web: isHttp, claims }));
    ports = chosen;
    const [programOf, proxy] = await Promise.all([serverPrograms(appHome), web.proxyEnv(), makeInterface(appHome)]);
    children = serverChildren({
      ...web,
      programOf,
      shared: {
        env,
        ports: chosen,
        managedRuntime,
        proxy,
        webTransport: web.transport,
        launcher: options.runtimeLauncher ?? launcher,
        launcherRoot,
        guardianStartedAt: currentProcessStartedAt(),
        home,
        appHome,
        cache,
      },
    });
    return { trading, ports: chosen };
  };

  /** It looks after the home as well, and may have seen first that it is gone. */
  const runtimeEnded = async (wasReady: boolean): Promise<void> => {
    if ((await ownership?.isHeld()) !== false) options.onRuntimeExit(wasReady);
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
      log: note,
      onRuntimeExit: () => void runtimeEnded(state === 'running'),
    });
    servers = started;
    startServers(started, { home, env, mode, signal });
    runtime?.once('exit', () => web.onLostRequests?.('The local Nerith process exited before its IPC request completed.'));
    await web.untilReady({ servers: started, ports, runtime: () => (started.isRunning('nerith') ? runtime : undefined) });
    signal.throwIfAborted();
    state = 'running';
    const address = url();
    if (address !== undefined) void started.watchNerith(address);
    // The first start of a home may have brought the wish for chats over from an older one.
    if (readConnectorServiceEnabled(home) && !started.isRunning('connector')) await started.reconcileConnector(true);
    signal.throwIfAborted();
  };

  const pause = async (): Promise<void> => {
    state = 'stopping';
    period.abort(new SystemStoppedError());
    await servers?.stopAll();
    if (servers?.hasLeftAgents) await endAgentsOf(home);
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
      note(`[guardian] runtime lock release failed: ${errorDetails(error)}`);
    }
  };

  return {
    own,
    prepare,
    run,
    ports: (): Partial<SelectedPorts> => ports ?? {},
    /** Where a browser finds it. */
    url,
    /** The runtime, while it can be asked. */
    runtime: (): ChildProcess | undefined => runtime,
    isRunning: (): boolean => servers?.isRunning('nerith') ?? false,
    /** What the runtime said last on its error output. */
    lastLines: (): readonly string[] => children?.lastLines('nerith') ?? [],
    /** Rests while the window is at another system: others may have the home and the ports. */
    async suspend(): Promise<void> {
      web.onLostRequests?.('The desktop window is changing its backend connection.');
      await pause();
      note('[guardian] local services stopped; releasing local ownership');
      await release();
      note('[guardian] local ownership released');
    },
    async resume(): Promise<void> {
      if (isOver) throw new SystemStoppedError();
      period = new AbortController();
      await own();
      await prepare();
      await run();
    },
    /** Comes back when every process has ended, and lets none start again. The home stays this process's. */
    stop(): Promise<void> {
      isOver = true;
      return pause();
    },
    release,
  };
}
