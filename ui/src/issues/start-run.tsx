import { Action } from '../action.tsx';
import { post } from '../api.ts';
import { issuePath, type ShownIssue } from './issue-queries.ts';

/** Starts scheduled work at once; what has failed begins again where it was. */
export function StartRun({ issue: { wsId, id, automationHealth } }: { issue: Pick<ShownIssue, 'wsId' | 'id' | 'automationHealth'> }) {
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
