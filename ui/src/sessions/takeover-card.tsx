import { Action } from '../action.tsx';
import { post } from '../api.ts';
import type { ShownTakeover } from './takeover-queries.ts';

/** A background turn that wants a Session which the owner uses. */
export function TakeoverCard({ request: { id, sessionTitle } }: { request: ShownTakeover }) {
  const decide = (decision: 'approve' | 'reject') => post(`/workspaces/session-takeovers/${encodeURIComponent(id)}/decision`, { decision });
  return (
    <article class="card waits">
      <h2>A background turn wants “{sessionTitle}”</h2>
      <p>The Session is open. Handing it over closes its terminal; the conversation goes on.</p>
      <footer>
        <Action run={() => decide('reject')} refresh={['takeovers']}>
          Keep it
        </Action>
        <Action run={() => decide('approve')} refresh={['takeovers', 'sessions']} main>
          Hand it over
        </Action>
      </footer>
    </article>
  );
}
