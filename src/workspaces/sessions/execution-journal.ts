import { JsonLinesWriter, readLines } from '@corvask/base/json-lines.ts';
import { readJson } from '@corvask/base/json-file.ts';
import { jsonListText } from '@corvask/base/json-list.ts';
import { SnapshotFile } from '@corvask/base/snapshot-file.ts';
import * as z from 'zod';
import type { StructuredLogger } from '#src/core/logger.ts';
import { executionRecordSchema, isFinished, type SessionExecutionRecord } from './execution.ts';

const fileSchema = z.strictObject({ version: z.literal(1), records: z.array(executionRecordSchema) });

/** As many finished executions stay in the file that each step writes anew. */
const KEPT_FINISHED = 1000;

export type ExecutionJournal = Awaited<ReturnType<typeof openExecutionJournal>>;

/**
 * Every execution there ever was. Those that are not over and the newest others are in memory and in one file, which is
 * written whole; older ones move to a log beside it. Memory is ahead of the file: a write carries all that failed before.
 */
export async function openExecutionJournal({ path, log }: { path: string; log: Pick<StructuredLogger, 'warn'> }) {
  const stored = await readJson(path, fileSchema, { version: 1, records: [] });
  const records = new Map(stored.records.map((record) => [record.executionId, record]));
  const historyPath = `${path}.history.jsonl`;
  const history = new JsonLinesWriter(historyPath, { mode: 0o600, sync: true });
  let moving: Promise<void> | undefined;

  const textOf = jsonListText({ isFinal: isFinished });
  const file = new SnapshotFile(path, () => textOf(records.values()), { mode: 0o600 });

  /** A record is in the log before it leaves the file. A crash in between leaves it in both, which readers see to. */
  const moveOld = async () => {
    const old = [...records.values()].filter(isFinished).slice(0, -KEPT_FINISHED);
    try {
      await Promise.all(old.map((record) => history.append(record)));
      for (const { executionId } of old) records.delete(executionId);
    } catch (err) {
      log.warn('session_execution.history_write_failed', { path: historyPath, err });
    }
  };

  /** Those of the log that hold `text`, oldest first. Parsing takes the time, so most lines are told by their text. */
  async function* moved(text: string): AsyncGenerator<SessionExecutionRecord> {
    for await (const line of readLines(historyPath)) {
      const { data: record } = line.includes(text) ? executionRecordSchema.safeParse(parsed(line)) : {};
      if (record !== undefined) yield record;
    }
  }

  return {
    /** The records themselves, in the order in which they were made; what changes on them goes out with the next `save`. */
    unfinished: (): SessionExecutionRecord[] => [...records.values()].filter((record) => !isFinished(record)),

    add: (record: SessionExecutionRecord): void => void records.set(record.executionId, record),

    /** Settles once the file holds everything that changed before this call. */
    async save(): Promise<void> {
      if (records.size > KEPT_FINISHED) {
        moving ??= moveOld().finally(() => (moving = undefined));
        await moving;
      }
      await file.save();
    },

    /** Copies, oldest first. */
    async list(resumeId?: string): Promise<SessionExecutionRecord[]> {
      const isAsked = (record: SessionExecutionRecord) => resumeId === undefined || record.resumeId === resumeId;
      const recent = [...records.values()].filter(isAsked).map((record) => structuredClone(record)); // some may move meanwhile
      const known = new Set(recent.map(({ executionId }) => executionId));
      const old: SessionExecutionRecord[] = [];
      for await (const record of moved(resumeId === undefined ? '' : JSON.stringify(resumeId))) {
        if (!isAsked(record) || known.has(record.executionId)) continue;
        known.add(record.executionId);
        old.push(record);
      }
      return [...old, ...recent].toSorted((a, b) => a.requestedAt - b.requestedAt);
    },

    async find(executionId: string): Promise<Readonly<SessionExecutionRecord> | undefined> {
      const recent = records.get(executionId);
      if (recent !== undefined) return recent;
      for await (const record of moved(JSON.stringify(executionId))) if (record.executionId === executionId) return record;
      return undefined;
    },
  };
}

function parsed(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return undefined; // cut short by a crash; what it held is still in the file
  }
}
