import type { Clock } from '@corvask/base/clock.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { CliAdapter, NativeSessionFile } from '../cli-adapter.ts';
import type { SessionRegistry } from '../session-registry.ts';

const PAUSE_MS = 1500;
/** How long a conversation that begins by itself is looked for. */
const STARTUP_MS = 90_000;
/** How soon after a key press a conversation shows, if the key press has begun one. */
const TYPING_MS = 10_000;
/** A background run names its conversation a moment after the conversation is there. */
const CLAIM_MS = 2000;

/** A live terminal. Times are epoch milliseconds. */
export interface WatchedTerminal {
  readonly wsId: string;
  readonly recordId: string;
  readonly cwd: string;
  readonly pid: number;
  readonly startedAt: number;
  /** When somebody typed into it last. */
  readonly lastInputAt: number | undefined;
  setAgentSessionId(id: string): void;
}

export interface TranscriptWatcherOptions {
  sessionRegistry: Pick<SessionRegistry, 'get' | 'update'>;
  /** Whether the agent's conversation of that id belongs to another Session than the one of this row. */
  isTaken: (nativeId: string, recordId: string) => boolean;
  /** Gets every id that is learned. */
  onSessionId: (wsId: string, recordId: string, nativeId: string) => void;
  log: Pick<StructuredLogger, 'info' | 'warn'>;
  clock: Clock;
}

interface Watch {
  terminal: WatchedTerminal;
  /** The conversation that it is in, as far as that is known. */
  nativeId: string | undefined;
  /** The conversations that were there before the terminal. */
  before: ReadonlySet<string>;
}

/** The terminals of one agent in one directory. */
interface Group {
  adapter: CliAdapter;
  cwd: string;
  /** In the order of their starts. */
  watches: Watch[];
  /** New conversations, each with the terminal that seems to have begun it; without one when that is settled. */
  sighted: Map<string, { at: number; watch: Watch | undefined }>;
  busy: boolean;
}

/**
 * Learns which conversation of its agent a terminal is in. Some agents tell it by the process. Of the others the conversations
 * that are new in the directory are shared out: to whom somebody has just typed, else in the order of the starts.
 */
export class TranscriptWatcher {
  readonly #options: TranscriptWatcherOptions;
  readonly #groups = new Map<string, Group>();
  /** Conversations that no terminal is in. */
  readonly #announced = new Set<string>();
  #cancelTimer: (() => void) | undefined;

  constructor(options: TranscriptWatcherOptions) {
    this.#options = options;
  }

  /** To be told of the conversation of every process that is no terminal and with which no Session goes on. */
  announced(nativeId: string): void {
    this.#announced.add(nativeId);
  }

  async register(terminal: WatchedTerminal, adapter: CliAdapter): Promise<void> {
    const isTold = adapter.readLiveSession !== undefined;
    if (!isTold && (adapter.listOnDisk === undefined || adapter.capabilities.transcriptDiscovery !== 'subprocess')) return;
    const key = `${adapter.id}\0${terminal.cwd}`;
    const group: Group = this.#groups.get(key) ?? { adapter, cwd: terminal.cwd, watches: [], sighted: new Map(), busy: false };
    this.#groups.set(key, group);
    const nativeId = this.#options.sessionRegistry.get(terminal.wsId, terminal.recordId)?.resumeHint?.value;
    const watch: Watch = { terminal, nativeId, before: new Set() };
    group.watches.push(watch);
    this.#cancelTimer ??= this.#options.clock.after(PAUSE_MS, () => this.#tick());
    if (isTold) return;
    // While the list was made, the terminal may have begun its own.
    const older = (await this.#list(group)).filter(({ mtime }) => Date.parse(mtime) < terminal.startedAt);
    watch.before = new Set(older.map(({ sessionId }) => sessionId));
  }

  unregister(terminal: WatchedTerminal): void {
    for (const [key, group] of this.#groups) {
      group.watches = group.watches.filter((watch) => watch.terminal !== terminal);
      if (group.watches.length === 0) this.#groups.delete(key);
    }
  }

  disposeAll(): void {
    this.#groups.clear();
    this.#cancelTimer?.();
    this.#cancelTimer = undefined;
  }

  #tick(): void {
    this.#cancelTimer = this.#groups.size === 0 ? undefined : this.#options.clock.after(PAUSE_MS, () => this.#tick());
    for (const group of this.#groups.values()) {
      if (group.busy || !this.#isDue(group)) continue;
      group.busy = true; // a slow agent holds up nobody else
      void this.#look(group).finally(() => (group.busy = false));
    }
  }

  #isDue({ adapter, watches, sighted }: Group): boolean {
    const now = this.#options.clock.now();
    if ([...sighted.values()].some(({ watch }) => watch !== undefined)) return true;
    return watches.some(({ terminal, nativeId }) => {
      const mayChange = nativeId === undefined || adapter.readLiveSession !== undefined;
      return now - terminal.startedAt < STARTUP_MS || (mayChange && isTypedInto(terminal, now));
    });
  }

