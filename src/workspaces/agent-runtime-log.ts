import { createEventLog, storedEntries, type EventLog, type EventLogEntry, type ReadOptions } from '../core/event-log.ts';
import { Newest, pageOf, pageOfStream, pageRequest, type Page, type PageRequest } from '../core/event-log-page.ts';
import type { StructuredLogger } from '../core/logger.ts';

export const AGENT_RUNTIME_EVENT_TYPES = [
  'session.born',
  'runtime.started',
  'runtime.spawn_failed',
  'runtime.stopped',
  'runtime.rejected',
  'runtime.turn.text',
  'runtime.turn.tool',
  'runtime.turn.error',
  'dev.sonner_test',
  'inbox.received',
  'news.ingested',
] as const;
const knownTypes: ReadonlySet<string> = new Set(AGENT_RUNTIME_EVENT_TYPES);
const developerTestType = 'dev.sonner_test';

const ringSize = 2000;
const FAMILY_BUFFER_SIZE = 500;

export type ActivityPayload = Record<string, unknown>;
export type ActivityEvent = EventLogEntry<ActivityPayload>;

export interface ActivityFamily {
  family: string;
  /** A type belongs to one family only. */
  types: readonly string[];
  /** A payload that it refuses is not recorded. */
  accepts?: (type: string, payload: ActivityPayload) => boolean;
}

export interface RecordOptions {
  causedBy?: number | undefined;
}

export interface ActivityRecorder {
  /** Never fails; gives null when nothing was recorded. */
  record(type: string, payload: ActivityPayload, options?: RecordOptions): Promise<ActivityEvent | null>;
}

export interface ActivityQuery extends PageRequest {
  type?: string | undefined;
  types?: readonly string[] | undefined;
  family?: string | undefined;
}

export const isAgentRuntimeEventType = (type: string): type is (typeof AGENT_RUNTIME_EVENT_TYPES)[number] => knownTypes.has(type);

/** Why a run started: somebody asked for it in a conversation. */
export const conversationCause = <S, R>({ source, resolution }: { source?: S; resolution?: R }) => ({
  kind: 'conversation' as const,
  ...(source !== undefined && { from: source }),
  ...(resolution !== undefined && { resolution }),
});

export const issueCause = (workspaceId: string, issueId: string) => ({ kind: 'issue' as const, workspaceId, issueId });

/** The newest events of a family, of a type or of all, and how many there ever were. */
class Tally {
  readonly newest: Newest<ActivityEvent>;
  count = 0;

  constructor(size = FAMILY_BUFFER_SIZE) {
    this.newest = new Newest(size);
  }

  add(event: ActivityEvent): void {
    this.newest.add(event);
    this.count += 1;
  }
}

/** What happened in the product, as typed events in one log. What the interface polls is answered from memory. */
export class ProductActivityJournal {
  readonly #path: string;
  readonly #logger: StructuredLogger;
  #log!: EventLog;
  readonly #familyOfType = new Map<string, string>();
  readonly #families = new Map<string, Tally>();
  readonly #types = new Map<string, Tally>();
  readonly #latestOfSession = new Map<string, ActivityEvent>();
  #all = new Tally(ringSize);
  #first = 0;

  private constructor(path: string, logger: StructuredLogger) {
    this.#path = path;
    this.#logger = logger;
  }

