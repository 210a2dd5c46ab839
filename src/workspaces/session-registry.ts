import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { ifMissing } from '@corvask/base/error-code.ts';
import { importOlderList } from '../core/older-list.ts';
import type { StructuredLogger } from '../core/logger.ts';
import { RecordLog, type ListPage, type ListPageRequest } from '../core/record-log.ts';
import { sessionRecordOf, sessionRecordSchema, type SessionRecord } from './session-record.ts';

export const MAX_SESSION_TITLE = 200;

/** What may change on a record besides its state; a field given as undefined is cleared. */
export type SessionPatch = Partial<
  Pick<
    SessionRecord,
    | 'lastActiveAt'
    | 'surface'
    | 'title'
    | 'fallbackTitle'
    | 'firstPrompt'
    | 'firstPromptProblem'
    | 'sourceRunId'
    | 'resumeHint'
    | 'scrollbackFile'
  >
>;

/** What a record takes over from an execution of its Session; times are epoch milliseconds. */
export interface ProjectedExecution {
  workspaceId: string;
  recordId: string;
  resumeId: string;
  phase: 'starting' | 'running' | 'stopping' | 'ended' | 'failed' | 'interrupted';
  surface: NonNullable<SessionRecord['surface']>;
  requestedAt: number;
  startedAt?: number | undefined;
  finishedAt?: number | undefined;
}

/**
 * The Sessions of every workspace. Callers never change a record themselves: each change makes a new one. A change whose write
 * fails counts all the same and goes out with the next.
 */
export class SessionRegistry {
  readonly #records: RecordLog<SessionRecord>;

  private constructor(records: RecordLog<SessionRecord>) {
    this.#records = records;
  }

  /** Older releases had a file for each workspace in the directory "sessions". */
  static async load(stateRoot: string, logger: StructuredLogger, onProgress?: (done: number) => void): Promise<SessionRegistry> {
    const records = await RecordLog.open<SessionRecord>({
      path: join(stateRoot, 'session-records.jsonl'),
      parse: (line) => sessionRecordSchema.safeParse(line).data,
      id: ({ id }) => id,
      at: ({ lastActiveAt }) => Date.parse(lastActiveAt) || 0,
      lists: listsOf,
      mode: 0o600,
      sync: true,
      log: logger,
      onProgress,
    });
    const directory = join(stateRoot, 'sessions');
    for (const name of await readdir(directory).catch(ifMissing([]))) {
      if (!/^[A-Za-z0-9_-]+\.json$/.test(name)) continue;
      await importOlderList({
        path: join(directory, name),
        key: 'records',
        convert: sessionRecordOf,
        into: records,
        log: logger,
        onProgress,
      });
    }
    return new SessionRegistry(records);
  }

  get hasAllRecords(): boolean {
    return this.#records.hasAllRecords;
  }

  /** To be awaited before what seems missing is made. */
  catchUp(): Promise<void> {
    return this.#records.catchUp();
  }

  /** The last active first. */
  listFor(wsId: string, limit: number): SessionRecord[] {
    return this.#records.newest({ list: listNames.workspace(wsId), limit });
  }

  /** Part of the same list. */
  pageOf(wsId: string, request: Omit<ListPageRequest<SessionRecord>, 'list'>): ListPage<SessionRecord> {
    return this.#records.pageOf({ ...request, list: listNames.workspace(wsId) });
  }

  /** The first page, with all that run before it. */
  firstPageOf(wsId: string, limit: number, isWanted: (record: SessionRecord) => boolean): ListPage<SessionRecord> {
    const { items, before } = this.pageOf(wsId, { limit, isWanted });
    const olderRunning = this.running(wsId).filter((record) => isWanted(record) && !items.some(({ id }) => id === record.id));
    return { items: [...olderRunning, ...items], before };
  }

  /** All of a workspace or of the home, the last active first; none may change meanwhile. */
  each(wsId?: string): Iterable<SessionRecord> {
    return this.#records.each(wsId === undefined ? undefined : listNames.workspace(wsId));
  }

  count(wsId?: string): number {
    return this.#records.count(wsId === undefined ? undefined : listNames.workspace(wsId));
  }