  async #look(group: Group): Promise<void> {
    const { adapter, watches } = group;
    if (adapter.readLiveSession === undefined) {
      await this.#lookForNew(group);
      return;
    }
    for (const watch of watches) {
      const { pid, startedAt } = watch.terminal;
      const nativeId = await adapter.readLiveSession(pid, startedAt).catch(() => undefined);
      if (nativeId !== undefined) this.#give(watch, nativeId);
    }
  }

  async #lookForNew(group: Group): Promise<void> {
    const listed = await this.#list(group);
    const now = this.#options.clock.now();
    const { sighted } = group;
    for (const [nativeId, { at, watch }] of sighted) {
      if (watch === undefined || now - at < CLAIM_MS) continue;
      if (group.watches.includes(watch) && this.#give(watch, nativeId)) {
        this.unregister(watch.terminal);
        sighted.set(nativeId, { at, watch: undefined });
      } else {
        sighted.delete(nativeId);
      }
    }
    const claimed = new Set<Watch | undefined>([...sighted.values()].map(({ watch }) => watch));
    const fresh = listed.filter(({ sessionId }) => !sighted.has(sessionId)).toSorted((a, b) => Date.parse(a.mtime) - Date.parse(b.mtime));
    for (let left = fresh.length; left > 0; left -= 1) {
      const nativeId = fresh[left - 1]?.sessionId ?? '';
      const open = group.watches.filter(
        (watch) => !claimed.has(watch) && !watch.before.has(nativeId) && !this.#isTaken(nativeId, watch.terminal),
      );
      const watch = ownerAmong(open, left, now);
      if (watch === undefined) continue;
      claimed.add(watch);
      sighted.set(nativeId, { at: now, watch });
    }
  }

  #isTaken(nativeId: string, { recordId }: WatchedTerminal): boolean {
    return this.#announced.has(nativeId) || this.#options.isTaken(nativeId, recordId);
  }

  /** False when the conversation turned out to be somebody else's. */
  #give(watch: Watch, nativeId: string): boolean {
    const { sessionRegistry, log, onSessionId } = this.#options;
    const { wsId, recordId } = watch.terminal;
    if (nativeId === watch.nativeId) return true;
    if (this.#isTaken(nativeId, watch.terminal)) return false;
    watch.nativeId = nativeId;
    watch.terminal.setAgentSessionId(nativeId);
    onSessionId(wsId, recordId, nativeId);
    log.info('transcript.session.captured', { wsId, recordId, agentSessionId: nativeId });
    sessionRegistry.update(wsId, recordId, { resumeHint: { kind: 'agent-session-id', value: nativeId } }).catch((err: unknown) => {
      log.warn('transcript_watch.registry_update_failed', { wsId, recordId, err });
    });
    return true;
  }

  async #list({ adapter, cwd }: Group): Promise<NativeSessionFile[]> {
    try {
      return (await adapter.listOnDisk?.(cwd)) ?? [];
    } catch (err) {
      this.#options.log.warn('transcript_watch.list_on_disk_failed', { agent: adapter.id, cwd, err });
      return [];
    }
  }
}

const isTypedInto = ({ lastInputAt }: WatchedTerminal, now: number): boolean => lastInputAt !== undefined && now - lastInputAt < TYPING_MS;

/** Who has begun the newest of `count` conversations. A terminal whose conversation is known has begun another one only by a command. */
function ownerAmong(open: readonly Watch[], count: number, now: number): Watch | undefined {
  const typedInto = open
    .filter(({ terminal }) => isTypedInto(terminal, now))
    .toSorted((a, b) => (a.terminal.lastInputAt ?? 0) - (b.terminal.lastInputAt ?? 0));
  const waiting = open.filter(({ nativeId }) => nativeId === undefined);
  return typedInto.findLast((watch) => waiting.includes(watch)) ?? waiting[Math.min(count, waiting.length) - 1] ?? typedInto.at(-1);
}
