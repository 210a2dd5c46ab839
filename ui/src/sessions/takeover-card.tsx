import { Action } from '../action.tsx';
import { post } from '../api.ts';
import { clock } from '../format.ts';
import { takeoverWords, type TitledTakeover } from './takeover-queries.ts';

const waitingFor = {
  terminal:
    'You have it open in a terminal, so the work does not begin before you decide. “Yes” cuts off what the agent does there at this moment.',
  working: 'The agent is still at work there. The work begins after that.',
  queued: 'Other work comes first. This begins after that.',
};

/** A background turn that wants a Session which the owner uses. */
export function TakeoverCard({ request }: { request: TitledTakeover }) {
  const { id, blocker, deadline } = request;
  const decide = (decision: 'approve' | 'reject') => post(`/workspaces/session-takeovers/${encodeURIComponent(id)}/decision`, { decision });
  return (
    <article class="card waits">
      <h2>{takeoverWords(request)}</h2>
      <p>
        The conversation stays yours, with all that was said.{' '}
        {blocker === undefined ? `If you write nothing there, the work begins by itself at ${clock(deadline)}.` : waitingFor[blocker]}
      </p>
      <footer>
        <Action about={id} run={() => decide('reject')} refresh={['takeovers']}>
          Not now
        </Action>
        <Action about={id} run={() => decide('approve')} refresh={['takeovers', 'sessions']} main>
          Yes
        </Action>
      </footer>
    </article>
  );
}