  /** Those that run, in one workspace or in all. */
  running(wsId?: string): SessionRecord[] {
    return [...this.#records.each(listNames.running)].filter((record) => wsId === undefined || record.wsId === wsId);
  }

  get(wsId: string, id: string): SessionRecord | undefined {
    const record = this.findById(id);
    return record?.wsId === wsId ? record : undefined;
  }

  findById(id: string): SessionRecord | undefined {
    return this.#records.get(id);
  }

  findBySourceRunId(wsId: string, sourceRunId: string): SessionRecord | undefined {
    return this.#newestIn(listNames.run(wsId, sourceRunId));
  }

  findByResumeId(wsId: string, resumeId: string): SessionRecord | undefined {
    return this.#newestIn(listNames.identity(wsId, resumeId));
  }

  /** The record is there before the call returns, so that no other Session can get its id or name meanwhile. */
  async create(record: SessionRecord): Promise<void> {
    if (this.findById(record.id) !== undefined) throw new Error(`session record already exists: ${record.id}`);
    if (this.findByResumeId(record.wsId, record.resumeId) !== undefined) {
      throw new Error(`session record already exists for resume identity: ${record.resumeId}`);
    }
    await this.#records.put(record);
  }

  async update(wsId: string, id: string, patch: SessionPatch): Promise<SessionRecord | undefined> {
    const record = this.get(wsId, id);
    if (record === undefined) return undefined;
    if ('state' in patch) throw new Error('Session state belongs to SessionExecutionManager');
    const updated = { ...record, ...patch };
    await this.#records.put(updated);
    return updated;
  }

  async removeAllFor(wsId: string): Promise<void> {
    for (let some = this.listFor(wsId, REMOVED_AT_ONCE); some.length > 0; some = this.listFor(wsId, REMOVED_AT_ONCE)) {
      await Promise.all(some.map(({ id }) => this.#records.remove(id)));
    }
  }

  /** The next sticky short name of an agent's Sessions: one that none of them has. */
  nextName(wsId: string, agent: string, prefix: string): string {
    const latest = Number(this.#newestIn(listNames.agent(wsId, agent))?.name.slice(prefix.length)) || 0;
    let number = Math.max(latest, this.#records.count(listNames.agent(wsId, agent))) + 1;
    while (this.#records.count(listNames.name(wsId, `${prefix}${number}`)) > 0) number += 1;
    return `${prefix}${number}`;
  }

  async projectExecution(execution: ProjectedExecution): Promise<void> {
    const record = this.get(execution.workspaceId, execution.recordId);
    if (record === undefined) return;
    if (record.resumeId !== execution.resumeId) throw new Error('Execution identity mismatch');
    await this.#records.put({
      ...record,
      state: execution.phase === 'running' || execution.phase === 'stopping' ? 'running' : 'paused',
      surface: execution.surface,
      ...(execution.surface !== 'headless' && { ownerSurface: execution.surface }),
      lastActiveAt: new Date(execution.finishedAt ?? execution.startedAt ?? execution.requestedAt).toISOString(),
    });
  }

  close(): Promise<void> {
    return this.#records.close();
  }

  #newestIn(list: string): SessionRecord | undefined {
    return this.#records.newest({ list, limit: 1 })[0];
  }
}

const REMOVED_AT_ONCE = 100;
const listNames = {
  running: 'running',
  workspace: (wsId: string) => `in ${wsId}`,
  agent: (wsId: string, agent: string) => `agent ${wsId} ${agent}`,
  name: (wsId: string, name: string) => `name ${wsId} ${name}`,
  identity: (wsId: string, resumeId: string) => `identity ${wsId} ${resumeId}`,
  run: (wsId: string, runId: string) => `run ${wsId} ${runId}`,
};

const listsOf = ({ wsId, resumeId, agent, name, state, sourceRunId }: SessionRecord): string[] => [
  listNames.workspace(wsId),
  listNames.agent(wsId, agent),
  listNames.name(wsId, name),
  listNames.identity(wsId, resumeId),
  ...(sourceRunId === undefined ? [] : [listNames.run(wsId, sourceRunId)]),
  ...(state === 'running' ? [listNames.running] : []),
];

export function normalizeSessionTitle(title: string | undefined): string | undefined {
  return title?.trim().slice(0, MAX_SESSION_TITLE) || undefined;
}

type Titled = Pick<SessionRecord, 'title' | 'fallbackTitle'>;

export const sessionPreferredTitle = ({ title, fallbackTitle }: Titled): string | undefined =>
  title?.trim() || fallbackTitle?.trim() || undefined;

export const sessionDisplayTitle = (record: Titled & Pick<SessionRecord, 'name'>): string => sessionPreferredTitle(record) ?? record.name;
