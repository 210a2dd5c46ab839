// The web applications of workspaces: each runs as a process of its own while it is open, on ports that only the runtime knows.
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type AddressInfo } from 'node:net';
import type { Readable } from 'node:stream';
import { pause, type Clock } from '@corvask/base/clock.ts';
import { CodedError, errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { redact } from '@corvask/base/redact.ts';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { growingLimit } from '@corvask/base/time-limit.ts';
import { inQueue } from '@corvask/base/write-queue.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import { buildSpawnEnv } from '../launch/agent-environment.ts';
import { assertShellSafe, resolveLaunchCommand } from '../launch/launch-command.ts';
import type { WorkspaceOperationGuard } from '../lifecycle/operation-guard.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../lifecycle/workspace-registry.ts';
import { sessionProcessStop } from '../sessions/process-stop.ts';
import { readHarnessManifest, type HarnessCapability, type HarnessManifest } from './harness-manifest.ts';

/**
 * Free ports are looked for on the same address that the programs are told to use and that
 * requests go to.
 */
const HOST = '127.0.0.1';
/**
 * For the whole wait, not for one request.
 */
const READY_MS = 60_000;
const PAUSE_MS = 250;
const STOP_GRACE_MS = 4000;
/**
 * The most that a snapshot shows. Twice as much is kept, so that redaction sees what stands before
 * the cut.
 */
const LOG_CHARS = 65_536;

class HarnessSurfaceError extends CodedError<'workspace_not_found' | 'workspace_busy' | 'capability_not_found'> {
  override name = 'HarnessSurfaceError';
}

/**
 * One start of a surface, changed in place as it proceeds. It goes from starting to ready or
 * failed, and a stop takes it through stopping to stopped. A later start puts a new record in its
 * place, so callbacks of the old process still write to the old one.
 */
interface HarnessSurfaceRuntime {
  workspaceId: string;
  capability: string;
  manifest: HarnessManifest;
  /** The number of this start, over all surfaces. */
  generation: number;
  /** The host name that leads to this start alone. */
  routeHost: string;
  entryPort: number;
  ports: readonly number[];
  phase: 'starting' | 'ready' | 'stopping' | 'stopped' | 'failed';
  startedAt: string;
  readyAt?: string;
  error?: string;
  /**
   * Raw text, with ports and perhaps secrets in it. It leaves through redactedLogs.
   */
  output: string;
  /** Ends the process with all that it started. */
  terminate: () => Promise<void>;
}

/**
 * Most fields are optional because a surface that was not started yet has no manifest and no
 * times.
 */
export interface HarnessSurfaceSnapshot extends Partial<
  Pick<HarnessSurfaceRuntime, 'generation' | 'startedAt' | 'readyAt' | 'error'> & { manifestVersion: number; harnessVersion: string }
> {
  workspaceId: string;
  capability: string;
  phase: HarnessSurfaceRuntime['phase'];
  /** Only while it is ready. */
  routeHost?: string;
  logs: string;
}

/** Where a surface that is ready listens. */
export interface SurfaceTarget {
  host: string;
  port: number;
}

/** Finds the surface that a request is for. */
export interface SurfaceLookup {
  harnessSurfaces: { resolveHost(host: string | undefined): SurfaceTarget | null };
}

export interface HarnessSurfaceOptions {
  registry: Pick<WorkspaceRegistry, 'get'>;
  operationGuard: Pick<WorkspaceOperationGuard, 'acquireForStart' | 'current'>;
  /** The runtime's own environment. */
  env: NodeJS.ProcessEnv;
  log: Pick<StructuredLogger, 'info' | 'warn'>;
  clock: Clock;
}

export class HarnessSurfaceManager {
  readonly #options: HarnessSurfaceOptions;
  /** The last start of each. */
  readonly #surfaces = new Map<string, HarnessSurfaceRuntime>();
  #generation = 0;
  /**
   * Stays true once set. A start checks it twice, as it may change while the start waits.
   */
  #disposed = false;

  constructor(options: HarnessSurfaceOptions) {
    this.#options = options;
  }

  /** Does nothing for a surface that runs or is starting. A failure of its program shows in the view, not as an error. */
  start(workspaceId: string, capability: string): Promise<HarnessSurfaceSnapshot> {
    return this.#inTurn(workspaceId, capability, () => this.#start(workspaceId, capability));
  }

  restart(workspaceId: string, capability: string): Promise<HarnessSurfaceSnapshot> {
    // Stop and start share one turn, so no other call for this surface gets between them.
    return this.#inTurn(workspaceId, capability, async () => {
      await this.#stopRuntime(this.#surfaces.get(keyOf(workspaceId, capability)));
      await this.#start(workspaceId, capability);
    });
  }

  stop(workspaceId: string, capability: string): Promise<HarnessSurfaceSnapshot> {
    return this.#inTurn(workspaceId, capability, () => this.#stopRuntime(this.#surfaces.get(keyOf(workspaceId, capability))));
  }

  async stopWorkspace(id: string): Promise<void> {
    // Surfaces that have already stopped are in the list too; for them the stop returns at once.
    await Promise.all(this.#surfacesOf(id).map(({ workspaceId, capability }) => this.stop(workspaceId, capability)));
  }

  /** Nothing starts any more. */
  async dispose(): Promise<void> {
    // Must come before the list is read. A start that is still waiting then meets the flag, and
    // one past its last check is already in the map.
    this.#disposed = true;
    await Promise.all([...this.#surfaces.values()].map((surface) => this.#stopRuntime(surface)));
  }

  /** The names of the surfaces that a workspace brings along. */
  async capabilities(workspaceId: string): Promise<string[]> {
    const { capabilities } = await readHarnessManifest(this.#workspace(workspaceId).dir).catch((error: unknown) => {
      // A workspace without the file simply has no surfaces. An invalid file or an unknown
      // workspace is still an error.
      if (errorCode(error) === 'missing') return { capabilities: {} };
      throw error;
    });
    return Object.keys(capabilities);
  }

  snapshot(workspaceId: string, capability: string): HarnessSurfaceSnapshot {
    const surface = this.#surfaces.get(keyOf(workspaceId, capability));
    // A real start has at least generation 1, so 0 means that there has been none.
    if (surface === undefined) return { workspaceId, capability, phase: 'stopped', generation: 0, logs: '' };
    // The manifest is the one read at the start, so the version fits the running program even if
    // the file has changed since.
    const { manifest, phase, generation, routeHost, startedAt, readyAt, error } = surface;
    return {
      workspaceId,
      capability,
      manifestVersion: manifest.manifestVersion,
      harnessVersion: manifest.version,
      phase,
      generation,
      ...(phase === 'ready' && { routeHost }),
      startedAt,
      ...(readyAt !== undefined && { readyAt }),
      ...(error !== undefined && { error }),
      logs: redactedLogs(surface),
    };
  }

  hasRunningSurface(id: string): boolean {
    // A surface that is stopping counts, since its process may still be alive.
    return this.#surfacesOf(id).some(({ phase }) => phase === 'starting' || phase === 'ready' || phase === 'stopping');
  }

  /** Where to find the ready surface that a Host header names. */
  resolveHost(header: string | undefined): (SurfaceTarget & { generation: number }) | null {
    // Turns " BV-SURFACE-0A.LOCALHOST:47331" into "bv-surface-0a.localhost". Without a header the
    // result is undefined, which equals no route host.
    const host = header?.trim().toLowerCase().replace(/:\d+$/, '');
    const surface = [...this.#surfaces.values()].find(({ routeHost, phase }) => phase === 'ready' && routeHost === host);
    return surface === undefined ? null : { host: HOST, port: surface.entryPort, generation: surface.generation };
  }

  #workspace(id: string): WorkspaceMeta {
    const workspace = this.#options.registry.get(id);
    if (workspace === undefined) throw new HarnessSurfaceError('workspace_not_found', `workspace not found: ${id}`);
    return workspace;
  }

  #surfacesOf(id: string): HarnessSurfaceRuntime[] {
    return [...this.#surfaces.values()].filter(({ workspaceId }) => workspaceId === id);
  }

  #inTurn(workspaceId: string, capability: string, task: () => Promise<void>): Promise<HarnessSurfaceSnapshot> {
    // The queue is named after the surface, so different surfaces don't wait for each other. The
    // snapshot is taken within the turn and shows what this task has left.
    return inQueue(`harness surface ${keyOf(workspaceId, capability)}`, async () => {
      await task();
      return this.snapshot(workspaceId, capability);
    });
  }

  async #start(workspaceId: string, capability: string): Promise<void> {
    this.#refuseWhenDisposed();
    const earlier = this.#surfaces.get(keyOf(workspaceId, capability));
    // Makes a repeated start harmless: the caller gets the snapshot of the start that is under
    // way.
    if (earlier?.phase === 'starting' || earlier?.phase === 'ready') return;
    // What is left here has failed or stopped. A failure doesn't wait for its clean-up, so this
    // does before a new process comes.
    await this.#stopRuntime(earlier);
    const { operationGuard } = this.#options;
    // Held until this method returns, so it covers reading the manifest and starting the process,
    // but not the wait for readiness.
    using lease = await operationGuard.acquireForStart(workspaceId, 'surface-start');
    if (lease === null) {
      throw new HarnessSurfaceError('workspace_busy', `The workspace is busy with ${operationGuard.current(workspaceId)}. Try again soon.`);
    }
    await this.#startProcess(workspaceId, capability);
  }

  /** Starts the process. The surface is ready later, as its `phase` tells. */
  async #startProcess(workspaceId: string, capability: string): Promise<void> {
    const workspace = this.#workspace(workspaceId);
    const manifest = await readHarnessManifest(workspace.dir);
    // Only names that the manifest itself declares count, not those that every object inherits,
    // such as toString.
    const declared = Object.hasOwn(manifest.capabilities, capability) ? manifest.capabilities[capability] : undefined;
    if (declared === undefined) throw new HarnessSurfaceError('capability_not_found', `Harness capability not found: ${capability}`);
    const ports = await freePorts(declared.ports);
    // From here to the spawn nothing is awaited. A dispose therefore either comes before this
    // check or finds the surface in the map with its process.
    this.#refuseWhenDisposed();
    this.#generation += 1;
    // The route host is made of 12 random bytes, written as 24 hex digits, and is new with each
    // start. The manifest's check ensures that the entry port is among the ports.
    const surface: HarnessSurfaceRuntime = {
      workspaceId,
      capability,
      manifest,
      generation: this.#generation,
      routeHost: `bv-surface-${randomBytes(12).toString('hex')}.localhost`,
      entryPort: ports[declared.entryPort] ?? 0,
      ports: Object.values(ports),
      phase: 'starting',
      startedAt: new Date(this.#options.clock.now()).toISOString(),
      output: '',
      // Stands in until there is a process, so that a failure before then can be cleaned up in the
      // same way.
      terminate: async () => undefined,
    };
    // Recorded before the spawn, so that a failure there can be seen in the snapshot. Errors
    // further up reject the start and leave no record of it.
    this.#surfaces.set(keyOf(workspaceId, capability), surface);
    try {
      this.#spawn(surface, workspace, declared, ports);
    } catch (error) {
      this.#fail(surface, errorMessage(error));
      return;
    }
    // Not awaited, so the start returns while the surface is starting, and a stop can have its
    // turn during the wait.
    void this.#waitForReady(surface, declared.readinessPath);
  }

  #refuseWhenDisposed(): void {
    if (this.#disposed) throw new Error('Harness surface manager is shutting down');
  }

  #spawn(surface: HarnessSurfaceRuntime, { dir: cwd }: WorkspaceMeta, { command }: HarnessCapability, ports: Record<string, number>): void {
    const { workspaceId, capability, generation, routeHost } = surface;
    // The ports go over as JSON by name, such as {"web":41234}, and the program has to listen on
    // those numbers.
    const harnessVariables = {
      HARNESS_CAPABILITY: capability,
      HARNESS_HOST: HOST,
      HARNESS_PORTS: JSON.stringify(ports),
      HARNESS_NO_OPEN: '1',
      // Comes with each request of the owner's page. Any user of the machine can ask at the port.
      HARNESS_PAGE_HOST: routeHost,
    };
    const env = buildSpawnEnv(this.#options.env, harnessVariables, cwd);
    // Resolved with the same environment and directory that the process gets, so both see the same
    // search path.
    const launch = resolveLaunchCommand(command, { env, cwd });
    assertShellSafe(launch);
    const [program = '', ...args] = launch.argv;
    // Leaves out the arguments and the port numbers; the program and the names of the ports are
    // enough for the log.
    const facts = { workspaceId, capability, generation, command: command[0], launchMode: launch.mode, portNames: Object.keys(ports) };
    this.#options.log.info('harness_surface.starting', facts);
    const child = spawnChild(program, args, {
      cwd,
      env,
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: process.platform !== 'win32', // so that its children are found after it has ended
    });
    // Without a process id the program did not start. The error event follows, and there is
    // nothing to end.
    if (child.pid !== undefined) surface.terminate = sessionProcessStop(child.pid, STOP_GRACE_MS);
    const appendLog = (text: string) => {
      // Keeps the last 131,072 characters, so a talkative program cannot fill the memory.
      surface.output = (surface.output + text).slice(-2 * LOG_CHARS);
    };
    // Decoding in the stream keeps a character whole when its bytes arrive in two chunks. Both
    // streams share one text, in order of arrival.
    for (const stream of [child.stdout, child.stderr] as (Readable | undefined)[]) stream?.setEncoding('utf8').on('data', appendLog);
    // A program that does not exist is reported here, after the spawn has returned, and so not by
    // the catch around it.
    child.on('error', (error) => {
      appendLog(`${error.message}\n`);
      this.#fail(surface, `Could not start ${command[0]}`);
    });
    // Exit code 0 is a failure too, as a surface should run until it is stopped. The exit event is
    // used because close would wait for children that still hold the output open.
    child.on('exit', (code, signal) => {
      this.#fail(surface, `Studio stopped before it was closed (${signal === null ? `exit ${code ?? 'unknown'}` : `signal ${signal}`})`);
    });
  }

  async #waitForReady(surface: HarnessSurfaceRuntime, path: string): Promise<void> {
    const { clock, log } = this.#options;
    const deadline = clock.elapsed() + READY_MS;
    const nextLimit = growingLimit(() => deadline - clock.elapsed());
    // Ends early when the program exits or a stop comes in.
    while (surface.phase === 'starting' && clock.elapsed() < deadline) {
      const isReady = await fetch(`http://${HOST}:${surface.entryPort}${path}`, { signal: nextLimit() }).then(
        async ({ ok, body }) => {
          // Only the status matters. An unread body could keep the connection open.
          await body?.cancel();
          return ok;
        },
        () => false,
      );
      // A stop may have come during the request. Without this second look a stopped surface would
      // turn ready again.
      if (isReady && this.#isStarting(surface)) {
        surface.phase = 'ready';
        surface.readyAt = new Date(clock.now()).toISOString();
        log.info('harness_surface.ready', logFields(surface));
      } else {
        // At first the program usually isn't listening yet, so a refused connection just means
        // another try.
        await pause(PAUSE_MS, clock);
      }
    }
    // The loop also ends after success, a failure or a stop. What still is starting has run out of
    // time.
    if (!this.#isStarting(surface)) return;
    this.#fail(surface, `Studio readiness timed out after ${READY_MS / 1000} seconds`);
  }

  /** A function, since the phase may have changed during an `await`. */
  #isStarting({ phase }: HarnessSurfaceRuntime): boolean {
    return phase === 'starting';
  }

  /** Also ends what the program has left running. A surface that is being stopped, or has ended, keeps its phase. */
  #fail(surface: HarnessSurfaceRuntime, error: string): void {
    // The first reason wins. After a timeout the process is ended and its exit arrives here as
    // well, but must not replace the message.
    if (surface.phase !== 'starting' && surface.phase !== 'ready') return;
    surface.phase = 'failed';
    surface.error = error;
    this.#options.log.warn('harness_surface.failed', { ...logFields(surface), error });
    // Called from event handlers, which cannot wait. Errors of the clean-up go to the surface's
    // output.
    void this.#stopChildOnce(surface);
  }

  async #stopRuntime(surface: HarnessSurfaceRuntime | undefined): Promise<void> {
    if (surface === undefined || surface.phase === 'stopped') return;
    // Set before the process is ended, so that its exit is not taken for a failure and a late
    // answer does not make it ready.
    surface.phase = 'stopping';
    await this.#stopChildOnce(surface);
    surface.phase = 'stopped';
    // The logs and the generation stay and can be read until the next start.
    delete surface.error;
    this.#options.log.info('harness_surface.stopped', logFields(surface));
  }

  async #stopChildOnce(surface: HarnessSurfaceRuntime): Promise<void> {
    // Written to the output and not thrown, so that one surface cannot cut short the wait for the
    // others in dispose.
    await surface.terminate().catch((error: unknown) => {
      surface.output += `Brivora cleanup: ${errorMessage(error)}\n`;
    });
  }
}

