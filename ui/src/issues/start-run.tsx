import { needsOtherOwner } from '../../../src/workspaces/issues/owner-state.ts';
import { Action } from '../action.tsx';
import { post } from '../api.ts';
import { AskAgent } from '../ask-agent.tsx';
import { issuePath, type ShownIssue } from './issue-queries.ts';

/** For an Issue whose own conversation can't go on. */
export const AskForOtherOwner = ({ title }: Pick<ShownIssue, 'title'>) => (
  <AskAgent wish={`Give the Issue “${title}” to a new conversation, since its own cannot go on.`} />
);

/** Starts scheduled work at once; what has failed begins again where it was. */
export function StartRun({
  issue: { wsId, id, title, automationHealth },
}: {
  issue: Pick<ShownIssue, 'wsId' | 'id' | 'title' | 'automationHealth'>;
}) {
  if (needsOtherOwner(automationHealth)) return <AskForOtherOwner title={title} />;
  const state = automationHealth?.state;
  const [verb, label] = state === 'failed' || state === 'interrupted' ? ['retry', 'Try again'] : ['run', 'Run now'];
  return (
    <Action
      run={() => post(`${issuePath(wsId, id)}/${verb}?brief=1`)}
      refresh={['issues', 'schedule', 'runs']}
      disabled={state === 'running'}
    >
      {label}
    </Action>
  );
}
