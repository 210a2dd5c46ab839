// What tools were called with and what they gave: an append-only log that the owner can page through.
import { join } from 'node:path';
import { isRecord } from '@corvask/base/is-record.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import { highestSeq } from './event-log.ts';
import type { StructuredLogger } from './logger.ts';
import { RecordLog, type Page, type PageRequest } from './record-log.ts';

export interface ToolCallRecord {
  /** One more than that of the record before it. */
  seq: number;
  id: string;
  sessionId?: string | undefined;
  name: string;
  input: unknown;
  output: string;
  status: 'ok' | 'error';
  durationMs: number;
  /** When the call began, in epoch milliseconds. */
  timestamp: number;
}

type StartedCall = Pick<ToolCallRecord, 'id' | 'name' | 'input' | 'sessionId' | 'timestamp'>;

export type ToolCallLog = Awaited<ReturnType<typeof createToolCallLog>>;

const toolCallLogPath = (home: string) => join(home, 'data', 'tool-calls', 'tool-calls.jsonl');

export async function createToolCallLog({
  home,
  log,
  onProgress,
  now = Date.now,
}: {
  home: string;
  log: Pick<StructuredLogger, 'warn' | 'tellOwner'>;
  onProgress?: (done: number) => void;
  now?: () => number;
}) {
  const path = toolCallLogPath(home);
  const calls = await RecordLog.open<ToolCallRecord>({
    path,
    parse: (line) => (isCall(line) ? line : undefined),
    id: ({ seq }) => String(seq),
    at: ({ seq }) => seq,
    lists: ({ name }) => [name],
    indexesLate: true,
    log,
    onProgress,
  });
  const started = new Map<string, StartedCall>();
  const listeners = new Set<(record: ToolCallRecord) => void>();
  let lastSeq = Math.max(calls.newest({ limit: 1 })[0]?.seq ?? 0, await highestSeq(path));

  return {
    start(id: string, name: string, input: unknown, sessionId?: string): void {
      started.set(id, { id, ...(sessionId !== undefined && { sessionId }), name, input, timestamp: now() });
    },

    /** Records a call that was started, and does nothing for any other. */
    async complete(id: string, output: string): Promise<void> {
      const call = started.get(id);
      if (call === undefined) return;
      started.delete(id);
      lastSeq += 1;
      const { timestamp, ...rest } = call;
      const status = isErrorOutput(output) ? 'error' : 'ok';
      const record: ToolCallRecord = { seq: lastSeq, ...rest, output, status, durationMs: now() - timestamp, timestamp };
      await calls.put(record);
      for (const listener of listeners) {
        try {
          listener(record);
        } catch {
          // A listener that fails must not keep the others, or the tool's caller, from going on.
        }
      }
    },

    /** Forgets the calls that were started and never ended. */
    flushPending: (): void => started.clear(),

    query: ({ name, ...request }: PageRequest & { name?: string | undefined } = {}): Page<ToolCallRecord> => calls.page(name, request),

    /** Those after `afterSeq` among the newest five hundred, oldest first. */
    recent: ({ afterSeq = 0, limit = RECENT_CALLS, name }: { afterSeq?: number; limit?: number; name?: string | undefined } = {}) =>
      calls.since(Math.max(afterSeq, lastSeq - RECENT_CALLS), { list: name, limit }),

    lastSeq: (): number => lastSeq,

    /** Gives the way to stop listening. */
    subscribe(listener: (record: ToolCallRecord) => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },

    async close(): Promise<void> {
      listeners.clear();
      started.clear();
      await calls.close();
    },
  };
}

const RECENT_CALLS = 500;

const isCall = (value: unknown): value is ToolCallRecord => isRecord(value) && Number.isSafeInteger(value['seq']) && 'name' in value;

function isErrorOutput(output: string): boolean {
  const value = jsonValue(output);
  return /^error(:| -)/i.test(output) || (isRecord(value) && 'error' in value);
}
