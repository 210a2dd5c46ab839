import { isRecord } from '@corvask/base/is-record.ts';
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
  /**
   * The connectors in whose chats the owner has an agent of it answer. Kept here, since agents write the Issues themselves. Missing while only an
   * earlier release has known the workspace: then its Issues tell.
   */
  chats: z.array(z.string()).optional().catch(undefined),
});
export type WorkspaceMeta = Readonly<z.infer<typeof workspaceMetaSchema>>;

/** The active workspaces, as the catalogue has them at the moment. */
export class WorkspaceRegistry {
  readonly #active: () => ReadonlyMap<string, WorkspaceMeta>;

  /** For `openWorkspaceLists`. */
  constructor(active: () => ReadonlyMap<string, WorkspaceMeta>) {
    this.#active = active;
  }

  /** The newest first. */
  list(): WorkspaceMeta[] {
    return [...this.#active().values()].toSorted((a, b) => Number(a.createdAt < b.createdAt) - Number(a.createdAt > b.createdAt));
  }

  get(id: string): WorkspaceMeta | undefined {
    return this.#active().get(id);
  }

  hasId(id: string): boolean {
    return this.#active().has(id);
  }

  hasTag(tag: string): boolean {
    return hasTag(this.#active().values(), tag);
  }
}

export const hasTag = (workspaces: Iterable<Pick<WorkspaceMeta, 'tag'>>, tag: string): boolean =>
  [...workspaces].some((workspace) => workspace.tag === tag);

/** The tag itself, or numbered when one of the others has it. */
export function freeTag(tag: string, others: readonly Pick<WorkspaceMeta, 'tag'>[]): string {
  for (let number = 1; ; number += 1) {
    const numbered = number === 1 ? tag : `${tag}-${number}`;
    if (!hasTag(others, numbered)) return numbered;
  }
}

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
  return [...new Map(parsed.map((workspace) => [workspace.id, workspace])).values()];
}
