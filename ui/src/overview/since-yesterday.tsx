import type { TradeHistoryEntry } from '@corvask/uta-protocol/history.ts';
import { useQueries, useQuery } from '@tanstack/preact-query';
import type { JSX } from 'preact';
import type { HeadlessTaskRecord } from '../../../src/workspaces/headless/task-registry.ts';
import { get } from '../api.ts';
import { moment, money, number, price } from '../format.ts';
import { issueHref, type ShownIssue } from '../issues/issue-queries.ts';
import { reportHref, titleOf } from '../report-title.ts';
import { tradesQuery, useAccounts } from '../trading-queries.ts';
import { tradeWords } from '../trading/trade-words.ts';
import { DAY_MS } from '../trading/worth-queries.ts';
import { useReports } from '../waiting-queries.ts';
import { Line, Lines } from '../line.tsx';

const MOST = 6;

interface DatedLine {
  at: number;
  line: JSX.Element;
}

/** Trades, reports that were read, and scheduled runs that went well: what needs the owner stands elsewhere on the page. */
export function SinceYesterday({ issues }: { issues: readonly ShownIssue[] }) {
  const { data: accounts = [] } = useAccounts();
  const trades = useQueries({ queries: accounts.map(({ id }) => tradesQuery(id, MOST)) });
  const { data: inbox } = useReports({ limit: 20 });
  const { data: runs = [] } = useQuery({
    queryKey: ['runs', 'done'],
    queryFn: async () => (await get<{ tasks: HeadlessTaskRecord[] }>('/headless?status=done&limit=20')).tasks,
  });
  const all: DatedLine[] = [
    ...accounts.flatMap(({ id, label, isReal }, index) =>
      (trades[index]?.data?.trades ?? []).filter(isNews).map((trade) => ({
        at: Date.parse(trade.timestamp),
        line: (
          <Trade
            key={`${id} ${trade.commitHash} ${trade.orderId}`}
            trade={trade}
            account={isReal || /paper/i.test(label) ? label : `${label}, paper`}
            href={`/portfolio/${encodeURIComponent(id)}`}
          />
        ),
      })),
    ),
    ...(inbox?.entries ?? [])
      .filter(({ readAt }) => readAt !== undefined)
      .map(({ id, ts, body, workspaceLabel }) => ({
        at: ts,
        line: (
          <Line
            key={id}
            icon="inbox"
            title={titleOf(body)}
            href={reportHref(id)}
            about={['Report, read', workspaceLabel, moment(ts)].filter(Boolean).join(' · ')}
          />
        ),
      })),
    ...runs.flatMap(({ taskId, trigger, startedAt, finishedAt = startedAt }) => {
      const issue = issues.find(({ wsId, id }) => wsId === trigger?.workspaceId && id === trigger.issueId);
      // A desk looks after its chat every few minutes.
      if (issue === undefined || issue.connectorDesk !== undefined) return [];
      const about = `Ran well · ${issue.tag} · ${moment(finishedAt)}`;
      return {
        at: finishedAt,
        line: <Line key={taskId} icon="done" title={issue.title} href={issueHref(issue.wsId, issue.id)} about={about} />,
      };
    }),
  ];
  const latest = all
    .filter(({ at }) => at > Date.now() - DAY_MS)
    .toSorted((a, b) => b.at - a.at)
    .slice(0, MOST);
  return (
    <Lines title="Since yesterday">
      {latest.map(({ line }) => line)}
      {latest.length === 0 && <Line title={<span class="quiet">No trades, reports or runs</span>} />}
    </Lines>
  );
}

/** What an account held from the beginning is none. */
const isNews = ({ isFirstReading }: TradeHistoryEntry): boolean => isFirstReading !== true;

function Trade({ trade, account, href }: { trade: TradeHistoryEntry; account: string; href: string }) {
  const { quantity, contract, price: paid, value, timestamp } = trade;
  return (
    <Line
      icon="trading"
      title={`${tradeWords(trade, number(quantity))}${trade.source === 'reconcile' ? '' : ` at ${price(paid)}`}`}
      href={href}
      about={`${money(value, contract.currency)} · ${account} · ${moment(Date.parse(timestamp))}`}
    />
  );
}
