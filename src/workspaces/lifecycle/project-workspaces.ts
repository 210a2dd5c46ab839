// Creates the default workspaces of a new owner.
import { join } from 'node:path';
import { errorMessage } from '@corvask/base/error-code.ts';
import { readJson, writeJson } from '@corvask/base/json-file.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';
import { preferencesPath, readPreferences } from '#src/core/preferences.ts';
import { defaultWorkspaces, type DefaultWorkspaceKind, type TemplateWorkspaceResolver } from './default-workspaces.ts';
import type { WorkspaceCatalog } from './workspace-catalog.ts';

const kindNames = Object.keys(defaultWorkspaces) as DefaultWorkspaceKind[];

const setupSchema = z.object({
  schemaVersion: z.literal(1),
  /** Still to be prepared. */
  pending: z.array(z.enum(kindNames)),
  /** Why the last attempt failed. */
  errors: z.partialRecord(z.enum(kindNames), z.string()).optional(),
});

export interface ProjectWorkspaceSetup extends z.infer<typeof setupSchema> {
  /** Since this start. */
  phase: 'idle' | 'preparing' | 'complete';
}

export interface ProjectWorkspacesOptions {
  home: string;
  catalog: Pick<WorkspaceCatalog, 'get'>;
  resolvers: Record<DefaultWorkspaceKind, TemplateWorkspaceResolver>;
}

export type ProjectWorkspaces = ReturnType<typeof createProjectWorkspaces>;

/** Sees to it that the owner has one workspace of each kind, and keeps what is still missing for the next attempt. */
export function createProjectWorkspaces({ home, catalog, resolvers }: ProjectWorkspacesOptions) {
  const file = join(home, 'workspace-setup.json');
  const preferencesFile = preferencesPath(home);
  const runs = new WriteQueue();
  let phase: ProjectWorkspaceSetup['phase'] = 'idle';
  let latest = 0;

  const readSetup = () => readJson(file, setupSchema, { schemaVersion: 1, pending: [], errors: {} });
  const rememberedId = async (kind: DefaultWorkspaceKind) => defaultWorkspaces[kind].rememberedId(await readPreferences(preferencesFile));

  /** An offboarded workspace counts too: it must not come back by itself. */
  const wasCreated = async (kind: DefaultWorkspaceKind): Promise<boolean> =>
    catalog.get((await rememberedId(kind)) ?? '')?.template === defaultWorkspaces[kind].template;

  async function createMissing(onProgress: (kind: DefaultWorkspaceKind, error?: string) => void): Promise<void> {
    const { pending: earlier, errors = {} } = await readSetup();
    const pending = new Set<DefaultWorkspaceKind>();
    for (const kind of new Set([...earlier, ...kindNames])) {
      if (await wasCreated(kind)) delete errors[kind];
      else pending.add(kind);
    }
    const save = () => writeJson(file, { schemaVersion: 1, pending: [...pending], errors }, { mode: 0o600 });
    await save();
    for (const kind of pending) {
      onProgress(kind);
      try {
        const resolved = await resolvers[kind].resolveOrCreate(await rememberedId(kind));
        if (!resolved.ok) throw new Error(resolved.message);
        await defaultWorkspaces[kind].remember(resolved.workspace.id, preferencesFile);
        pending.delete(kind);
        delete errors[kind];
      } catch (error) {
        errors[kind] = errorMessage(error);
        onProgress(kind, errors[kind]);
      }
      await save();
    }
  }

  return {
    readProjectWorkspaceSetup: async (): Promise<ProjectWorkspaceSetup> => ({ ...(await readSetup()), phase }),
    /** Runs after an earlier call has ended. The failure of one kind is reported and stored; only an unusable setup file throws. */
    async prepareProjectWorkspaces(onProgress: (kind: DefaultWorkspaceKind, error?: string) => void = () => undefined): Promise<void> {
      phase = 'preparing';
      latest += 1;
      const ownRun = latest;
      try {
        await runs.run(() => createMissing(onProgress));
      } finally {
        if (ownRun === latest) phase = 'complete';
      }
    },
  };
}
