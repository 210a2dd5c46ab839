import { isDeepStrictEqual } from 'node:util';
import { isRecord } from '@corvask/base/is-record.ts';
import type { OwnFile } from '@corvask/base/own-file.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';
import { freeTag, hasTag, type WorkspaceMeta } from './workspace-registry.ts';

/** What an offboarded workspace leaves to the Sessions that continue its work. */
export interface WorkspaceHandoff {
  preparedAt: string;
  reason: string;
  notes?: string | undefined;
  /** As git lists them: two status letters, a blank, the path. */
  dirtyFiles: string[];
  openIssueIds: string[];
  scheduledIssueIds: string[];
  resumeIds: string[];
  /** From a retiring Session to the one that succeeds it, by resume id. */
  successors?: Record<string, string> | undefined;
  sessionRecords: number;
}

const text = z.string();
const optionalText = text.optional().catch(undefined);

export const recordSchema = z.object({
  id: text,
  /** Free for others once the workspace has left the registry. */
  tag: text,
  /** Where it lies, lay or will lie while it is active. */
  activeDir: text,
  createdAt: text,
  template: optionalText,
  spawnedFromVersion: optionalText,
  chats: text.array().optional().catch(undefined),
  lifecycle: z.enum(['active', 'offboarding', 'departed', 'restoring', 'purging', 'purged']),
  updatedAt: text,
  departedDir: optionalText,
  departedAt: optionalText,
  restoredAt: optionalText,
  purgedAt: optionalText,
  /** Why it was offboarded. */
  reason: optionalText,
  handoff: z.custom<WorkspaceHandoff>(isRecord).optional().catch(undefined),
  absorbedIntoWorkspaceId: text.optional(),
  absorbedAt: text.optional(),
  /** In the workspace that absorbed it. */
  absorbCommit: text.optional(),
  /** Carried over from files of older releases. */
  legacyImported: z.boolean().optional().catch(undefined),
});
export type WorkspaceCatalogRecord = Readonly<z.infer<typeof recordSchema>>;
export type WorkspaceLifecycle = WorkspaceCatalogRecord['lifecycle'];

type Records = ReadonlyMap<string, WorkspaceCatalogRecord>;
type Changes = Partial<WorkspaceCatalogRecord> & Pick<WorkspaceCatalogRecord, 'lifecycle'>;

/**
 * Every workspace there ever was, so that no id is given out twice. Callers check
 * whether a change is allowed. Memory follows the file: a change that cannot be written has not happened.
 */
export class WorkspaceCatalog {
  readonly #file: OwnFile;
  readonly #saveActive: (workspaces: WorkspaceMeta[]) => Promise<void>;
  readonly #writes = new WriteQueue();
  #records: Records;
  #active: ReadonlyMap<string, WorkspaceMeta>;

  /** For `openWorkspaceLists`. `saveActive` gets the active workspaces whenever they have changed, and never fails. */
  constructor(file: OwnFile, records: readonly WorkspaceCatalogRecord[], saveActive: (workspaces: WorkspaceMeta[]) => Promise<void>) {
    this.#file = file;
    this.#saveActive = saveActive;
    this.#records = byId(records);
    this.#active = activeOf(records);
  }

  get active(): ReadonlyMap<string, WorkspaceMeta> {
    return this.#active;
  }

  get(id: string): WorkspaceCatalogRecord | null {
    return this.#records.get(id) ?? null;
  }

  hasId(id: string): boolean {
    return this.#records.has(id);
  }

  /** Those in one of the given lifecycles, or all; the last changed first. */
  list({ lifecycle }: { lifecycle?: WorkspaceLifecycle | readonly WorkspaceLifecycle[] } = {}): WorkspaceCatalogRecord[] {
    const lifecycles = lifecycle === undefined ? undefined : [lifecycle].flat();
    return [...this.#records.values()]
      .filter((record) => lifecycles?.includes(record.lifecycle) ?? true)
      .toSorted((a, b) => Number(a.updatedAt < b.updatedAt) - Number(a.updatedAt > b.updatedAt));
  }

  recordCreated(workspace: WorkspaceMeta): Promise<WorkspaceCatalogRecord> {
    return this.#writes.run(async () => {
      if (this.hasId(workspace.id)) throw new Error(`workspace id is permanently reserved: ${workspace.id}`);
      if (hasTag(this.#active.values(), workspace.tag)) throw new Error(`workspace tag already in use: ${workspace.tag}`);
      return this.#put(recordFromMeta(workspace));
    });
  }

  /** Notes of each workspace in which chats it answers. */
  setChats(chatsOf: (record: WorkspaceCatalogRecord) => string[] | undefined): Promise<void> {
    return this.#writes.run(() =>
      this.#save([...this.#records.values()].map((record) => recordSchema.parse({ ...record, chats: chatsOf(record) }))),
    );
  }

