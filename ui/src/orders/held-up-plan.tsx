import { heldUpWords, type HeldUpPlan as Plan } from '@corvask/uta-protocol/weighed-words.ts';
import { moment } from '../format.ts';
import { issueHref } from '../issues/issue-queries.ts';
import { useGet } from '../use-get.ts';
import { Warning } from '../warning.tsx';

/** What the plan that has prepared an order can't prepare while that waits. */
export function HeldUpPlan({ accountId, hash }: { accountId: string; hash: string }) {
  const query = new URLSearchParams({ accountId, hash });
  const { plan } = useGet<{ plan: Plan | null }>(['issues', 'held up', accountId, hash], `/issues/held-up?${query}`).data ?? {};
  if (!plan) return null;
  return (
    <Warning>
      {heldUpWords(plan, moment(plan.lastAt), { runAgain: 'run it again' })} <a href={issueHref(plan.workspaceId, plan.issueId)}>Open it</a>
    </Warning>
  );
}
