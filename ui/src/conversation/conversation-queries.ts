import { queryOptions, useQueries, type Query } from '@tanstack/preact-query';
import type { WebSessionRequest } from '../../../src/workspaces/web-session/web-message.ts';
import type { WebSessionSnapshot } from '../../../src/workspaces/web-session/web-transport.ts';
import { ApiError, every, get, post, queries, SOON } from '../api.ts';
import { sessionPath, useSessionGroups, type Session } from '../sessions/session-queries.ts';

export interface ConversationState {
  isRunning: boolean;
  /** Also what was said last before it ended. */
  snapshot?: WebSessionSnapshot;
}

type Fetched = { snapshot: WebSessionSnapshot } | { unchanged: true };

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

/** An answer may be overtaken by that to a later question. */
function newest(session: Pick<Session, 'id'>, snapshot: WebSessionSnapshot): ConversationState {
  const before = known(session);
  const isOlder = before?.snapshot?.startedAt === snapshot.startedAt && before.snapshot.revision > snapshot.revision;
  return before !== undefined && isOlder ? before : { isRunning: true, snapshot };
}

/** Does something in the conversation, and shows at once what has come of it. */
export async function act(
  session: Pick<Session, 'wsId' | 'id'>,
  verb: 'open' | 'prompt' | 'respond' | 'abort',
  body: object | null = null,
) {
  const { snapshot } = await post<{ snapshot: WebSessionSnapshot }>(`${sessionPath(session)}/web/${verb}`, body);
  queries.setQueryData<ConversationState>(keyOf(session), newest(session, snapshot));
}

export interface AskedBySession {
  session: Session;
  request: WebSessionRequest;
}

/** What the agents of all conversations want to know or to be allowed, the oldest first; undefined until it is known. */
export function useAgentRequests(): AskedBySession[] | undefined {
  const groups = useSessionGroups();
  const sessions = (groups.data ?? [])
    .flatMap((group) => group.sessions)
    .filter(({ surface, startedAt }) => surface === 'webpi' && startedAt !== null);
  const conversations = useQueries({ queries: sessions.map((session) => conversationQuery(session, SOON)) });
  if (groups.data === undefined) return undefined;
  return sessions
    .flatMap((session, index) => {
      const { isRunning, snapshot } = conversations[index]?.data ?? {};
      return isRunning ? (snapshot?.requests ?? []).map((request) => ({ session, request })) : [];
    })
    .toSorted((a, b) => a.request.createdAt - b.request.createdAt);
}
