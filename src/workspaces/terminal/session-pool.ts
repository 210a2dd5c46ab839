import { isDeepStrictEqual } from 'node:util';
import type { Clock } from '@corvask/base/clock.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { CliAdapter, ResumeIntent } from '../cli-adapter.ts';
import type { ResolvedSessionRuntime } from '../launch/session-runtime-binding.ts';
import type { ControllerClaim, TerminalClientSocket } from './client-socket.ts';
import { PersistentSession, type AttachResult, type TerminalLaunch } from './persistent-session.ts';
import { TerminalMirrors } from './terminal-mirrors.ts';
import type { TerminalViewAttributes } from './view-attributes.ts';

/** What is to run in a new terminal. The pool reads the record's id and name; the rest is for `launch`, which composes the command. */
export interface TerminalSpawnContext {
  recordId: string;
  recordName: string;
  agentId: string;
  /** Absent for a fresh start. */
  resume?: ResumeIntent | undefined;
  /** Reaches the agent only at a fresh start. */
  initialPrompt?: string | undefined;
  sessionRuntime?: ResolvedSessionRuntime | undefined;
  /** Shown before the agent's own output. */
  initialReplayBytes?: Uint8Array | undefined;
}

/** Composes a launch; throws when the workspace or the agent is not known. */
export type PoolConfigFactory = (wsId: string, context: TerminalSpawnContext) => { opts: TerminalLaunch; adapter: CliAdapter };

/** Learns the agents' own ids of their conversations. */
interface SpawnWatcher {
  register(session: PersistentSession, adapter: CliAdapter, prompt: string | undefined): Promise<void>;
  unregister(session: PersistentSession): void;
}

interface PoolOptions {
  launch: PoolConfigFactory;
  log: StructuredLogger;
  clock: Clock;
  watcher?: SpawnWatcher;
  /** Called at each key press in the terminal of that row. */
  onTyped?: (recordId: string) => void;
}

/** Every live terminal, by the id of its Session's record. */
export class SessionPool {
  readonly #options: PoolOptions;
  readonly #mirrors: TerminalMirrors;
  readonly #live = new Map<string, PersistentSession>();
  #terminalViewAttributes: TerminalViewAttributes | undefined;

  constructor(options: PoolOptions) {
    this.#options = options;
    this.#mirrors = new TerminalMirrors(options);
  }

  get size(): number {
    return this.#live.size;
  }

  get(recordId: string): PersistentSession | undefined {
    return this.#live.get(recordId);
  }

  /** Starts a terminal. To be called within an execution of its Session only. */
  spawn(wsId: string, context: TerminalSpawnContext): PersistentSession {
    const { recordId, recordName: name } = context;
    const { launch, log, clock, watcher, onTyped } = this.#options;
    if (this.#live.has(recordId)) throw new Error('Session already owns a PTY');
    const { opts, adapter } = launch(wsId, context);
    const session = new PersistentSession({
      ...opts,
      wsId,
      recordId,
      name,
      clock,
      mirrors: this.#mirrors,
      isShell: adapter.kind === 'utility',
      initialTerminalViewAttributes: this.#terminalViewAttributes,
      onTerminalViewAttributes: (attributes) => this.setTerminalViewAttributes(attributes),
      onTyped: () => onTyped?.(recordId),
      onDisposed: () => {
        this.#live.delete(recordId);
        watcher?.unregister(session);
        log.info('pool.session_removed', { wsId, recordId, agent: adapter.id, remaining: this.size });
      },
    });
    this.#live.set(recordId, session);
    log.info('pool.session_created', { wsId, recordId, name, agent: adapter.id, total: this.size });
    watcher
      ?.register(session, adapter, context.initialPrompt || undefined)
      .catch((err: unknown) => log.warn('pool.watch_failed', { wsId, recordId, err }));
    return session;
  }

  attachById(
    recordId: string,
    client: TerminalClientSocket,
    cols: number,
    rows: number,
    since?: number,
    claim?: ControllerClaim,
  ): AttachResult | { ok: false; reason: 'missing' } {
    return this.get(recordId)?.attach(client, cols, rows, since, claim) ?? { ok: false, reason: 'missing' };
  }

  /** Applies to every terminal, also to later ones. Tells whether anything changed. */
  setTerminalViewAttributes(attributes: TerminalViewAttributes): boolean {
    if (isDeepStrictEqual(attributes, this.#terminalViewAttributes)) return false;
    this.#terminalViewAttributes = attributes;
    for (const session of this.#live.values()) session.setTerminalViewAttributes(attributes);
    return true;
  }
}
