// What agents mean by the name of a workspace or an Issue, in every tool that takes one.
import type { WorkspaceToolContext } from './workspace-tool-context.ts';

/** The id of the workspace with that id or name. One that is not active any more is known by its id alone. */
export const workspaceIdOf = (named: string, { resolveWorkspace }: Pick<WorkspaceToolContext, 'resolveWorkspace'>): string =>
  resolveWorkspace(named)?.id ?? named;

/** The Issues with that id or title, of all workspaces or of one. */
export async function issuesNamed(name: string, workspace: string | undefined, context: WorkspaceToolContext) {
  const wsId = workspace === undefined ? undefined : workspaceIdOf(workspace, context);
  return (await context.service.resolveIssuesByName(name)).filter((match) => wsId === undefined || match.wsId === wsId);
}
