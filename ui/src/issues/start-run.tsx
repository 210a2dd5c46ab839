import { Action } from '../action.tsx';
import { post } from '../api.ts';
import { AskAgent } from '../ask-agent.tsx';
import { issueHref, issuePath, waitsForPermission, repairWish, type IssueWithWorkspace } from './issue-queries.ts';
import { ButtonLink } from '../button.tsx';

interface StartRunProps {
  issue: Pick<IssueWithWorkspace, 'wsId' | 'id' | 'title'> & { automationHealth?: IssueWithWorkspace['automationHealth'] | undefined };
}

/** Starts scheduled work at once; what has failed begins again where it was. Work that can't run goes to an agent who mends it. */
export function StartRun({ issue }: StartRunProps) {
  const { wsId, id, automationHealth } = issue;
  const wish = repairWish(issue);
  if (wish !== undefined) return <AskAgent wish={wish} />;
  if (waitsForPermission(issue)) {
    return <ButtonLink href={issueHref(wsId, id)}>Look</ButtonLink>;
  }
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
