/*
 * Keeps the product's events in one append log and answers questions about them. A family
 * registers its types first; `record` then gives an event the next number and puts it into the
 * log, which files it under the lists that `listsOf` names. The reading methods ask for the same
 * lists by the names from `listNames`, so both sides have to build them there. Order, polling and
 * `until` go by the event number, not by the clock.
 */
import { isRecord } from '@corvask/base/is-record.ts';
import { highestSeq, type EventLogEntry } from '../core/event-log.ts';
import type { StructuredLogger } from '../core/logger.ts';
import { RecordLog, type Page, type PageRequest } from '../core/record-log.ts';

export const AGENT_RUNTIME_EVENT_TYPES = [
  'session.born',
  'runtime.started',
  'runtime.spawn_failed',
  'runtime.stopped',
  'runtime.rejected',
  'runtime.turn.text',
  'runtime.turn.waiting',
  'runtime.turn.tool',
  'runtime.turn.error',
  'dev.sonner_test',
  'inbox.received',
  'news.ingested',
] as const;
/**
 * Decides which lines of an existing log are read. A type that is registered but absent here can
 * be recorded, but its lines are dropped when the log is next opened.
 */
const knownTypes: ReadonlySet<string> = new Set(AGENT_RUNTIME_EVENT_TYPES);
const developerTestType = 'dev.sonner_test';

export type ActivityPayload = Record<string, unknown>;
export type RecordActivity = (type: string, payload: ActivityPayload) => Promise<void>;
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
  /** Never throws; gives null when nothing was recorded. */
  record(type: string, payload: ActivityPayload, options?: RecordOptions): Promise<ActivityEvent | null>;
}

export interface ActivityQuery extends PageRequest {
  type?: string | undefined;
  types?: readonly string[] | undefined;
  family?: string | undefined;
}

export const isAgentRuntimeEventType = (type: string): type is (typeof AGENT_RUNTIME_EVENT_TYPES)[number] => knownTypes.has(type);

/** The cause of a run that a question in a conversation has started. */
export const conversationCause = <S, R>({ source, resolution }: { source?: S; resolution?: R }) => ({
  kind: 'conversation' as const,
  ...(source !== undefined && { from: source }),
  ...(resolution !== undefined && { resolution }),
});

export const issueCause = (workspaceId: string, issueId: string) => ({ kind: 'issue' as const, workspaceId, issueId });

/** What happened in the product, as typed events in one log. */
export class ProductActivityJournal {
  readonly #events: RecordLog<ActivityEvent>;
  readonly #logger: StructuredLogger;
  /**
   * Filled by `registerTypes` and asked by `record`: a type without a family is not recorded.
   */
  readonly #familyOfType = new Map<string, string>();
  /**
   * The highest number given out or found in the file, which can be above that of the newest
   * readable event.
   */
  #lastSeq: number;

  private constructor(events: RecordLog<ActivityEvent>, lastSeq: number, logger: StructuredLogger) {
    this.#events = events;
    this.#lastSeq = lastSeq;
    this.#logger = logger;
    // `inbox.received` and `news.ingested` are known but get no family here, so they are refused
    // until their own families register them.
    this.registerTypes('agent', AGENT_RUNTIME_EVENT_TYPES.filter(isAgentType));
    this.registerTypes('dev', [developerTestType]);
  }

  static async open(path: string, logger: StructuredLogger, onProgress?: (done: number) => void): Promise<ProductActivityJournal> {
    const events = await RecordLog.open<ActivityEvent>({
      path,
      // Undefined leaves the line out of the events.
      parse: (line) => (isActivity(line) ? line : undefined),
      id: ({ seq }) => String(seq),
      at: ({ seq }) => seq,
      lists: listsOf,
      indexesLate: true,
      mode: 0o600, // it tells what agents were asked and said
      log: logger,
      onProgress,
    });
    // The file can end in lines that `parse` drops. With 2099 as the newest event and 2100 as the
    // last line, counting on from the events alone would give 2100 a second time.
    const lastSeq = Math.max(events.newest({ limit: 1 })[0]?.seq ?? 0, await highestSeq(path));
    return new ProductActivityJournal(events, lastSeq, logger);
  }

  registerFamily({ family, types, accepts }: ActivityFamily): ActivityRecorder {
    this.registerTypes(family, types);
    return {
      record: async (type, payload, options) => {
        // The payload is judged before `record` takes a number, so a refusal leaves no gap.
        if (accepts === undefined || accepts(type, payload)) return this.record(type, payload, options);
        this.#logger.warn('product_activity_log.payload_rejected', { family, type });
        return null;
      },
    };
  }

  registerTypes(family: string, types: readonly string[]): void {
    for (const type of types) {
      // A type that nobody holds counts as held by the caller, so a first registration and a
      // repeated one both pass the check.
      const holder = this.#familyOfType.get(type) ?? family;
      if (holder !== family) throw new Error(`Product activity type ${type} is already registered by ${holder}`);
      this.#familyOfType.set(type, family);
    }
  }

