import type { CliAdapter } from '../cli-adapter.ts';
import {
  createSessionRuntimeBinding,
  type ResolvedSessionRuntime,
  type SessionRuntimeSelection,
} from '../launch/session-runtime-binding.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import { readWorkspaceRuntimeSettings, resolveWorkspaceRuntimeSelection, type WorkspaceRuntimeMode } from '../sessions/runtime-settings.ts';

/** The AI access of a fresh start in a workspace: what is asked for, completed by what was set or last used there. */
export async function workspaceRuntime({
  home,
  workspace,
  adapter,
  mode,
  selection,
}: {
  home: string;
  workspace: Pick<WorkspaceMeta, 'dir'>;
  adapter: CliAdapter;
  mode: WorkspaceRuntimeMode;
  selection?: SessionRuntimeSelection | undefined;
}): Promise<ResolvedSessionRuntime> {
  const read = await readWorkspaceRuntimeSettings(workspace.dir);
  if (!read.ok && read.reason === 'invalid') throw new Error(`invalid Workspace runtime settings: ${read.error}`);
  const settings = read.ok ? read.settings : undefined;
  return createSessionRuntimeBinding({ adapter, home, selection: resolveWorkspaceRuntimeSelection(settings, mode, adapter.id, selection) });
}
