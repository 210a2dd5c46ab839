import { queryOptions, useQuery, type Query } from '@tanstack/preact-query';
import type { WebSessionRequest } from '../../../src/workspaces/web-session/web-message.ts';
import type { WebSessionSnapshot } from '../../../src/workspaces/web-session/web-transport.ts';
import { ApiError, every, get, post, queries, SOON } from '../api.ts';
import { sessionPath, useSessionGroups, type Session } from '../sessions/session-queries.ts';

export interface ConversationState {
  isRunning: boolean;
  /** Also what was said last before it ended. */
  snapshot?: WebSessionSnapshot;
}

/** What was said in it, as far as it is known without its agent. */
export const saidQuery = (session: Session, isRunning: boolean) =>
  queryOptions({
    queryKey: ['said', session.id, session.lastActiveAt],
    queryFn: () => get<{ messages: WebSessionSnapshot['messages'] }>(`${sessionPath(session)}/web/said`),
    enabled: !isRunning,
    refetchInterval: false,
  });

type Fetched = { snapshot: WebSessionSnapshot } | { unchanged: true };

const requestsKey = ['agent-requests'];
const keyOf = ({ id }: Pick<Session, 'id'>) => ['conversation', id] as const;
const known = (session: Pick<Session, 'id'>) => queries.getQueryData<ConversationState>(keyOf(session));

/** A Session's conversation, read again every `ms`. Only what has changed is fetched. */
export const conversationQuery = (session: Session, ms: number) =>
  queryOptions({
    queryKey: keyOf(session),
    queryFn: () => read(session),
    enabled: session.startedAt !== null,
    refetchInterval: (query: Query<ConversationState, Error, ConversationState, ReturnType<typeof keyOf>>) => every(ms)(query),
  });

async function read(session: Session): Promise<ConversationState> {
  const before = known(session);
  // After a restart of the system the revisions begin anew.
  const isSame = before?.isRunning && before.snapshot?.startedAt === session.startedAt;
  try {
    const fetched = await get<Fetched>(`${sessionPath(session)}/web${isSame ? `?revision=${before.snapshot?.revision}` : ''}`);
    return 'snapshot' in fetched ? newest(session, fetched.snapshot) : (known(session) ?? { isRunning: true });
  } catch (error) {
    if (error instanceof ApiError && error.answer['error'] === 'web_not_running') return { ...known(session), isRunning: false };
    throw error;
  }
}

/** An answer may be overtaken by that to a later question. It leaves out the messages that were known when it was asked for. */
function newest(session: Pick<Session, 'id'>, snapshot: WebSessionSnapshot): ConversationState {
  const before = known(session);
  const isOlder = before?.snapshot?.startedAt === snapshot.startedAt && before.snapshot.revision > snapshot.revision;
  if (before !== undefined && isOlder) return before;
  const earlier = snapshot.from === undefined ? [] : (before?.snapshot?.messages.slice(0, snapshot.from) ?? []);
  return { isRunning: true, snapshot: { ...snapshot, messages: [...earlier, ...snapshot.messages] } };
}

/** Does something in the conversation, and shows at once what has come of it. */
export async function act(
  session: Pick<Session, 'wsId' | 'id'>,
  verb: 'open' | 'prompt' | 'respond' | 'abort',
  body: object | null = null,
) {
  const { isRunning, snapshot: seen } = known(session) ?? {};
  const revision = isRunning && seen && verb !== 'open' ? `?revision=${seen.revision}` : '';
  const { snapshot } = await post<{ snapshot: WebSessionSnapshot }>(`${sessionPath(session)}/web/${verb}${revision}`, body);
  queries.setQueryData<ConversationState>(keyOf(session), newest(session, snapshot));
  void queries.invalidateQueries({ queryKey: requestsKey });
}

export interface AskedBySession {
  session: Session;
  request: WebSessionRequest;
}

/** What the agents of all conversations want to know or to be allowed, the oldest first; undefined until it is known. */
export function useAgentRequests(): AskedBySession[] | undefined {
  const groups = useSessionGroups();
  const { data } = useQuery({
    queryKey: requestsKey,
    queryFn: () => get<{ requests: { recordId: string; request: WebSessionRequest }[] }>('/workspaces/agent-requests'),
    refetchInterval: every(SOON),
  });
  if (groups.data === undefined || data === undefined) return undefined;
  const sessions = groups.data.flatMap((group) => group.sessions);
  return data.requests
    .flatMap(({ recordId, request }) => {
      const session = sessions.find(({ id }) => id === recordId);
      return session === undefined ? [] : { session, request };
    })
    .toSorted((a, b) => a.request.createdAt - b.request.createdAt);
}
