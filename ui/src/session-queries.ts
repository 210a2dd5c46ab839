import { useQuery } from '@tanstack/preact-query';
import type { AdapterCapabilities } from '../../src/workspaces/cli-adapter.ts';
import type { WorkspacePublicView } from '../../src/workspaces/service/public-view.ts';
import type { PublicSession } from '../../src/workspaces/sessions/public-session.ts';
import type { WorkspaceMetadata } from '../../src/workspaces/workspace-metadata.ts';
import { every, get, queries, SOON } from './api.ts';

export type Session = PublicSession;

/** A workspace with its Sessions. That of the Workspace Manager has no template. */
export type SessionGroup = Pick<WorkspacePublicView, 'id' | 'tag' | 'sessions' | 'template'> & Pick<WorkspaceMetadata, 'displayName'>;

async function readGroups(): Promise<SessionGroup[]> {
  const [{ workspaces }, { manager }] = await Promise.all([
    get<{ workspaces: SessionGroup[] }>('/workspaces'),
    get<{ manager: SessionGroup }>('/workspaces/manager'),
  ]);
  return manager.sessions.length === 0 ? workspaces : [...workspaces, manager];
}

/** Every Session of the owner, by workspace. */
export const useSessionGroups = () => useQuery({ queryKey: ['sessions'], queryFn: readGroups, refetchInterval: every(SOON) });

/** To be called after whatever starts, ends or changes one. */
export const refreshSessions = () => queries.invalidateQueries({ queryKey: ['sessions'] });

export interface Agent {
  id: string;
  displayName: string;
  /** A utility is no agent, such as the shell. */
  kind: 'agent' | 'utility';
  capabilities: AdapterCapabilities;
  installed: boolean;
}

export const useAgents = () =>
  useQuery({ queryKey: ['agents'], queryFn: () => get<{ agents: Agent[] }>('/workspaces/agents'), select: ({ agents }) => agents });

export const sessionPath = ({ wsId, id }: Pick<Session, 'wsId' | 'id'>): string => `/workspaces/${wsId}/sessions/${id}`;

export const workspaceName = ({ displayName, tag }: Pick<SessionGroup, 'displayName' | 'tag'>): string => displayName ?? tag;

export const sessionTitle = ({ displayName, title, name }: Session): string => displayName ?? title ?? name;
