import { jsonListSerializer } from '@corvask/base/json-list.ts';
import { SnapshotFile } from '@corvask/base/snapshot-file.ts';
import * as z from 'zod';
import type { StructuredLogger } from '#src/core/logger.ts';
import { readStored, foreignChangeListener } from '#src/core/stored-file.ts';
import { RecordLog } from '#src/core/record-log.ts';
import { executionRecordSchema, isFinished, type SessionExecutionRecord } from './execution.ts';

const fileSchema = z.strictObject({ version: z.literal(1), records: z.array(executionRecordSchema) });

/** As many finished executions stay in the file that each step writes anew. */
const KEPT_FINISHED = 20;

export interface ExecutionJournalOptions {
  path: string;
  log: Pick<StructuredLogger, 'warn' | 'tellOwner'>;
  onProgress?: ((done: number) => void) | undefined;
}

const listNames = {
  workspace: (workspaceId: string) => `in ${workspaceId}`,
};

/** Of one that is over. */
const endOf = ({ requestedAt, finishedAt = requestedAt }: SessionExecutionRecord): number => finishedAt;

export type ExecutionJournal = Awaited<ReturnType<typeof openExecutionJournal>>;

/**
 * Every execution there ever was. Those that are not over and the newest others are in memory and in one file, which is
 * written whole; older ones move to a log beside it. Memory is ahead of the file: a write carries all that failed before.
 */
export async function openExecutionJournal({ path, log, onProgress }: ExecutionJournalOptions) {
  const stored = await readStored(path, (content) => fileSchema.parse(content), log);
  const records = new Map(stored?.records.map((record) => [record.executionId, record]));
  const historyPath = `${path}.history.jsonl`;
  const history = await RecordLog.open<SessionExecutionRecord>({
    path: historyPath,
    parse: (line) => executionRecordSchema.safeParse(line).data,
    id: ({ executionId }) => executionId,
    at: endOf,
    lists: ({ resumeId, workspaceId }) => [resumeId, listNames.workspace(workspaceId)],
    indexVersion: 2,
    mode: 0o600,
    sync: true,
    log,
    onProgress,
  });
  let moving: Promise<void> | undefined;

  const textOf = jsonListSerializer({ isFinal: isFinished });
  const file = new SnapshotFile(path, () => textOf(records.values()), { mode: 0o600, onForeignChange: foreignChangeListener(log) });

  /** A record is in the log before it leaves the file. A crash in between leaves it in both, which readers see to. */
  const archiveFinished = async () => {
    const old = [...records.values()].filter(isFinished).slice(0, -KEPT_FINISHED);
    try {
      await Promise.all(old.map((record) => history.put(record)));
      for (const { executionId } of old) records.delete(executionId);
    } catch (err) {
      log.warn('session_execution.history_write_failed', { path: historyPath, err });
    }
  };

  return {
    /** The records themselves, in the order in which they were made; what changes on them goes out with the next `save`. */
    unfinished: (): SessionExecutionRecord[] => [...records.values()].filter((record) => !isFinished(record)),

    add: (record: SessionExecutionRecord): void => void records.set(record.executionId, record),

    /** Settles once the file holds everything that changed before this call. */
    async save(): Promise<void> {
      if (records.size > KEPT_FINISHED) {
        moving ??= archiveFinished().finally(() => (moving = undefined));
        await moving;
      }
      await file.save();
    },

    /** Copies of the newest ones, of one Session or of all, oldest first. */
    async list(resumeId: string | undefined, limit: number): Promise<SessionExecutionRecord[]> {
      const isOfSession = (record: SessionExecutionRecord) => resumeId === undefined || record.resumeId === resumeId;
      const recent = [...records.values()].filter(isOfSession).map((record) => structuredClone(record));
      const old = history.pageOf({ list: resumeId, limit, isWanted: ({ executionId }) => !records.has(executionId) }).items;
      return [...old, ...recent].toSorted((a, b) => a.requestedAt - b.requestedAt).slice(-limit);
    },

    /** Copies of those of a workspace that were not over at this time, in no order. */
    activeSince(workspaceId: string, time: number): SessionExecutionRecord[] {
      const ranSince = (record: SessionExecutionRecord) => !isFinished(record) || endOf(record) >= time;
      const recent = [...records.values()].filter((record) => record.workspaceId === workspaceId && ranSince(record));
      const old: SessionExecutionRecord[] = [];
      for (const record of history.each(listNames.workspace(workspaceId))) {
        if (!ranSince(record)) break; // the one that ended last comes first
        if (!records.has(record.executionId)) old.push(record);
      }
      return structuredClone([...old, ...recent]);
    },

    close: (): Promise<void> => history.close(),

    async find(executionId: string): Promise<Readonly<SessionExecutionRecord> | undefined> {
      return records.get(executionId) ?? history.get(executionId);
    },
  };
}
