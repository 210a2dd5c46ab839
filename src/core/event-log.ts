import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { isRecord } from '@corvask/base/is-record.ts';
import { JsonLinesWriter, readJsonLines } from '@corvask/base/json-lines.ts';
import { Newest, pageOfStream, type Page, type PageRequest } from './event-log-page.ts';

export const DEFAULT_BUFFER_SIZE = 500;

export interface EventLogEntry<P = unknown> {
  /** One more than the number handed out before it, also across restarts. */
  seq: number;
  /** Epoch milliseconds. */
  ts: number;
  type: string;
  payload: P;
  /** The `seq` of the entry that caused this one. */
  causedBy?: number;
}

export interface ReadOptions {
  afterSeq?: number | undefined;
  limit?: number | undefined;
  type?: string | undefined;
}

export interface EventLogOptions {
  logPath: string;
  /** How many of the newest entries `recent` can give. */
  bufferSize?: number;
  /** Sees every entry that the file holds while the log opens, in file order. */
  onStored?: (entry: EventLogEntry) => void;
}

type Listener = (entry: EventLogEntry) => void;
export type EventLog = Awaited<ReturnType<typeof createEventLog>>;

/** Opens an append-only log of typed entries. One process may write a file. */
export async function createEventLog({ logPath, bufferSize = DEFAULT_BUFFER_SIZE, onStored }: EventLogOptions) {
  mkdirSync(dirname(logPath), { recursive: true });
  const writer = new JsonLinesWriter(logPath, { mode: 0o600 }); // it tells what agents were asked and said
  const ring = new Newest<EventLogEntry>(bufferSize);
  /** By type of entry; under `undefined` those that hear every one. */
  const listeners = new Map<string | undefined, Set<Listener>>();
  const listen = (type: string | undefined, listener: Listener) => {
    const others = listeners.get(type) ?? new Set();
    listeners.set(type, others.add(listener));
    return () => void others.delete(listener);
  };
  let counter = 0;
  for await (const entry of storedEntries(logPath)) {
    counter = Math.max(counter, entry.seq);
    ring.add(entry);
    onStored?.(entry);
  }

  return {
    /** Gives the new entry once it is in the file and every listener has heard it. */
    async append<P>(type: string, payload: P, { causedBy }: { causedBy?: number | undefined } = {}): Promise<EventLogEntry<P>> {
      counter += 1;
      const entry: EventLogEntry<P> = { seq: counter, ts: Date.now(), type, payload, ...(causedBy !== undefined && { causedBy }) };
      await writer.append(entry);
      ring.add(entry);
      for (const listener of [...(listeners.get(undefined) ?? []), ...(listeners.get(type) ?? [])]) {
        try {
          listener(entry);
        } catch {
          // What a listener does with an entry is no concern of the others, nor of the one who appended it.
        }
      }
      return entry;
    },

    /** Entries of the file, oldest first. */
    async read({ limit = Infinity, ...filter }: ReadOptions = {}): Promise<EventLogEntry[]> {
      const found: EventLogEntry[] = [];
      if (limit < 1) return found;
      for await (const entry of storedEntries(logPath, filter)) {
        found.push(entry);
        if (found.length >= limit) break;
      }
      return found;
    },

    query: ({ type, ...request }: PageRequest & { type?: string | undefined } = {}): Promise<Page<EventLogEntry>> =>
      pageOfStream(storedEntries(logPath, { type }), request),

    /** Like `read`, over the newest entries only and without the disk. */
    recent: ({ limit = Infinity, ...filter }: ReadOptions = {}): EventLogEntry[] =>
      ring
        .list()
        .filter((entry) => passes(entry, filter))
        .slice(0, limit),

    /** The last number handed out. */
    lastSeq: () => counter,

    /** Both give the way to stop listening. */
    subscribe: (listener: Listener): (() => void) => listen(undefined, listener),
    subscribeType: (type: string, listener: Listener): (() => void) => listen(type, listener),

    /** Drops listeners and ring at once and settles when the file has every entry; the log can still append and read. */
    async close(): Promise<void> {
      listeners.clear();
      ring.clear();
      await writer.idle();
    },
  };
}

/** The entries of a log file one after another, without the lines that a crash or a stranger left damaged. */
export async function* storedEntries(path: string, filter: Omit<ReadOptions, 'limit'> = {}): AsyncGenerator<EventLogEntry> {
  for await (const value of readJsonLines(path)) {
    if (isEntry(value) && passes(value, filter)) yield value;
  }
}

const isEntry = (value: unknown): value is EventLogEntry => isRecord(value) && Number.isSafeInteger(value['seq']) && 'type' in value;

const passes = (entry: EventLogEntry, { afterSeq = 0, type }: Omit<ReadOptions, 'limit'>): boolean =>
  entry.seq > afterSeq && (type === undefined || entry.type === type);
