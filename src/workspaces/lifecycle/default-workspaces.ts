// The three workspaces that every owner gets, and which one is meant when a request names none.
import { errorMessage } from '@corvask/base/error-code.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import {
  rememberAutoPredictionDefaultWorkspace,
  rememberRecentChatWorkspace,
  rememberVerdaneDefaultWorkspace,
  type Preferences,
} from '#src/core/preferences.ts';
import type { SessionRegistry } from '../session-registry.ts';
import type { WorkspaceCreateResult, WorkspaceCreator } from './workspace-creator.ts';
import { freeTag, type WorkspaceMeta, type WorkspaceRegistry } from './workspace-registry.ts';

interface DefaultWorkspace {
  template: string;
  /** Numbered when it is taken. */
  starterTag: string;
  rememberedId(preferences: Preferences): string | null;
  remember(id: string, preferencesFile: string): Promise<unknown>;
}

export const defaultWorkspaces = {
  chat: {
    template: 'chat',
    starterTag: 'chat',
    rememberedId: ({ quickChat }) => quickChat.recentChatWorkspaceId,
    remember: rememberRecentChatWorkspace,
  },
  verdane: {
    template: 'verdane-v2',
    starterTag: 'verdane',
    rememberedId: ({ verdane }) => verdane.defaultWorkspaceId,
    remember: rememberVerdaneDefaultWorkspace,
  },
  'auto-prediction': {
    template: 'auto-prediction',
    starterTag: 'prediction',
    rememberedId: ({ autoPrediction }) => autoPrediction.defaultWorkspaceId,
    remember: rememberAutoPredictionDefaultWorkspace,
  },
} satisfies Record<string, DefaultWorkspace>;
export type DefaultWorkspaceKind = keyof typeof defaultWorkspaces;

/** The workspace that was chosen for a kind, as long as it is there and still fits. */
export function chosenWorkspace(kind: DefaultWorkspaceKind, preferences: Preferences, registry: Pick<WorkspaceRegistry, 'get'>) {
  const { template, rememberedId } = defaultWorkspaces[kind];
  const workspace = registry.get(rememberedId(preferences) ?? '');
  return workspace?.template === template ? workspace : undefined;
}

export type WorkspaceResolution = WorkspaceCreateResult | { ok: false; code: 'create_failed'; message: string };

interface ResolverOptions {
  registry: Pick<WorkspaceRegistry, 'get' | 'list'>;
  sessionRegistry: Pick<SessionRegistry, 'listFor'>;
  creator: Pick<WorkspaceCreator, 'create'>;
}

export type TemplateWorkspaceResolver = ReturnType<typeof createWorkspaceResolver>;

/** Finds the workspace of one kind, and makes it when there is none. */
export function createWorkspaceResolver(kind: DefaultWorkspaceKind, { registry, sessionRegistry, creator }: ResolverOptions) {
  const { template, starterTag } = defaultWorkspaces[kind];
  const calls = new WriteQueue(); // two requests at once must not make two workspaces

  /** The workspace with the latest active Session. */
  async function mostRecent(): Promise<WorkspaceMeta | undefined> {
    const candidates = registry.list().filter((workspace) => workspace.template === template);
    if (candidates.length < 2) return candidates[0];
    const active = await Promise.all(
      candidates.map(async (workspace) => {
        const [latest] = sessionRegistry.listFor(workspace.id, 1);
        return { workspace, at: Date.parse(latest?.lastActiveAt ?? '') || Date.parse(workspace.createdAt) || 0 };
      }),
    );
    return active.toSorted((a, b) => b.at - a.at)[0]?.workspace;
  }

  return {
    resolveOrCreate: (preferredId?: string | null, sourceVersion?: string): Promise<WorkspaceResolution> =>
      calls.run(async () => {
        const preferred = registry.get(preferredId ?? '');
        const existing = preferred?.template === template ? preferred : await mostRecent();
        if (existing !== undefined) return { ok: true, workspace: existing };
        const created = await creator
          .create({ tag: freeTag(starterTag, registry.list()), template, sourceVersion })
          .catch((error: unknown) => ({ ok: false as const, code: 'create_failed' as const, message: errorMessage(error) }));
        if (created.ok || (created.code !== 'tag_in_use' && created.code !== 'create_failed')) return created;
        const appeared = await mostRecent();
        return appeared === undefined ? created : { ok: true, workspace: appeared };
      }),
  };
}
