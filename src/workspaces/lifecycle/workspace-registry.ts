import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { fileExists } from '@corvask/base/atomic-file.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { loadJsonFile } from '@corvask/base/json-file.ts';
import { OwnFile } from '@corvask/base/own-file.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';
import { existingDirectory, workspacesRoot } from '#src/core/workspace-places.ts';
import type { StructuredLogger } from '../../core/logger.ts';
import { readStored, noticeOfForeignChange } from '../../core/stored-file.ts';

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

  private constructor(file: OwnFile, workspaces: readonly WorkspaceMeta[]) {
    this.#file = file;
    this.#workspaces = byId(workspaces);
  }

  /** In place of a file that cannot be used, the catalogue tells which workspaces there are. */
  static async load({ launcherRoot, log }: { launcherRoot: string; log: StructuredLogger }): Promise<WorkspaceRegistry> {
    const path = join(launcherRoot, 'workspaces.json');
    const stored = (await readStored(path, parseWorkspaces, log)) ?? (await activeInCatalog(launcherRoot));
    const file = new OwnFile(path, (message) => {
      noticeOfForeignChange(log).onForeignFile(`${message} Workspaces that it knows alone appear with the next start.`);
    });
    if (!(await fileExists(path))) await write(file, stored);
    // The home may have been moved or copied since: then the stored directories are those of the old one.
    const workspaces = [...stored, ...(await workspacesFromElsewhere(launcherRoot, stored))].map((workspace) => ({
      ...workspace,
      dir: existingDirectory(workspacesRoot(launcherRoot), workspace.id) ?? workspace.dir,
    }));
    if (workspaces.some(({ dir }, index) => dir !== stored[index]?.dir)) {
      await write(file, workspaces).catch((err: unknown) => log.warn('registry.write_failed', { path, err })); // the next change writes it
    }
    log.info('registry.loaded', { path, count: workspaces.length });
    return new WorkspaceRegistry(file, workspaces);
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
    await write(this.#file, workspaces);
    this.#workspaces = byId(workspaces);
  }
}

async function catalogRecords(launcherRoot: string): Promise<Record<string, unknown>[]> {
  const catalog = await loadJsonFile(join(launcherRoot, 'state', 'workspace-catalog.json')).catch(() => undefined);
  return isRecord(catalog) && Array.isArray(catalog['workspaces']) ? catalog['workspaces'].filter(isRecord) : [];
}

async function activeInCatalog(launcherRoot: string): Promise<WorkspaceMeta[]> {
  const active = (await catalogRecords(launcherRoot)).filter(({ lifecycle }) => lifecycle === 'active');
  return active.flatMap((record) => workspaceMetaSchema.safeParse({ ...record, dir: record['activeDir'] }).data ?? []);
}

/** The workspaces of lists from another computer that had replaced this one's file, as far as their directories are here. */
async function workspacesFromElsewhere(launcherRoot: string, stored: readonly WorkspaceMeta[]): Promise<WorkspaceMeta[]> {
  const lists = (await readdir(launcherRoot)).filter((name) => name.startsWith('workspaces.json.from-elsewhere-'));
  if (lists.length === 0) return [];
  const listedIds = new Set([...stored, ...(await catalogRecords(launcherRoot))].map(({ id }) => id));
  const tags = new Set(stored.map(({ tag }) => tag));
  const arrived: WorkspaceMeta[] = [];
  for (const name of lists.toSorted().toReversed()) {
    const list = await loadJsonFile(join(launcherRoot, name))
      .then(parseWorkspaces)
      .catch(() => []);
    for (const workspace of list) {
      if (listedIds.has(workspace.id) || tags.has(workspace.tag)) continue;
      if (existingDirectory(workspacesRoot(launcherRoot), workspace.id) === undefined) continue;
      listedIds.add(workspace.id);
      tags.add(workspace.tag);
      arrived.push(workspace);
    }
  }
  return arrived;
}

const byId = (workspaces: readonly WorkspaceMeta[]): ReadonlyMap<string, WorkspaceMeta> =>
  new Map(workspaces.map((workspace) => [workspace.id, workspace]));

const write = (file: OwnFile, workspaces: readonly WorkspaceMeta[]): Promise<void> =>
  file.replace(JSON.stringify({ version: 1, workspaces }, null, 2));

function parseWorkspaces(root: unknown): WorkspaceMeta[] {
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
