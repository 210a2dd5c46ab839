import { useLocation } from 'preact-iso';
import type { ComponentChildren } from 'preact';
import type { PublicSession } from '../../../src/workspaces/sessions/public-session.ts';
import { Action } from '../action.tsx';
import { post } from '../api.ts';
import { readSessions } from './session-queries.ts';

/**
 * Goes on, in the page of the Sessions, with what an agent did in the background. One that may not start is shown there, too: its page
 * says why, and lets the owner allow it.
 */
export function OpenConversation({ wsId, resumeId, children }: { wsId: string; resumeId: string; children: ComponentChildren }) {
  const { route } = useLocation();
  const open = async () => {
    const opened = post<{ session: PublicSession }>(`/workspaces/${wsId}/resumes/${resumeId}/session`);
    return opened.then(
      (answer) => answer.session,
      async (error: unknown) => {
        const { items } = await readSessions(wsId, undefined, 200);
        const resting = items.find((one) => one.resumeId === resumeId);
        if (resting === undefined) throw error;
        return resting;
      },
    );
  };
  return (
    <Action run={open} refresh={['sessions']} onDone={({ id }) => route(`/chat/${id}`)}>
      {children}
    </Action>
  );
}
