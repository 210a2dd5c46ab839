import { useQuery } from '@tanstack/preact-query';
import type { WorkspacePublicView } from '../../../src/workspaces/service/public-view.ts';
import type { WorkspaceMetadata } from '../../../src/workspaces/workspace-metadata.ts';
import { get, queryClient } from '../api.ts';

export type Workspace = WorkspacePublicView & WorkspaceMetadata & { metadataError?: string };

const workspacesQuery = { queryKey: ['workspaces'], queryFn: () => get<{ workspaces: Workspace[] }>('/workspaces') };

export const useWorkspaces = () => useQuery({ ...workspacesQuery, select: ({ workspaces }) => workspaces });

export const workspaceName = ({ displayName, tag }: Pick<Workspace, 'displayName' | 'tag'>): string => displayName ?? tag;

/** Gives the owner's name of a workspace by its id; where there is none, the one that agents know. For what pages read of workspaces. */
export async function readWorkspaceNames(): Promise<<Tag extends string | undefined>(id: string, tag: Tag) => Tag | string> {
  const { workspaces } = await queryClient.fetchQuery({ ...workspacesQuery, staleTime: 60_000 }).catch(() => ({ workspaces: [] }));
  const names = new Map(workspaces.map((workspace) => [workspace.id, workspaceName(workspace)]));
  return (id, tag) => names.get(id) ?? tag;
}

/** Gives a workspace's name by its id, also for one that is gone. */
export function useWorkspaceNames(): (id: string) => string {
  const { data = [] } = useWorkspaces();
  return (id) => {
    const workspace = data.find((one) => one.id === id);
    return workspace ? workspaceName(workspace) : 'a workspace that is gone';
  };
}

export const workspaceHref = (id: string, part = ''): string => `/workspaces/${encodeURIComponent(id)}${part && `/${part}`}`;
