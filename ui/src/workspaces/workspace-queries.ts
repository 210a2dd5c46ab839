import { useQuery } from '@tanstack/preact-query';
import type { WorkspacePublicView } from '../../../src/workspaces/service/public-view.ts';
import type { WorkspaceMetadata } from '../../../src/workspaces/workspace-metadata.ts';
import { get } from '../api.ts';

export type Workspace = WorkspacePublicView & WorkspaceMetadata & { metadataError?: string };

export const useWorkspaces = () =>
  useQuery({
    queryKey: ['workspaces'],
    queryFn: () => get<{ workspaces: Workspace[] }>('/workspaces'),
    select: ({ workspaces }) => workspaces,
  });

export const nameOf = ({ displayName, tag }: Pick<Workspace, 'displayName' | 'tag'>): string => displayName ?? tag;

/** Gives a workspace's name by its id, also for one that is gone. */
export function useWorkspaceNames(): (id: string) => string {
  const { data = [] } = useWorkspaces();
  return (id) => {
    const workspace = data.find((one) => one.id === id);
    return workspace ? nameOf(workspace) : 'a workspace that is gone';
  };
}

export const workspaceHref = (id: string, part = ''): string => `/workspaces/${encodeURIComponent(id)}${part && `/${part}`}`;
