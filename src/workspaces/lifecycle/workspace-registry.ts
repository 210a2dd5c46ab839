import { isRecord } from '@corvask/base/is-record.ts';
import type { OwnFile } from '@corvask/base/own-file.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';

const optionalText = z.string().optional().catch(undefined);

const workspaceMetaSchema = z.object({
  /** Never given to another workspace, not even after this one is gone. */
  id: z.string(),
  /** The owner's short name for it, unique among active workspaces. */
  tag: z.string(),
  /** Absolute. */
  dir: z.string(),
  createdAt: z.string(),
  /** The template it was made from, and that template's version then. */
  template: optionalText,
  spawnedFromVersion: optionalText,
});
export type WorkspaceMeta = Readonly<z.infer<typeof workspaceMetaSchema>>;

/** The active workspaces. Lookups answer from memory, which follows the file: a change that cannot be written has not happened. */
export class WorkspaceRegistry {
  readonly #file: OwnFile;
  readonly #writes = new WriteQueue();
  #workspaces: ReadonlyMap<string, WorkspaceMeta>;

  /** For `openWorkspaceLists`. */
  constructor(file: OwnFile, workspaces: readonly WorkspaceMeta[]) {
    this.#file = file;
    this.#workspaces = byId(workspaces);
  }

  /** The newest first. */
  list(): WorkspaceMeta[] {
    return [...this.#workspaces.values()].toSorted((a, b) => Number(a.createdAt < b.createdAt) - Number(a.createdAt > b.createdAt));
  }

  get(id: string): WorkspaceMeta | undefined {
    return this.#workspaces.get(id);
  }

  hasId(id: string): boolean {
    return this.#workspaces.has(id);
  }

  hasTag(tag: string): boolean {
    return [...this.#workspaces.values()].some((workspace) => workspace.tag === tag);
  }

  add(workspace: WorkspaceMeta): Promise<void> {
    return this.#writes.run(async () => {
      if (this.hasId(workspace.id)) throw new Error(`workspace id already registered: ${workspace.id}`);
      if (this.hasTag(workspace.tag)) throw new Error(`workspace tag already in use: ${workspace.tag}`);
      await this.#replace([...this.#workspaces.values(), workspace]);
    });
  }

  /** Gives the workspace that was removed, undefined when it was not there. */
  remove(id: string): Promise<WorkspaceMeta | undefined> {
    return this.#writes.run(async () => {
      const removed = this.get(id);
      if (removed !== undefined) await this.#replace([...this.#workspaces.values()].filter((workspace) => workspace !== removed));
      return removed;
    });
  }

  async #replace(workspaces: readonly WorkspaceMeta[]): Promise<void> {
    await this.#file.replace(JSON.stringify({ version: 1, workspaces }, null, 2));
    this.#workspaces = byId(workspaces);
  }
}

const byId = (workspaces: readonly WorkspaceMeta[]): ReadonlyMap<string, WorkspaceMeta> =>
  new Map(workspaces.map((workspace) => [workspace.id, workspace]));

export function parseWorkspaces(root: unknown): WorkspaceMeta[] {
  if (typeof root !== 'object' || root === null) throw new Error('workspaces.json: root must be an object');
  const { version, workspaces } = root as Record<string, unknown>;
  if (version !== 1) throw new Error(`workspaces.json: unsupported version ${String(version)}`);
  if (!Array.isArray(workspaces)) throw new Error('workspaces.json: workspaces must be an array');
  const parsed = workspaces.map((entry: unknown, index) => {
    if (!isRecord(entry)) throw new Error(`workspaces.json: entry ${index} is not an object`);
    const { data } = workspaceMetaSchema.safeParse(entry);
    if (data === undefined) throw new Error(`workspaces.json: entry ${index} has wrong shape`);
    return data;
  });
  return [...byId(parsed).values()];
}
