import { queryOptions, useQuery } from '@tanstack/preact-query';
import type { publicAgent } from '../../../src/webui/routes/agents.ts';
import type { PublicSession } from '../../../src/workspaces/sessions/public-session.ts';
import { every, get, queryClient, SOON } from '../api.ts';
import { getPart, type ListPart } from '../long-list.tsx';
import { useGet } from '../use-get.ts';
import type { Workspace } from '../workspaces/workspace-queries.ts';

export type Session = PublicSession;

export interface SessionGroup extends Pick<Workspace, 'id' | 'tag' | 'displayName' | 'template' | 'defaultAgent' | 'sessions' | 'before'> {
  /** The Workspace Manager's Sessions: it is listed like a workspace, but is none. */
  isManager?: boolean;
}

export async function readGroups(): Promise<SessionGroup[]> {
  const [{ workspaces }, { manager }] = await Promise.all([
    get<{ workspaces: SessionGroup[] }>('/workspaces'),
    get<{ manager: SessionGroup }>('/workspaces/manager?brief=1'),
  ]);
  const isChat = ({ template }: SessionGroup) => Number(template === 'chat');
  workspaces.sort((a, b) => isChat(b) - isChat(a)); // the chat workspace comes first
  return manager.sessions.length === 0 ? workspaces : [...workspaces, { ...manager, isManager: true }];
}

/** The newest Sessions of the owner, by workspace. */
export const groupsQuery = { queryKey: ['sessions'], queryFn: readGroups };
export const useSessionGroups = () => useQuery({ ...groupsQuery, refetchInterval: every(SOON) });

/** Those of one workspace, the newest first, or those after the one that is named. */
export const readSessions = (workspaceId: string, before: string | undefined, limit: number): Promise<ListPart<Session>> =>
  getPart('sessions', `/workspaces/${workspaceId}/sessions?limit=${limit}${before === undefined ? '' : `&before=${before}`}`);

/** One Session, which the lists may leave out since it rests for long. */
export const sessionQuery = (id: string) =>
  queryOptions({
    queryKey: ['sessions', id],
    queryFn: () => get<{ session: Session }>(`/workspaces/sessions/${id}`),
    refetchInterval: every(SOON),
  });

/** An agent program, or a utility such as the shell. */
export type Agent = ReturnType<typeof publicAgent>;

const agentsQuery = { queryKey: ['agents'], queryFn: () => get<{ agents: Agent[] }>('/workspaces/agents') };
export const useAgents = () => useQuery({ ...agentsQuery, select: ({ agents }) => agents });

/** Whether a Session is shown as a chat, as also what ran in the background is where its agent can chat. */
export const isChat = ({ surface, agent }: Session, agents: readonly Agent[] | undefined): boolean =>
  surface === 'webpi' || (surface === 'headless' && agents?.find(({ id }) => id === agent)?.capabilities.web !== undefined);

/** What people call an agent program. */
type AgentNames = (id: string) => string;

const namesOf =
  (data: { agents: Agent[] } | undefined): AgentNames =>
  (id) =>
    data?.agents.find((agent) => agent.id === id)?.displayName ?? id;

/** Asked once: which of them are installed changes more often. */
export const useAgentNames = (): AgentNames => namesOf(useQuery({ ...agentsQuery, refetchInterval: false }).data);
export const readAgentNames = async (): Promise<AgentNames> => namesOf(await queryClient.ensureQueryData(agentsQuery));

export const agentOption = ({
  id,
  displayName,
  installed,
}: Pick<Agent, 'id' | 'displayName' | 'installed'>): [id: string, name: string] => [
  id,
  installed ? displayName : `${displayName} (not installed)`,
];

export const sessionPath = ({ wsId, id }: Pick<Session, 'wsId' | 'id'>): string => `/workspaces/${wsId}/sessions/${id}`;

interface Titled {
  agent: string;
  name: string;
  title?: string | null;
  displayName?: string;
}

export const sessionTitle = ({ displayName, title, name }: Titled): string => displayName ?? title ?? name;

/** How a list calls its conversations: where different agent programs were asked the same, with the program. */
export function titlesAmong<T extends Titled>(sessions: readonly T[], nameOf: AgentNames): (session: T) => string {
  const byTitle = Map.groupBy(sessions, sessionTitle);
  return (session) => {
    const title = sessionTitle(session);
    return byTitle.get(title)?.some(({ agent }) => agent !== session.agent) ? `${nameOf(session.agent)}: ${title}` : title;
  };
}

/** Whether a Session can go on, and whether it is gone for good. Undefined until that is known. */
export const useResumability = (resumeId: string | undefined) =>
  useGet<{ resumable: boolean; lifecycle?: 'retired'; presence?: 'deleted' }>(
    ['sessions', 'signature', resumeId],
    `/workspaces/signatures/${resumeId}`,
    { enabled: resumeId !== undefined },
  ).data;

/** Where a conversation begins in this workspace. */
export const newChatHref = (workspaceId: string): string => `/chat?in=${encodeURIComponent(workspaceId)}`;