  beginOffboarding(request: {
    meta: WorkspaceMeta;
    departedDir: string;
    reason: string;
    handoff: WorkspaceHandoff;
  }): Promise<WorkspaceCatalogRecord> {
    const { meta, ...offboarding } = request;
    return this.#writes.run(() => {
      const record = this.get(meta.id) ?? recordFromMeta(meta);
      return this.#put({ ...record, activeDir: meta.dir, lifecycle: 'offboarding', updatedAt: now(), ...offboarding });
    });
  }

  /** Only as long as nothing has been moved. */
  cancelOffboarding(id: string): Promise<WorkspaceCatalogRecord> {
    return this.#change(id, { lifecycle: 'active' });
  }

  markDeparted(id: string, at = now()): Promise<WorkspaceCatalogRecord> {
    return this.#change(id, { lifecycle: 'departed', departedAt: at, updatedAt: at });
  }

  markAbsorbed(absorption: { id: string; targetWorkspaceId: string; commit: string; at?: string }): Promise<WorkspaceCatalogRecord> {
    const { id, targetWorkspaceId, commit, at = now() } = absorption;
    const absorbed = { absorbedIntoWorkspaceId: targetWorkspaceId, absorbedAt: at, absorbCommit: commit };
    return this.#change(id, { lifecycle: 'departed', ...absorbed, updatedAt: at });
  }

  beginRestoring(id: string): Promise<WorkspaceCatalogRecord> {
    return this.#change(id, { lifecycle: 'restoring' });
  }

  /** A workspace that comes back stands on its own again, also one that had been absorbed. */
  markActive({ id, tag, dir }: Pick<WorkspaceMeta, 'id' | 'tag' | 'dir'>, at = now()): Promise<WorkspaceCatalogRecord> {
    return this.#change(id, { tag, activeDir: dir, lifecycle: 'active', restoredAt: at, ...notAbsorbed, updatedAt: at });
  }

  beginPurging(id: string): Promise<WorkspaceCatalogRecord> {
    return this.#change(id, { lifecycle: 'purging' });
  }

  markPurged(id: string, at = now()): Promise<WorkspaceCatalogRecord> {
    return this.#change(id, { lifecycle: 'purged', purgedAt: at, updatedAt: at });
  }

  #change(id: string, changes: Changes): Promise<WorkspaceCatalogRecord> {
    return this.#writes.run(() => {
      const record = this.get(id);
      if (record === null) throw new Error(`workspace catalog record not found: ${id}`);
      return this.#put({ ...record, updatedAt: now(), ...changes });
    });
  }

  /** While a workspace is away, another one may have got its tag. */
  async #put(changed: WorkspaceCatalogRecord): Promise<WorkspaceCatalogRecord> {
    const others = [...this.#active.values()].filter(({ id }) => id !== changed.id);
    const tag = changed.lifecycle === 'active' ? freeTag(changed.tag, others) : changed.tag;
    const record = recordSchema.parse({ ...changed, tag }); // its fields in their order
    await this.#save([...new Map(this.#records).set(record.id, record).values()]);
    return record;
  }

  async #save(workspaces: readonly WorkspaceCatalogRecord[]): Promise<void> {
    await this.#file.replace(JSON.stringify({ version: 1, workspaces }, null, 2));
    const before = this.#active;
    this.#records = byId(workspaces);
    this.#active = activeOf(workspaces);
    if (!isDeepStrictEqual(this.#active, before)) await this.#saveActive([...this.#active.values()]);
  }
}

/** What a workspace is that comes back after another had absorbed it. */
export const notAbsorbed = { absorbedIntoWorkspaceId: undefined, absorbedAt: undefined, absorbCommit: undefined };

const now = (): string => new Date().toISOString();

const byId = (records: readonly WorkspaceCatalogRecord[]): Records => new Map(records.map((record) => [record.id, record]));

export const activeOf = (records: Iterable<WorkspaceCatalogRecord>): ReadonlyMap<string, WorkspaceMeta> =>
  new Map([...records].filter(({ lifecycle }) => lifecycle === 'active').map((record) => [record.id, catalogRecordToMeta(record)]));

export const recordFromMeta = ({ dir: activeDir, ...meta }: WorkspaceMeta): WorkspaceCatalogRecord => ({
  ...meta,
  activeDir,
  lifecycle: 'active',
  updatedAt: now(),
});

export const catalogRecordToMeta = (record: WorkspaceCatalogRecord): WorkspaceMeta => {
  const { id, tag, activeDir, createdAt, template, spawnedFromVersion, chats } = record;
  return { id, tag, dir: activeDir, createdAt, template, spawnedFromVersion, chats };
};

export function parseRecords(root: unknown): WorkspaceCatalogRecord[] {
  if (!isRecord(root) || root['version'] !== 1 || !Array.isArray(root['workspaces'])) {
    throw new Error('workspace-catalog.json has an unsupported shape');
  }
  return root['workspaces'].map((entry: unknown) => {
    const { data } = recordSchema.safeParse(entry);
    if (data === undefined) throw new Error('workspace-catalog.json contains an invalid record');
    return data;
  });
}
