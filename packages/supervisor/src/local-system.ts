// Runs one data home on this machine: for `npm start` with a browser, and for the desktop shell with its window.
import type { ChildProcess } from 'node:child_process';
import { ownerNotices } from '@corvask/base/owner-notices.ts';
import { errorDetails } from '@corvask/base/error-code.ts';
import { currentProcessStartedAt } from '@corvask/base/process-identity.ts';
import { endAgentsOf } from '@corvask/base/started-for-home.ts';
import { waitForEndingOwner } from '@corvask/guardian-runtime/existing-owner.ts';
import { acquireGuardianRuntime, type OwnershipLock } from '@corvask/guardian-runtime/home-ownership.ts';
import type { NerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import { withSocksBridges } from '@corvask/guardian-runtime/socks-bridge.ts';
import { resolveGuardianTradingMode, type GuardianTradingMode } from '@corvask/guardian-runtime/trading-mode.ts';
import { buildInterface } from './interface-build.ts';
import { serverPrograms } from './program-build.ts';
import { reopenPage, selectPorts, webUrlOf, type SelectedPorts } from './ports.ts';
import { startRuntimeControl, type RuntimeControlOptions } from './runtime-control.ts';
import { serverChildren, type ServerChildren, type ServerChildrenOptions } from './server-children.ts';
import { readConnectorServiceEnabled, ServerProcesses } from './server-processes.ts';
import { ServiceRevival } from './service-revival.ts';
import { SettingsHistory } from './settings-history.ts';
import { startServers } from './start-servers.ts';
import { openServerSockets, type ServerSockets } from './server-sockets.ts';

/**
 * A window opens only once the runtime answers, so the owner has to be told of a start that hangs. A page is there all the time, and nobody may
 * be there to start Brivora again: without a window, a runtime is waited for as long as it lives.
 */
const WINDOW_TIMEOUT_MS = 180_000;
/** A runtime that has died so often within an hour is not started again. */
const MAX_DEATHS = 5;

/** How the owner's pages reach the runtime: over HTTP from a browser, or over IPC from a window. */
export interface PageConnectionOptions extends Pick<ServerChildrenOptions, 'output' | 'onRuntimeError' | 'onRuntimeMessage'> {
  transport: 'http' | 'ipc';
  /** The variables that name the proxy of the operating system to the servers. */
  proxyEnv: () => Promise<Record<string, string | undefined>> | Record<string, string | undefined>;
  /** Called when requests to the runtime are lost, since it has ended. */
  onLostRequests?: (reason: string) => void;
}

interface LocalSystemOptions extends Pick<RuntimeControlOptions, 'provider'> {
  home: string;
  launcherRoot: string;
  appHome: string;
  /** A directory for compiled code and other data that the servers can make again. */
  cache: string;
  project: NerithProjectIdentity;
  env: NodeJS.ProcessEnv;
  /** The tools that came with this installation. */
  managedRuntime: Record<string, string>;
  /** As the home's lock names this process. */
  launcher: string;
  /** The launcher as the servers know it; `launcher` by default. */
  runtimeLauncher?: string;
  /** Whether a terminal looks at the system. */
  mode?: RuntimeControlOptions['mode'];
  web: PageConnectionOptions;
  /** Takes what happens to the servers: sentences for the owner, and lines that begin with "[guardian]" for the log. */
  note?: (line: string) => void;
  /** Called when another process has taken the home over, or its directory is gone. */
  onOwnershipLost: (error: Error) => void;
  /**
   * Called when the runtime ends without having been asked to. Without a window, whose pages end with it, one that has been ready is first
   * started again: the owner may be far away.
   */
  onRuntimeExit: (wasReady: boolean) => void;
  /** Called when a launcher asks this system to stop. */
  onStopRequest: () => void;
}

/** The failure of a start during which the system was stopped. */
export class SystemStoppedError extends Error {
  override name = 'SystemStoppedError';
  constructor() {
    super('Brivora is closing.');
  }
}

export type LocalSystem = ReturnType<typeof localSystem>;

/** The steps come in this order: `acquireHome`, `prepare`, `run`; then `stop` and `release`, which may come at any moment before. */
export function localSystem(options: LocalSystemOptions) {
  const { home, launcherRoot, appHome, cache, project, env, managedRuntime, launcher, web, note = console.log } = options;
  let ownership: OwnershipLock | undefined;
  /** The step that acquires the home or its ports just now: `release` waits for it, and gives them back. */
  let acquisition: Promise<unknown> | undefined;
  /** Gives back what was acquired, the last first. */
  let acquired = new AsyncDisposableStack();
  let prepared: { ports: SelectedPorts; sockets: ServerSockets; children: ServerChildren } | undefined;
  let servers: ServerProcesses | undefined;
  let runtime: ChildProcess | undefined;
  let settings: SettingsHistory | undefined;
  let state: 'starting' | 'running' | 'stopping' = 'starting';
  /** What the start is doing. */
  let startStep = '';
  /** Whether the runtime has answered since the servers were started. */
  let nerithBecameReady = false;
  /** Aborted when the servers are stopped; a resumed system gets a new one. */
  let period = new AbortController();
  let isOver = false;

  const runStartStep = async <T>(step: () => Promise<T>): Promise<T> => {
    const { signal } = period;
    signal.throwIfAborted();
    const running = step();
    acquisition = running;
    const result = await running;
    signal.throwIfAborted();
    return result;
  };

  const url = (): string | undefined => (web.transport === 'http' && prepared !== undefined ? webUrlOf(prepared.ports, env) : undefined);

  const status = () => ({ state, web: url(), components: servers?.states(), detail: servers?.detail() });

  /** Whoever looks at the log, or opens the page, finds what a slow start is waiting for. */
  const tellStep = (doing: string): void => {
    if (doing !== startStep) note(`${doing} ...`);
    startStep = doing;
  };
  const tellMaking = () => tellStep('Making the programs of this version');

  /** Makes this process the home's only supervisor. */
  const acquireHome = ({ takeover = false } = {}): Promise<void> =>
    runStartStep(async () => {
      const { onOwnershipLost, provider, mode = 'foreground', onStopRequest: stop } = options;
      await waitForEndingOwner({ userDataHome: home, launcherRoot }, period.signal);
      ownership = await acquireGuardianRuntime({ userDataHome: home, launcherRoot, launcher, takeover, onOwnershipLost });
      acquired.defer(ownership.release);
      acquired.defer(await startRuntimeControl({ home, appHome, project, launcher, mode, provider, status, stop }));
    });

  /** Selects the ports and builds the programs that `run` starts the servers with. */
  const prepare = async (): Promise<{ trading: GuardianTradingMode; ports: SelectedPorts; toolSocket: string }> => {
    const trading = await resolveGuardianTradingMode(env, home);
    const { ports, sockets, proxy } = await runStartStep(async () => {
      const selected = await selectPorts({
        home,
        env,
        web: web.transport === 'http',
        step: () => startStep,
        log: note,
        signal: period.signal,
      });
      acquired.defer(() => void selected.page?.close());
      const opened = await openServerSockets(home);
      acquired.defer(opened.release);
      const bridges = await withSocksBridges(await web.proxyEnv());
      acquired.defer(bridges.close);
      return { ports: selected, sockets: opened.sockets, proxy: bridges.env };
    });
    const programOf = await serverPrograms(appHome, tellMaking);
    await buildInterface(appHome, tellMaking); // at the same time, both would take 400 MB of a small computer
    const children = serverChildren({
      ...web,
      programOf,
      shared: {
        env,
        ports,
        sockets,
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
    prepared = { ports, sockets, children };
    return { trading, ports, toolSocket: sockets.tools.path };
  };

  const tellOwner = (text: string): void => {
    note(text);
    void ownerNotices(home).tell(text);
  };

  const revival = new ServiceRevival({
    title: 'Brivora',
    loss: 'What agents were doing then was cut off.',
    start: () => void reviveRuntime(),
    log: note,
    tellOwner,
    limit: { deaths: MAX_DEATHS, onReached: () => options.onRuntimeExit(true) },
  });

  /** The runtime watches the locks of the home too, and ends when they are lost: that is no exit to report. */
  const handleRuntimeExit = async (): Promise<void> => {
    const { signal } = period;
    if ((await ownership?.isOurs()) === false) return;
    // One that ends cleanly was told to, as by the owner's own hand.
    if (web.transport === 'ipc' || !nerithBecameReady || !servers?.mayHaveLeftAgents) {
      options.onRuntimeExit(nerithBecameReady);
      return;
    }
    state = 'starting';
    await endAgentsOf(home, launcherRoot);
    if (prepared !== undefined) await reopenPage(prepared.ports, env, { step: () => startStep, log: note, signal });
    if (!signal.aborted) revival.onDeath();
  };

  /** The other servers have gone on meanwhile, with the orders that wait for the owner. */
  const reviveRuntime = async (): Promise<void> => {
    const { signal } = period;
    if (servers === undefined || signal.aborted) return;
    revival.onStart();
    runtime = servers.start('nerith');
    if (!(await servers.waitFor('nerith', Infinity)) || signal.aborted) return;
    state = 'running';
    revival.onReady();
    void servers.watchNerith();
  };

  /** Comes back once the runtime answers. */
  const run = async (): Promise<void> => {
    if (prepared === undefined) throw new Error('The servers of this system have not been prepared.');
    const { ports, sockets, children } = prepared;
    const { spawn, lastLines } = children;
    const { signal } = period;
    const { mode } = await resolveGuardianTradingMode(env, home);
    settings = await SettingsHistory.open(home);
    signal.throwIfAborted(); // servers started now would not be stopped
    state = 'starting';
    nerithBecameReady = false;
    tellStep('Opening your data');
    const started = new ServerProcesses({
      spawn,
      uta: { baseUrl: ports.utaUrl, project: project.id, socket: sockets.uta },
      connector: { baseUrl: ports.connectorUrl, project: project.id, socket: sockets.connector },
      nerith: { baseUrl: url() ?? 'http://127.0.0.1', project: project.id, socket: sockets.tools },
      lastLines,
      log: note,
      tellOwner,
      onRuntimeAnswer: () => ports.page?.close(), // both have listened until now
      onRuntimeExit: () => void handleRuntimeExit().catch((error: unknown) => note(`[guardian] ${errorDetails(error)}`)),
    });
    servers = started;
    runtime = startServers(started, { home, env, mode, signal });
    runtime.once('exit', () => web.onLostRequests?.('The local Nerith process exited before its IPC request completed.'));
    const isReady = await started.waitFor('nerith', web.transport === 'ipc' ? WINDOW_TIMEOUT_MS : Infinity);
    signal.throwIfAborted();
    if (!isReady && !started.isRunning('nerith')) throw new Error('The local Nerith service exited before it was ready.');
    if (!isReady) throw new Error(`Brivora has not answered for ${WINDOW_TIMEOUT_MS / 60_000} minutes. Start it again.`);
    await settings.watch();
    state = 'running';
    nerithBecameReady = true;
    void started.watchNerith();
    // The first start of a home may have brought the wish for chats over from an older one.
    if (readConnectorServiceEnabled(home) && !started.isRunning('connector')) await started.reconcileConnector(true);
    signal.throwIfAborted();
  };

  const stopServers = async (): Promise<void> => {
    state = 'stopping';
    period.abort(new SystemStoppedError());
    revival.stop();
    await servers?.stopAll();
    await settings?.close();
    if (servers?.mayHaveLeftAgents) await endAgentsOf(home, launcherRoot);
    runtime = undefined;
  };

  /** Releases the home and its ports. A failure is only logged. */
  const release = async (): Promise<void> => {
    await acquisition?.catch(() => undefined);
    const released = acquired;
    acquired = new AsyncDisposableStack(); // for a system that is resumed
    await released.disposeAsync().catch((error: unknown) => note(`[guardian] runtime lock release failed: ${errorDetails(error)}`));
  };

  return {
    acquireHome,
    prepare,
    run,
    ports: (): Partial<SelectedPorts> => prepared?.ports ?? {},
    /** Where a browser finds it. */
    url,
    /** The runtime, while it can be asked. */
    runtime: (): ChildProcess | undefined => runtime,
    isRunning: (): boolean => servers?.isRunning('nerith') ?? false,
    /** What the runtime said last on its error output. */
    lastLines: (): readonly string[] => prepared?.children.lastLines('nerith') ?? [],
    /** Rests while the window is at another system: others may have the home and the ports. */
    async suspend(): Promise<void> {
      web.onLostRequests?.('The desktop window is changing its backend connection.');
      await stopServers();
      note('[guardian] local services stopped; releasing local ownership');
      await release();
      note('[guardian] local ownership released');
    },
    async resume(): Promise<void> {
      if (isOver) throw new SystemStoppedError();
      period = new AbortController();
      await acquireHome();
      await prepare();
      await run();
    },
    /** Comes back when every process has ended, and lets none start again. The home stays this process's. */
    stop(): Promise<void> {
      isOver = true;
      return stopServers();
    },
    release,
  };
}
