import { constants } from 'node:fs';
import { isRecord } from '@corvask/base/is-record.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import { JsonLinesWriter, readLinesBackwards } from '@corvask/base/json-lines.ts';
import { mayOpen, portionsOf } from './record-portions.ts';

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

export type EventLog = Awaited<ReturnType<typeof createEventLog>>;

/** Opens an append-only log of typed entries. One process may write a file. */
export async function createEventLog({ logPath }: { logPath: string }) {
  const writer = new JsonLinesWriter(logPath, { mode: 0o600 });
  let lastSeq = await highestSeq(logPath);
  return {
    /** Gives the new entry once it is in the file. */
    async append<P>(type: string, payload: P): Promise<EventLogEntry<P>> {
      lastSeq += 1;
      const entry = { seq: lastSeq, ts: Date.now(), type, payload };
      await writer.append(entry);
      return entry;
    },
    close: (): Promise<void> => writer.idle(),
  };
}

/** Lines that are appended at the same time may be out of order, so the highest number is sought among the last ones. */
const MAX_LINES_READ = 100;

/**
 * The last number that was handed out in a log whose lines have a `seq`, 0 for a new one. A file that may not be read has none above
 * the clock. With `countsCutLine`, the number of a line that was cut short counts, too.
 */
export async function highestSeq(path: string, countsCutLine = false): Promise<number> {
  let [highest, linesRead] = [0, 0];
  for (const portion of portionsOf(path)) {
    if (!mayOpen(portion, constants.O_RDONLY)) return Math.max(highest, Date.now());
    for await (const line of readLinesBackwards(portion)) {
      highest = Math.max(highest, seqOf(line, countsCutLine));
      if (line !== '') linesRead += 1;
      if (linesRead === MAX_LINES_READ) return highest;
    }
  }
  return highest;
}

function seqOf(line: string, isUsedUp: boolean): number {
  const value = jsonValue(line);
  if (value === undefined) return isUsedUp ? Number(/^\{"seq":(\d{1,15}),/.exec(line)?.[1] ?? 0) : 0;
  return isRecord(value) && Number.isSafeInteger(value['seq']) ? Number(value['seq']) : 0;
}
