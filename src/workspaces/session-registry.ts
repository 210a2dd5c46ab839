import { mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { loadJsonFile } from '@corvask/base/json-file.ts';
import { SnapshotFile } from '@corvask/base/snapshot-file.ts';
import type { StructuredLogger } from '../core/logger.ts';
import { parseRoster, rosterText, type SessionRecord } from './session-record.ts';

export const MAX_SESSION_TITLE = 200;

/** What may change on a record besides its state; a field given as undefined is cleared. */
export type SessionPatch = Partial<
  Pick<SessionRecord, 'lastActiveAt' | 'surface' | 'title' | 'fallbackTitle' | 'sourceRunId' | 'resumeHint' | 'scrollbackFile'>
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

type Roster = Map<string, SessionRecord>;
const workspaceId = /^[A-Za-z0-9_-]+$/;

/**
 * The Sessions of every workspace, one roster file each. Lookups answer from memory with the stored records themselves:
 * what a caller changes on one in place is written with the workspace's next write.
 */
export class SessionRegistry {
  readonly #directory: string;
  readonly #logger: StructuredLogger;
  readonly #rosters = new Map<string, Roster>();
  readonly #loading = new Map<string, Promise<Roster>>();
  readonly #files = new Map<string, SnapshotFile>();

  private constructor(directory: string, logger: StructuredLogger) {
    this.#directory = directory;
    this.#logger = logger;
  }

  static async load(stateRoot: string, logger: StructuredLogger): Promise<SessionRegistry> {
    const registry = new SessionRegistry(join(stateRoot, 'sessions'), logger);
    await mkdir(registry.#directory, { recursive: true });
    for (const name of await readdir(registry.#directory)) {
      const wsId = name.replace(/\.json$/, '');
      if (wsId !== name && workspaceId.test(wsId)) await registry.ensureLoaded(wsId);
    }
    return registry;
  }

  async ensureLoaded(wsId: string): Promise<void> {
    await this.#roster(wsId);
  }

  /** Oldest first; none for a workspace that is not loaded. */
  listFor(wsId: string): SessionRecord[] {
    return this.#records(wsId).toSorted((a, b) => Number(a.createdAt > b.createdAt) - Number(a.createdAt < b.createdAt));
  }

  listAll(): SessionRecord[] {
    return [...this.#rosters.values()].flatMap((roster) => [...roster.values()]);
  }

  get(wsId: string, id: string): SessionRecord | undefined {
    return this.#rosters.get(wsId)?.get(id);
  }

  findById(id: string): SessionRecord | undefined {
    for (const roster of this.#rosters.values()) {
      const record = roster.get(id);
      if (record !== undefined) return record;
    }
    return undefined;
  }

  findBySourceRunId(wsId: string, sourceRunId: string): SessionRecord | undefined {
    return this.#records(wsId).find((record) => record.sourceRunId === sourceRunId);
  }

  findByResumeId(wsId: string, resumeId: string): SessionRecord | undefined {
    return this.#records(wsId).find((record) => record.resumeId === resumeId);
  }

  /** Once the workspace is loaded, the record is there before the call returns: nobody else can take its id or name meanwhile. */
  async create(record: SessionRecord): Promise<void> {
    const roster = this.#rosters.get(record.wsId) ?? (await this.#roster(record.wsId));
    if (roster.has(record.id)) throw new Error(`session record already exists: ${record.id}`);
    if (this.findByResumeId(record.wsId, record.resumeId) !== undefined) {
      throw new Error(`session record already exists for resume identity: ${record.resumeId}`);
    }
    roster.set(record.id, record);
    await this.flush(record.wsId);
  }

  /** Gives the updated record, undefined when there is none. */
  async update(wsId: string, id: string, patch: SessionPatch): Promise<SessionRecord | undefined> {
    const record = (await this.#roster(wsId)).get(id);
    if (record === undefined) return undefined;
    if ('state' in patch) throw new Error('Session state belongs to SessionExecutionManager');
    Object.assign(record, patch);
    await this.flush(wsId);
    return record;
  }

  async remove(wsId: string, id: string): Promise<SessionRecord | undefined> {
    const roster = await this.#roster(wsId);
    const record = roster.get(id);
    if (record === undefined) return undefined;
    roster.delete(id);
    await this.flush(wsId);
    return record;
  }

  async removeAllFor(wsId: string): Promise<SessionRecord[]> {
    const roster = await this.#roster(wsId);
    const removed = [...roster.values()];
    if (removed.length === 0) return removed;
    roster.clear();
    await this.flush(wsId);
    return removed;
  }

  /** The next sticky short name of an agent's Sessions: one above the highest number in use. */
  nextName(wsId: string, agent: string, prefix: string): string {
    const numbers = this.#records(wsId)
      .filter((record) => record.agent === agent && record.name.startsWith(prefix))
      .map(({ name }) => name.slice(prefix.length))
      .filter((rest) => /^\d+$/.test(rest))
      .map(Number);
    return `${prefix}${Math.max(0, ...numbers) + 1}`;
  }

  /** Writes the workspace's roster as it is now. A failed write reaches the caller and leaves memory ahead of the file. */
  async flush(wsId: string): Promise<void> {
    const path = this.#path(wsId);
    const roster = this.#rosters.get(wsId);
    if (roster === undefined) return;
    const file = this.#files.get(wsId) ?? new SnapshotFile(path, () => rosterText(roster.values()), { mode: 0o600 });
    this.#files.set(wsId, file);
    await file.save();
  }

  /** Copies the state of an execution into its record. */
  async projectExecution(execution: ProjectedExecution): Promise<void> {
    const record = (await this.#roster(execution.workspaceId)).get(execution.recordId);
    if (record === undefined) return;
    if (record.resumeId !== execution.resumeId) throw new Error('Execution identity mismatch');
    record.state = execution.phase === 'running' || execution.phase === 'stopping' ? 'running' : 'paused';
    record.surface = execution.surface;
    record.lastActiveAt = new Date(execution.finishedAt ?? execution.startedAt ?? execution.requestedAt).toISOString();
    await this.flush(execution.workspaceId);
  }

  #records(wsId: string): SessionRecord[] {
    return [...(this.#rosters.get(wsId)?.values() ?? [])];
  }

  #path(wsId: string): string {
    if (!workspaceId.test(wsId)) throw new Error(`invalid workspace id for a session roster: ${JSON.stringify(wsId)}`);
    return join(this.#directory, `${wsId}.json`);
  }

  #roster(wsId: string): Promise<Roster> | Roster {
    const loaded = this.#rosters.get(wsId);
    if (loaded !== undefined) return loaded;
    // Calls at once share one read: a second one would put the file's old content over what the first caller changed since.
    const loading = this.#loading.get(wsId) ?? this.#read(wsId).finally(() => this.#loading.delete(wsId));
    this.#loading.set(wsId, loading);
    return loading;
  }

  async #read(wsId: string): Promise<Roster> {
    const path = this.#path(wsId);
    let roster: Roster;
    try {
      const stored = await loadJsonFile(path);
      roster = stored === undefined ? new Map() : parseRoster(stored);
    } catch (err) {
      this.#logger.error('session_registry.load_failed', { wsId, path, err });
      throw err;
    }
    this.#rosters.set(wsId, roster);
    return roster;
  }
}

export function normalizeSessionTitle(title: string | undefined): string | undefined {
  return title?.trim().slice(0, MAX_SESSION_TITLE) || undefined;
}

type Titled = Pick<SessionRecord, 'title' | 'fallbackTitle'>;

export const sessionPreferredTitle = ({ title, fallbackTitle }: Titled): string | undefined =>
  title?.trim() || fallbackTitle?.trim() || undefined;

export const sessionDisplayTitle = (record: Titled & Pick<SessionRecord, 'name'>): string => sessionPreferredTitle(record) ?? record.name;

/** How others call the agent behind a Session: by the name it was given, else by what it works on. */
export const sessionCoworkerLabel = (
  record: (Titled & Pick<SessionRecord, 'name'>) | undefined,
  displayName: string | undefined,
): string | undefined => displayName?.trim() || (record && sessionDisplayTitle(record));