  /** Never fails; gives null when nothing was recorded. */
  async record(type: string, payload: ActivityPayload, { causedBy }: RecordOptions = {}): Promise<ActivityEvent | null> {
    if (!this.#familyOfType.has(type)) {
      this.#logger.warn('product_activity_log.type_not_registered', { type });
      return null;
    }
    // Taken before the first await, so calls that overlap get different numbers. A failed append
    // does not give its number back: numbers rise, but may have gaps.
    this.#lastSeq += 1;
    const event: ActivityEvent = { seq: this.#lastSeq, ts: Date.now(), type, payload, ...(causedBy !== undefined && { causedBy }) };
    try {
      await this.#events.put(event);
      return event;
    } catch (err) {
      // A failed append must not stop the work that reports it. The warning has the type and the
      // error, but not the payload.
      this.#logger.warn('agent_runtime_log.append_failed', { type, err });
      return null;
    }
  }

  /** Oldest first. */
  read({ afterSeq = 0, type, limit = 100 }: { afterSeq?: number | undefined; type?: string | undefined; limit?: number | undefined } = {}) {
    // `afterSeq` itself is left out: after 97 comes 99 when 98 is no event. Without a type the
    // whole log is read.
    return this.#events.since(afterSeq, { list: type && listNames.type(type), limit });
  }

  query({ type, types = [], family, ...request }: ActivityQuery = {}): Page<ActivityEvent> {
    // `types` goes before `type`, and `family` counts only without both. The Set matters because a
    // list merged with itself would count its events twice.
    const names = [...new Set(types.length > 0 ? types : type !== undefined ? [type] : [])].map(listNames.type);
    if (names.length === 0 && family !== undefined) names.push(listNames.family(family));
    // One list, or the whole log when there is no name, is paged by the log itself.
    if (names.length < 2) return this.#events.page(names[0], request);
    // The wanted page could come from one list alone, so each gives everything up to its end: page
    // 3 of 100 takes the newest 300 of each. The defaults have to agree with those of
    // `mergedPage`.
    const pages = names.map((name) => this.#events.page(name, { pageSize: (request.page ?? 1) * (request.pageSize ?? 100) }));
    return mergedPage(pages, request);
  }

  /** The latest event of a Session up to `until`, with a few before it when it names no surface. */
  latestOf({ workspaceId, resumeId, until }: { workspaceId: string; resumeId: string; until?: number | undefined }): ActivityEvent[] {
    const list = listNames.session(workspaceId, resumeId);
    const [latest] = this.#events.newest({ list, until, limit: 1 });
    if (latest === undefined || isText(latest.payload['surface'])) return latest === undefined ? [] : [latest];
    // Reads the latest event again with up to four before it and turns them oldest first, so a
    // surface told at the start of a run is still found. There may be none among them.
    return this.#events.newest({ list, until, limit: EVENTS_TO_FIND_SURFACE }).toReversed();
  }

  /** When the last event up to this one happened. */
  timeOf(seq: number): number | undefined {
    return this.#events.newest({ until: seq, limit: 1 })[0]?.ts;
  }

  lastSeq(): number {
    return this.#lastSeq;
  }

  /** The smallest number among the events, 0 when there are none. */
  firstSeq(): number {
    return this.#events.since(0, { limit: 1 })[0]?.seq ?? 0;
  }

  close(): Promise<void> {
    return this.#events.close();
  }
}

const EVENTS_TO_FIND_SURFACE = 5;

/**
 * The log is read back from disk, so its lines are checked here. `listsOf` takes the payload
 * apart, and a line with a null payload would make it throw.
 */
const isActivity = (line: unknown): line is ActivityEvent & Record<string, unknown> =>
  isRecord(line) && Number.isSafeInteger(line['seq']) && isRecord(line['payload']) && knownTypes.has(String(line['type']));

const isAgentType = (type: string): boolean => type === 'session.born' || type.startsWith('runtime.');
const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

const listNames = {
  type: (type: string) => `type ${type}`,
  family: (family: string) => `family ${family}`,
  session: (workspaceId: string, resumeId: string) => `session ${workspaceId} ${resumeId}`,
};

function listsOf({ type, payload: { workspaceId, resumeId } }: ActivityEvent): string[] {
  // The family comes from the type and not from the registration: `news.ingested` goes under
  // `news`. A family is therefore found by `query` only if its types begin with its name and a
  // dot, agent types aside.
  const lists = [listNames.type(type), listNames.family(isAgentType(type) ? 'agent' : type.split('.', 1)[0]!)];
  if (isAgentType(type) && isText(workspaceId) && isText(resumeId)) lists.push(listNames.session(workspaceId, resumeId));
  return lists;
}

/**
 * An event has one type and so stands in one of the lists, which lets the totals be added: 600 and
 * 600 give 1200, or 12 pages of 100. An empty result still has one page.
 */
function mergedPage(pages: readonly Page<ActivityEvent>[], { page = 1, pageSize = 100 }: PageRequest): Page<ActivityEvent> {
  const entries = pages.flatMap((one) => one.entries).toSorted((a, b) => b.seq - a.seq);
  const total = pages.reduce((sum, one) => sum + one.total, 0);
  const entriesOfPage = entries.slice((page - 1) * pageSize, page * pageSize);
  return { entries: entriesOfPage, total, page, pageSize, totalPages: Math.max(1, Math.ceil(total / pageSize)) };
}
