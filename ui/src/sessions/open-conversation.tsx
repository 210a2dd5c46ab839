import { useLocation } from 'preact-iso';
import type { ComponentChildren } from 'preact';
import type { PublicSession } from '../../../src/workspaces/sessions/public-session.ts';
import { Action } from '../action.tsx';
import { post } from '../api.ts';

/** Goes on, in the page of the Sessions, with what an agent did in the background. */
export function OpenConversation({ wsId, resumeId, children }: { wsId: string; resumeId: string; children: ComponentChildren }) {
  const { route } = useLocation();
  const open = async () => {
    const { session } = await post<{ session: PublicSession }>(`/workspaces/${wsId}/resumes/${resumeId}/session`);
    route(`/chat/${session.id}`);
  };
  return (
    <Action run={open} refresh={['sessions']}>
      {children}
    </Action>
  );
}
