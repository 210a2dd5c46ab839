import { pause, type Clock } from '@corvask/base/clock.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { CliAdapter, NativeSessionFile } from '../cli-adapter.ts';
import { candidatesWithPrompt } from './candidates-with-prompt.ts';

const POLL_INTERVAL_MS = 1500;
/** How long a conversation that begins by itself is looked for. */
const POLL_MAX_MS = 90_000;
/** How soon after a key press a conversation shows, if the key press has begun one. */
const TYPING_MS = 10_000;
/** Background runs and chats report the id of their conversation shortly after it begins. Until then it isn't given to a terminal. */
const CLAIM_MS = 2000;

/** A live terminal. Times are epoch milliseconds. */
export interface WatchedTerminal {
  readonly wsId: string;
  readonly recordId: string;
  readonly cwd: string;
  readonly pid: number;
  readonly startedAt: number;
  /** The time of the last key press. */
  readonly lastInputAt: number | undefined;
}

export interface TranscriptWatcherOptions {
  /** The conversation of the Session with this row, as far as it is known. */
  agentSessionIdOf: (recordId: string) => string | undefined;
  /** Whether the agent's conversation of that id belongs to another Session than the one of this row, or to a trial of its agent. */
  belongsToOther: (agentSessionId: string, recordId: string) => boolean;
  /** The resume ids of an agent's chats and background runs in a workspace whose conversation id isn't known yet. */
  resumeIdsAwaitingConversation: (wsId: string, agent: string) => readonly string[];
  /** Whether the conversation id of an existing Session is unknown. Asked once the Session no longer awaits it. */
  hasUnknownConversation: (resumeId: string) => boolean;
  /** Called with the conversation id of a terminal as soon as it is known. */
  onAgentSessionId: (recordId: string, agentSessionId: string) => void;
  log: Pick<StructuredLogger, 'info' | 'warn'>;
  clock: Clock;
}

interface Watch {
  terminal: WatchedTerminal;
  /** The conversation that it is in, as far as that is known. */
  agentSessionId: string | undefined;
  /** What it was started with. */
  prompt: string | undefined;
  /** The conversations that existed before the terminal; undefined until the agent has listed them. */
  earlierConversations: ReadonlySet<string> | undefined;
}

/** A conversation that appeared while a terminal was watched. */
interface NewConversation {
  session: NativeSessionFile;
  /** `firstSeenAt` is on the monotonic clock, `beganAt` in epoch milliseconds. */
  firstSeenAt: number;
  beganAt: number;
  /** The terminals that were typed into at that time, the likeliest last. */
  typedTerminals: readonly Watch[];
  /** Chats and background runs, by resume id, that may have begun it instead of a terminal. */
  rivals: readonly string[];
}

/** The terminals of one agent in one directory. */
interface WatchedDirectory {
  adapter: CliAdapter;
  cwd: string;
  /** In the order of their starts. */
  watches: Watch[];
  /** By conversation id; undefined once its owner is settled. */
  newConversations: Map<string, NewConversation | undefined>;
  isBusy: boolean;
}

/**
 * Finds out which conversation of its agent a terminal is in. Some agents tell it by their process id. For the others, each new
 * conversation of the directory goes to the terminal whose first prompt it begins with, else to the one that was just typed into,
 * else to the terminals in the order of their starts.
 */
export class TranscriptWatcher {
  readonly #options: TranscriptWatcherOptions;
  /** By agent and path. */
  readonly #directories = new Map<string, WatchedDirectory>();
  #cancelTimer: (() => void) | undefined;

  constructor(options: TranscriptWatcherOptions) {
    this.#options = options;
  }