/**
 * Declared capability names hold no slash, so the last one in a key always parts the two.
 */
const keyOf = (workspaceId: string, capability: string): string => `${workspaceId}/${capability}`;
const logFields = ({ workspaceId, capability, generation }: HarnessSurfaceRuntime) => ({ workspaceId, capability, generation });

/** Whole lines, since a secret is recognised by the name before it; and without the ports, which only the route may know. */
function redactedLogs({ output, ports }: HarnessSurfaceRuntime): string {
  // At full length the beginning may have been cut within a line, so everything up to the first
  // line break is dropped.
  const text = output.length < 2 * LOG_CHARS ? output : output.slice(output.indexOf('\n') + 1);
  return redact(text)
    .replace(/(?<!\w)(?:127\.0\.0\.1|localhost):\d+(?!\w)|\[::1\]:\d+/gi, '[HARNESS_LOOPBACK]')
    .replace(new RegExp(`(?<!\\d)(?:${ports.join('|')})(?!\\d)`, 'g'), '[HARNESS_PORT]')
    .slice(-LOG_CHARS);
}

async function freePorts(names: readonly string[]): Promise<Record<string, number>> {
  // Port 0 lets the system choose. All servers are open at the same time, so no number is given
  // out twice.
  const servers = names.map(() => createServer().listen(0, HOST));
  try {
    // Rejects when one of them cannot listen, and the others are closed all the same.
    await Promise.all(servers.map((server) => once(server, 'listening')));
    const ports = servers.map((server) => (server.address() as AddressInfo).port);
    return Object.fromEntries(names.map((name, index) => [name, ports[index] ?? 0]));
  } finally {
    // The program could not listen on a port that is still held here.
    for (const server of servers) server.close();
  }
}
