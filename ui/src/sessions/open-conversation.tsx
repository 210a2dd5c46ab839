import { useLocation } from 'preact-iso';
import type { ComponentChildren } from 'preact';
import { Action } from '../action.tsx';
import { get, post } from '../api.ts';
import { isChat, useAgents, type Session } from './session-queries.ts';

interface OpenConversationProps {
  wsId: string;
  resumeId: string;
  children: ComponentChildren;
}

/**
 * Leads to what an agent did in the background. As a chat it goes on with the owner's next words, in a terminal at once. One that may not
 * start is shown there, too: its page says why, and lets the owner allow it.
 */
export function OpenConversation({ wsId, resumeId, children }: OpenConversationProps) {
  const { route } = useLocation();
  const { data: agents } = useAgents();
  const open = async (): Promise<Session> => {
    const { sessions } = await get<{ sessions: Session[] }>(`/workspaces/${wsId}/sessions?resumeId=${resumeId}`);
    const [resting] = sessions;
    if (resting && isChat(resting, agents)) return resting;
    try {
      return (await post<{ session: Session }>(`/workspaces/${wsId}/resumes/${resumeId}/session`)).session;
    } catch (error) {
      if (resting === undefined) throw error;
      return resting;
    }
  };
  return (
    <Action run={open} refresh={['sessions']} onDone={({ id }) => route(`/chat/${id}`)}>
      {children}
    </Action>
  );
}