  /** Whether the terminal of that row was started without a prompt and has had no input since. */
  isUnusedTerminal(recordId: string): boolean {
    const watches = [...this.#directories.values()].flatMap((directory) => directory.watches);
    return watches.some(
      ({ terminal, prompt }) => terminal.recordId === recordId && prompt === undefined && terminal.lastInputAt === undefined,
    );
  }

  async register(terminal: WatchedTerminal, adapter: CliAdapter, prompt?: string): Promise<void> {
    const isNamedByProcess = adapter.readLiveSession !== undefined;
    if (!isNamedByProcess && (adapter.listOnDisk === undefined || adapter.capabilities.transcriptDiscovery !== 'subprocess')) return;
    const key = `${adapter.id}\0${terminal.cwd}`;
    const directory: WatchedDirectory = this.#directories.get(key) ?? {
      adapter,
      cwd: terminal.cwd,
      watches: [],
      newConversations: new Map(),
      isBusy: false,
    };
    this.#directories.set(key, directory);
    const agentSessionId = this.#options.agentSessionIdOf(terminal.recordId);
    const watch: Watch = { terminal, agentSessionId, prompt, earlierConversations: undefined };
    directory.watches.push(watch);
    this.#cancelTimer ??= this.#options.clock.after(POLL_INTERVAL_MS, () => this.#tick());
    if (isNamedByProcess) return;
    const { clock } = this.#options;
    const from = clock.elapsed();
    const isWatched = () => this.#directories.get(key) === directory && directory.watches.includes(watch);
    let listed = await this.#listConversations(directory);
    // Without an answer, every old conversation would seem new later on. One that stays silent is asked ever more rarely.
    while (listed === undefined && isWatched()) {
      await pause(Math.max(POLL_INTERVAL_MS, (clock.elapsed() - from) / 10), clock);
      listed = await this.#listConversations(directory);
    }
    // While the list was made, the terminal may have begun its own.
    const older = (listed ?? []).filter(({ mtime }) => !(Date.parse(mtime) >= terminal.startedAt));
    watch.earlierConversations = new Set(older.map((session) => session.agentSessionId));
  }

  unregister(terminal: WatchedTerminal): void {
    for (const [key, directory] of this.#directories) {
      directory.watches = directory.watches.filter((watch) => watch.terminal !== terminal);
      if (directory.watches.length === 0) this.#directories.delete(key);
    }
  }

  disposeAll(): void {
    this.#directories.clear();
    this.#cancelTimer?.();
    this.#cancelTimer = undefined;
  }

  #tick(): void {
    this.#cancelTimer = this.#directories.size === 0 ? undefined : this.#options.clock.after(POLL_INTERVAL_MS, () => this.#tick());
    for (const directory of this.#directories.values()) {
      if (directory.isBusy || !this.#isDue(directory)) continue;
      directory.isBusy = true; // a slow agent doesn't hold up the other directories
      void this.#scanDirectory(directory).finally(() => (directory.isBusy = false));
    }
  }

