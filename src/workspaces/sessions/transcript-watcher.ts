import type { Clock } from '@corvask/base/clock.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { CliAdapter, NativeSessionFile } from '../cli-adapter.ts';
import type { SessionRegistry } from '../session-registry.ts';
import { whoBegan } from './who-began.ts';

const PAUSE_MS = 1500;
/** How long a conversation that begins by itself is looked for. */
const STARTUP_MS = 90_000;
/** How soon after a key press a conversation shows, if the key press has begun one. */
const TYPING_MS = 10_000;
/** Whoever is no terminal names his conversation a moment after it is there, if nothing keeps him. */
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
  /** The Sessions of an agent at work in a workspace, but in no terminal, that have not named their conversation yet. */
  unnamed: (wsId: string, agent: string) => readonly string[];
  /** Whether such a Session has never named it. */
  isNameless: (resumeId: string) => boolean;
  /** Gets every id that is learned. */
  onSessionId: (wsId: string, recordId: string, nativeId: string) => void;
  log: Pick<StructuredLogger, 'info' | 'warn'>;
  clock: Clock;
}

interface Watch {
  terminal: WatchedTerminal;
  /** The conversation that it is in, as far as that is known. */
  nativeId: string | undefined;
  /** What it was started with. */
  prompt: string | undefined;
  /** The conversations that were there before the terminal; undefined until the agent has told them. */
  before: ReadonlySet<string> | undefined;
}

/** A conversation that was not there before. */
interface Sighting {
  session: NativeSessionFile;
  /** When it was seen first, and when it began. */
  at: number;
  began: number;
  /** The terminals that somebody was typing into then, the likeliest last. */
  typedInto: readonly Watch[];
  /** Who may have begun it as well. */
  rivals: readonly string[];
}

/** The terminals of one agent in one directory. */
interface Group {
  adapter: CliAdapter;
  cwd: string;
  /** In the order of their starts. */
  watches: Watch[];
  /** New conversations; undefined once it is settled whose they are. */
  sighted: Map<string, Sighting | undefined>;
  busy: boolean;
}

