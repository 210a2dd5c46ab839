import { quoted } from '@corvask/uta-protocol/one-line.ts';
import { useQuery } from '@tanstack/preact-query';
import type { TakeoverRequest } from '../../../src/workspaces/sessions/session-takeovers.ts';
import { every, get, SOON } from '../api.ts';

export type TitledTakeover = TakeoverRequest & { sessionTitle: string; issueTitle?: string };

/** Whether it is the owner's own question that waits. */
export const isOwnerQuestion = ({ origin }: TitledTakeover): boolean => origin.kind === 'user' && origin.entry === 'conversation-ask';

/** Which background turn wants which Session, by the titles that the owner knows. */
export function takeoverWords(request: TitledTakeover): string {
  const { sessionTitle, issueTitle } = request;
  if (isOwnerQuestion(request))
    return `May the agent answer your question${issueTitle === undefined ? '' : ` about ${quoted(issueTitle)}`} in ${quoted(sessionTitle)}, which you have open?`;
  return issueTitle === undefined
    ? `May an agent go on working in ${quoted(sessionTitle)}, which you have open?`
    : `May the agent work on ${quoted(issueTitle)} in your open conversation with it?`;
}

/** The background turns that want a Session and wait for the owner's word. */
export const useTakeovers = () =>
  useQuery({
    queryKey: ['takeovers'],
    queryFn: () => get<{ requests: TitledTakeover[] }>('/workspaces/session-takeovers'),
    refetchInterval: every(SOON),
    // A request that waits for an idle terminal still needs the owner's decision.
    select: ({ requests }) => requests.filter(({ state, decision }) => decision === undefined && /^(pending|waiting-idle)$/.test(state)),
  });