  #isDue({ adapter, watches, newConversations }: WatchedDirectory): boolean {
    const now = this.#options.clock.now();
    if ([...newConversations.values()].some((newConversation) => newConversation !== undefined)) return true;
    return watches.some(({ terminal, agentSessionId }) => {
      const mayChange = agentSessionId === undefined || adapter.readLiveSession !== undefined;
      return now - terminal.startedAt < POLL_MAX_MS || (mayChange && isTypedInto(terminal, now));
    });
  }

  async #scanDirectory(directory: WatchedDirectory): Promise<void> {
    const { adapter, watches } = directory;
    if (adapter.readLiveSession === undefined) {
      await this.#findNewConversations(directory);
      return;
    }
    for (const watch of watches) {
      const { pid, startedAt } = watch.terminal;
      const agentSessionId = await adapter.readLiveSession(pid, startedAt).catch(() => undefined);
      if (agentSessionId !== undefined) this.#assignConversation(watch, agentSessionId);
    }
  }

  async #findNewConversations(directory: WatchedDirectory): Promise<void> {
    const { adapter, watches, newConversations } = directory;
    const listed = (await this.#listConversations(directory)) ?? [];
    const now = this.#options.clock.now();
    const rivals = watches.slice(0, 1).flatMap(({ terminal }) => this.#options.resumeIdsAwaitingConversation(terminal.wsId, adapter.id));
    for (const session of listed) {
      const { agentSessionId, mtime } = session;
      if (newConversations.has(agentSessionId)) continue;
      const beganAt = Date.parse(mtime);
      newConversations.set(agentSessionId, {
        session,
        firstSeenAt: this.#options.clock.elapsed(),
        beganAt,
        typedTerminals: nearestInputLast(
          watches.filter(({ terminal }) => isTypedInto(terminal, now)),
          beganAt,
        ),
        rivals,
      });
    }
    // A background run or chat may be about to report one of them as its own, and a new terminal still waits for the list of old ones.
    if (rivals.length > 0 || directory.watches.some(({ earlierConversations }) => earlierConversations === undefined)) return;

    const ripe: [string, NewConversation][] = [];
    for (const [agentSessionId, newConversation] of newConversations) {
      if (newConversation === undefined) continue;
      const isOpen =
        directory.watches.some((watch) => this.#canHaveBegun(watch, agentSessionId)) &&
        !newConversation.rivals.some(this.#options.hasUnknownConversation);
      if (!isOpen) newConversations.set(agentSessionId, undefined);
      else if (this.#options.clock.elapsed() - newConversation.firstSeenAt >= CLAIM_MS) ripe.push([agentSessionId, newConversation]);
    }
    ripe.sort(([, a], [, b]) => a.beganAt - b.beganAt);
    for (let count = ripe.length; count > 0; count -= 1) {
      const [agentSessionId, newConversation] = ripe[count - 1]!;
      const candidates = directory.watches.filter((each) => this.#canHaveBegun(each, agentSessionId));
      const promptedBy =
        candidates.length > 1
          ? await candidatesWithPrompt(adapter, directory.cwd, newConversation.session, candidates, ({ prompt }) => prompt)
          : [];
      const watch = ownerOfNewestConversation(promptedBy.length > 0 ? promptedBy : candidates, count, newConversation);
      if (watch !== undefined && this.#assignConversation(watch, agentSessionId)) this.unregister(watch.terminal);
      newConversations.set(agentSessionId, undefined);
    }
  }

  #canHaveBegun({ earlierConversations, terminal }: Watch, agentSessionId: string): boolean {
    return earlierConversations?.has(agentSessionId) === false && !this.#options.belongsToOther(agentSessionId, terminal.recordId);
  }

  /** False when the conversation belongs to another Session. */
  #assignConversation(watch: Watch, agentSessionId: string): boolean {
    const { log, belongsToOther, onAgentSessionId } = this.#options;
    const { wsId, recordId } = watch.terminal;
    if (agentSessionId === watch.agentSessionId) return true;
    if (belongsToOther(agentSessionId, recordId)) return false;
    watch.agentSessionId = agentSessionId;
    onAgentSessionId(recordId, agentSessionId);
    log.info('transcript.session.captured', { wsId, recordId, agentSessionId });
    return true;
  }

  /** Undefined when the agent does not answer. */
  async #listConversations({ adapter, cwd }: WatchedDirectory): Promise<NativeSessionFile[] | undefined> {
    try {
      return (await adapter.listOnDisk?.(cwd)) ?? [];
    } catch (err) {
      this.#options.log.warn('transcript_watch.list_on_disk_failed', { agent: adapter.id, cwd, err });
      return undefined;
    }
  }
}

const isTypedInto = ({ lastInputAt }: WatchedTerminal, now: number): boolean => lastInputAt !== undefined && now - lastInputAt < TYPING_MS;

/** By how near the last input was to `beganAt`: a prompt begins its conversation at once. */
const nearestInputLast = (watches: readonly Watch[], beganAt: number): Watch[] => {
  const distance = ({ terminal: { lastInputAt = 0 } }: Watch) => Math.abs(beganAt - lastInputAt);
  return watches.toSorted((a, b) => distance(b) - distance(a));
};

/**
 * The terminal that has most likely begun the newest of `count` conversations. One whose conversation is known has begun another one only by
 * a command.
 */
function ownerOfNewestConversation(candidates: readonly Watch[], count: number, newConversation: NewConversation): Watch | undefined {
  const typed = newConversation.typedTerminals.filter((watch) => candidates.includes(watch));
  const waiting = candidates.filter(({ agentSessionId }) => agentSessionId === undefined);
  const prompted = waiting.filter(({ prompt }) => prompt !== undefined);
  const inOrder = prompted.length > 0 ? prompted : waiting;
  return typed.findLast((watch) => waiting.includes(watch)) ?? inOrder[Math.min(count, inOrder.length) - 1] ?? typed.at(-1);
}