/**
 * Learns which conversation of its agent a terminal is in. Some agents tell it by the process. Of the others the conversations
 * that are new in the directory are shared out: to whose first prompt they begin with, to whom somebody has just typed, else in the
 * order of the starts.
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

  isLoose(nativeId: string): boolean {
    return this.#announced.has(nativeId);
  }

  /** Whether nobody has said anything in the terminal of that row since it was started. */
  isUnused(recordId: string): boolean {
    const watches = [...this.#groups.values()].flatMap((group) => group.watches);
    return watches.some(
      ({ terminal, prompt }) => terminal.recordId === recordId && prompt === undefined && terminal.lastInputAt === undefined,
    );
  }

  async register(terminal: WatchedTerminal, adapter: CliAdapter, prompt?: string): Promise<void> {
    const isTold = adapter.readLiveSession !== undefined;
    if (!isTold && (adapter.listOnDisk === undefined || adapter.capabilities.transcriptDiscovery !== 'subprocess')) return;
    const key = `${adapter.id}\0${terminal.cwd}`;
    const group: Group = this.#groups.get(key) ?? { adapter, cwd: terminal.cwd, watches: [], sighted: new Map(), busy: false };
    this.#groups.set(key, group);
    const nativeId = this.#options.sessionRegistry.get(terminal.wsId, terminal.recordId)?.resumeHint?.value;
    const watch: Watch = { terminal, nativeId, prompt, before: undefined };
    group.watches.push(watch);
    this.#cancelTimer ??= this.#options.clock.after(PAUSE_MS, () => this.#tick());
    if (isTold) return;
    const { clock } = this.#options;
    const from = clock.elapsed();
    const isWatched = () => this.#groups.get(key) === group && group.watches.includes(watch);
    let listed = await this.#list(group);
    // Without an answer, every old conversation would seem new later on. One that stays silent is asked ever more rarely.
    while (listed === undefined && isWatched()) {
      const pause = Math.max(PAUSE_MS, (clock.elapsed() - from) / 10);
      await new Promise<void>((resolve) => void clock.after(pause, resolve));
      listed = await this.#list(group);
    }
    // While the list was made, the terminal may have begun its own.
    const older = (listed ?? []).filter(({ mtime }) => !(Date.parse(mtime) >= terminal.startedAt));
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
    if ([...sighted.values()].some((sighting) => sighting !== undefined)) return true;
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
    const { adapter, watches, sighted } = group;
    const listed = (await this.#list(group)) ?? [];
    const now = this.#options.clock.now();
    const rivals = watches.slice(0, 1).flatMap(({ terminal }) => this.#options.unnamed(terminal.wsId, adapter.id));
    for (const session of listed) {
      const { sessionId, mtime } = session;
      if (sighted.has(sessionId)) continue;
      const began = Date.parse(mtime);
      sighted.set(sessionId, { session, at: this.#options.clock.elapsed(), began, typedInto: typedInto(watches, began, now), rivals });
    }
    // Somebody else may be about to name one of them, or to say that it is an old one.
    if (rivals.length > 0 || group.watches.some(({ before }) => before === undefined)) return;

    const ripe: [string, Sighting][] = [];
    for (const [nativeId, sighting] of sighted) {
      if (sighting === undefined) continue;
      const isOpen = group.watches.some((watch) => this.#mayOwn(watch, nativeId)) && !sighting.rivals.some(this.#options.isNameless);
      if (!isOpen) sighted.set(nativeId, undefined);
      else if (this.#options.clock.elapsed() - sighting.at >= CLAIM_MS) ripe.push([nativeId, sighting]);
    }
    ripe.sort(([, a], [, b]) => a.began - b.began);
    for (let left = ripe.length; left > 0; left -= 1) {
      const [nativeId, sighting] = ripe[left - 1]!;
      const open = group.watches.filter((each) => this.#mayOwn(each, nativeId));
      const began = open.length > 1 ? await whoBegan(adapter, group.cwd, sighting.session, open, ({ prompt }) => prompt) : [];
      const watch = ownerAmong(began.length > 0 ? began : open, left, sighting);
      if (watch !== undefined && this.#give(watch, nativeId)) this.unregister(watch.terminal);
      sighted.set(nativeId, undefined);
    }
  }

  #mayOwn({ before, terminal }: Watch, nativeId: string): boolean {
    return before?.has(nativeId) === false && !this.#isTaken(nativeId, terminal);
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

  /** Undefined when the agent does not answer. */
  async #list({ adapter, cwd }: Group): Promise<NativeSessionFile[] | undefined> {
    try {
      return (await adapter.listOnDisk?.(cwd)) ?? [];
    } catch (err) {
      this.#options.log.warn('transcript_watch.list_on_disk_failed', { agent: adapter.id, cwd, err });
      return undefined;
    }
  }
}

const isTypedInto = ({ lastInputAt }: WatchedTerminal, now: number): boolean => lastInputAt !== undefined && now - lastInputAt < TYPING_MS;

/** Those that somebody is typing into. A prompt begins its conversation at once: whose last key was nearest to that comes last. */
const typedInto = (watches: readonly Watch[], began: number, now: number): Watch[] => {
  const distance = ({ terminal: { lastInputAt = 0 } }: Watch) => Math.abs(began - lastInputAt);
  return watches.filter(({ terminal }) => isTypedInto(terminal, now)).toSorted((a, b) => distance(b) - distance(a));
};

/** Who has begun the newest of `count` conversations. A terminal whose conversation is known has begun another one only by a command. */
function ownerAmong(open: readonly Watch[], count: number, sighting: Sighting): Watch | undefined {
  const typed = sighting.typedInto.filter((watch) => open.includes(watch));
  const waiting = open.filter(({ nativeId }) => nativeId === undefined);
  const prompted = waiting.filter(({ prompt }) => prompt !== undefined);
  const inOrder = prompted.length > 0 ? prompted : waiting;
  return typed.findLast((watch) => waiting.includes(watch)) ?? inOrder[Math.min(count, inOrder.length) - 1] ?? typed.at(-1);
}
