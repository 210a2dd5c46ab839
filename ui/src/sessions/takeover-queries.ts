import { useQuery } from '@tanstack/preact-query';
import type { TakeoverRequest } from '../../../src/workspaces/sessions/session-takeovers.ts';
import { every, get, SOON } from '../api.ts';

export type ShownTakeover = TakeoverRequest & { sessionTitle: string; issueTitle?: string };

/** Who wants it, by the name that the owner has given the work. */
export const takeoverWords = ({ sessionTitle, issueTitle }: ShownTakeover): string =>
  issueTitle === undefined
    ? `A background turn wants to go on in “${sessionTitle}”`
    : `The Issue “${issueTitle}” wants to go on in “${sessionTitle}”`;

/** The background turns that want a Session and wait for the owner's word. */
export const useTakeovers = () =>
  useQuery({
    queryKey: ['takeovers'],
    queryFn: () => get<{ requests: ShownTakeover[] }>('/workspaces/session-takeovers'),
    refetchInterval: every(SOON),
    // A terminal that is left alone goes on waiting for it.
    select: ({ requests }) => requests.filter(({ state, decision }) => decision === undefined && /^(pending|waiting-idle)$/.test(state)),
  });