  static async open(path: string, logger: StructuredLogger): Promise<ProductActivityJournal> {
    const journal = new ProductActivityJournal(path, logger);
    journal.registerTypes('agent', AGENT_RUNTIME_EVENT_TYPES.filter(isAgentType));
    journal.registerTypes('dev', [developerTestType]);
    journal.#log = await createEventLog({
      logPath: path,
      bufferSize: ringSize,
      onStored: (entry) => {
        if (journal.#isActivity(entry)) journal.#accept(entry);
      },
    });
    return journal;
  }

  registerFamily({ family, types, accepts }: ActivityFamily): ActivityRecorder {
    this.registerTypes(family, types);
    return {
      record: async (type, payload, options) => {
        if (accepts === undefined || accepts(type, payload)) return this.record(type, payload, options);
        this.#logger.warn('product_activity_log.payload_rejected', { family, type });
        return null;
      },
    };
  }

  registerTypes(family: string, types: readonly string[]): void {
    for (const type of types) {
      const holder = this.#familyOfType.get(type) ?? family;
      if (holder !== family) throw new Error(`Product activity type ${type} is already registered by ${holder}`);
      this.#familyOfType.set(type, family);
    }
  }

  /** Never fails; gives null when nothing was recorded. */
  async record(type: string, payload: ActivityPayload, options?: RecordOptions): Promise<ActivityEvent | null> {
    if (!this.#familyOfType.has(type)) {
      this.#logger.warn('product_activity_log.type_not_registered', { type });
      return null;
    }
    try {
      const event = await this.#log.append(type, payload, options);
      this.#accept(event);
      return event;
    } catch (err) {
      this.#logger.warn('agent_runtime_log.append_failed', { type, err });
      return null;
    }
  }

  /** Oldest first. A poller that is no further behind than the ring costs no disk access. */
  async read({ limit = Infinity, ...filter }: ReadOptions = {}): Promise<ActivityEvent[]> {
    const { afterSeq } = filter;
    if (afterSeq !== undefined) {
      const oldest = this.#log.recent({ limit: 1 })[0];
      if (afterSeq >= this.lastSeq() || (oldest !== undefined && afterSeq >= oldest.seq - 1)) {
        return this.#log
          .recent(filter)
          .filter((entry) => this.#isActivity(entry))
          .slice(0, limit);
      }
    }
    const events: ActivityEvent[] = [];
    for await (const event of this.#stored(filter)) {
      if (events.length >= limit) break;
      events.push(event);
    }
    return events;
  }

  async query({ type, types = [], family, ...request }: ActivityQuery = {}): Promise<Page<ActivityEvent>> {
    const { page, pageSize } = pageRequest(request);
    const names = new Set(types.length > 0 ? types : type !== undefined ? [type] : []);
    let tallies = [this.#all];
    let isWanted = (_event: ActivityEvent): boolean => true;
    if (names.size > 0) {
      tallies = [...names].flatMap((name) => this.#types.get(name) ?? []);
      isWanted = (event) => names.has(event.type);
    } else if (family !== undefined) {
      tallies = [this.#families.get(family) ?? new Tally()];
      isWanted = (event) => this.#familyOf(event.type) === family;
    }
    if (tallies.some(({ newest }) => page * pageSize > newest.size)) return pageOfStream(this.#stored({}, isWanted), request);
    const events = tallies.flatMap(({ newest }) => newest.list()).toSorted(bySeq);
    const total = tallies.reduce((sum, { count }) => sum + count, 0);
    return pageOf(events, total, request);
  }

  /** The latest event of every Session's own life and work, oldest first. */
  projectionEvents(): ActivityEvent[] {
    return [...this.#latestOfSession.values()].toSorted(bySeq);
  }

  lastSeq(): number {
    return this.#log.lastSeq();
  }

  /** The smallest number among the events taken in, 0 when there are none. */
  firstSeq(): number {
    return this.#first;
  }

  async close(): Promise<void> {
    this.#families.clear();
    this.#types.clear();
    this.#latestOfSession.clear();
    this.#all = new Tally(ringSize);
    this.#first = 0;
    await this.#log.close();
  }

  #accept(event: ActivityEvent): void {
    this.#all.add(event);
    if (this.#first === 0 || event.seq < this.#first) this.#first = event.seq;
    tallyOf(this.#families, this.#familyOf(event.type)).add(event);
    tallyOf(this.#types, event.type).add(event);
    if (!isAgentType(event.type)) return;
    const { workspaceId, resumeId, surface } = event.payload;
    if (!isText(workspaceId) || !isText(resumeId)) return;
    const session = `${workspaceId}\0${resumeId}`;
    const previous = this.#latestOfSession.get(session);
    if (previous !== undefined && previous.seq >= event.seq) return;
    const known = surface ?? previous?.payload['surface'];
    this.#latestOfSession.set(session, known === surface ? event : { ...event, payload: { ...event.payload, surface: known } });
  }

  async *#stored(
    filter: Omit<ReadOptions, 'limit'>,
    wanted: (event: ActivityEvent) => boolean = () => true,
  ): AsyncGenerator<ActivityEvent> {
    for await (const entry of storedEntries(this.#path, filter)) {
      if (this.#isActivity(entry) && wanted(entry)) yield entry;
    }
  }

  #isActivity(entry: EventLogEntry): entry is ActivityEvent {
    return (
      (knownTypes.has(entry.type) || this.#familyOfType.has(entry.type)) && typeof entry.payload === 'object' && entry.payload !== null
    );
  }

  #familyOf(type: string): string {
    return this.#familyOfType.get(type) ?? (isAgentType(type) ? 'agent' : type.split('.', 1)[0] || 'unknown');
  }
}

const isAgentType = (type: string): boolean => type === 'session.born' || type.startsWith('runtime.');
const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';
const bySeq = (a: EventLogEntry, b: EventLogEntry): number => a.seq - b.seq;

function tallyOf(tallies: Map<string, Tally>, name: string): Tally {
  const tally = tallies.get(name) ?? new Tally();
  tallies.set(name, tally);
  return tally;
}
