import type { CommitLogEntry } from '@corvask/uta-protocol/history.ts';
import { wasSent } from '@corvask/uta-protocol/ledger.ts';
import { inOneSentence } from '@corvask/uta-protocol/one-line.ts';
import { useQueries } from '@tanstack/preact-query';
import { get } from '../api.ts';
import { pageLocale } from '../format.ts';
import { accountPath } from '../trading-queries.ts';
import type { IssueWithWorkspace } from './issue-queries.ts';

/** Names what the run that failed has ordered: the owner reads it before he has it run once more. */
export function OrderedByRun({ issue: { automationHealth: health } }: { issue: Pick<IssueWithWorkspace, 'automationHealth'> }) {
  const answers = useQueries({
    queries: (health?.decisions ?? []).map(({ accountId, decisionId }) => ({
      queryKey: ['trading', 'log', accountId, decisionId],
      queryFn: () =>
        get<{ commits: CommitLogEntry[] }>(`${accountPath(accountId)}/wallet/log?hash=${decisionId}&limit=1&locale=${pageLocale()}`),
    })),
  });
  const orders = answers.flatMap(({ data }) => data?.commits ?? []).flatMap(({ operations }) => operations.filter(wasSent));
  const isUnread = answers.some(({ isError }) => isError);
  if (orders.length === 0 && !isUnread) return null;
  return (
    <span class="needs">
      {' '}
      {orders.length > 0 && `That run has sent orders already: ${inOneSentence(orders.map(({ change }) => change))} `}
      {isUnread && 'That run may have sent orders, which can’t be read now. '}
      The next run is told to look at them first.
    </span>
  );
}
