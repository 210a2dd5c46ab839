import type { TradeHistoryEntry } from '@corvask/uta-protocol/history.ts';
import { useQueries, useQuery } from '@tanstack/preact-query';
import type { JSX } from 'preact';
import { useState } from 'preact/hooks';
import { moment, money, number, price } from '../format.ts';
import { issueOfRun, readIssueRuns, type ShownIssue } from '../issues/issue-queries.ts';
import { reportHref, titleOf } from '../report-title.ts';
import { tradesQuery, useAccounts } from '../trading-queries.ts';
import { tradeWords } from '../trading/trade-words.ts';
import { DAY_MS } from '../trading/worth-queries.ts';
import { readReports } from '../waiting-queries.ts';
import { Line, Lines } from '../line.tsx';
import type { ListPart } from '../long-list.tsx';

const FEW = 6;

interface DatedLine {
  at: number;
  line: JSX.Element;
}

/** Trades, reports that were read, and scheduled runs that went well: what needs the owner stands elsewhere on the page. */
export function SinceYesterday({ issues }: { issues: readonly ShownIssue[] }) {
  const { data: accounts = [] } = useAccounts();
  const trades = useQueries({
    queries: accounts.map(({ id }) => ({ queryKey: ['trading', 'trades', id, 'day'], queryFn: () => readTradesOfDay(id) })),
  });
  const { data: reports = [] } = useQuery({
    queryKey: ['inbox', 'day'],
    queryFn: () =>
      readDay(
        (before) => readReports({ before, limit: 100 }),
        (report) => report.ts,
      ),
  });
  const { data: runs = [] } = useQuery({
    queryKey: ['runs', 'day'],
    queryFn: () =>
      readDay(
        (before) => readIssueRuns({ status: 'done', before, limit: 100 }),
        (run) => run.startedAt,
      ),
  });
  const [isWhole, setWhole] = useState(false);
  const all: DatedLine[] = [
    ...accounts.flatMap(({ id, label, isReal }, index) =>
      (trades[index]?.data ?? []).filter(isNews).map((trade) => ({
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
    ...reports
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
    ...runs.map((run) => {
      const { taskId, startedAt, finishedAt = startedAt } = run;
      const { title, href, tag } = issueOfRun(run, issues);
      const about = ['Ran well', tag, moment(finishedAt)].filter(Boolean).join(' · ');
      return { at: finishedAt, line: <Line key={taskId} icon="done" title={title} href={href} about={about} /> };
    }),
  ];
  const ofDay = all.filter(({ at }) => at > Date.now() - DAY_MS).toSorted((a, b) => b.at - a.at);
  const latest = isWhole ? ofDay : ofDay.slice(0, FEW);
  return (
    <Lines
      title="Since yesterday"
      foot={
        latest.length < ofDay.length && (
          <footer>
            <button type="button" onClick={() => setWhole(true)}>
              {ofDay.length - latest.length} more
            </button>
          </footer>
        )
      }
    >
      {latest.map(({ line }) => line)}
      {latest.length === 0 && <Line title={<span class="quiet">No trades, reports or runs</span>} />}
    </Lines>
  );
}

/** What an account held from the beginning is none. */
const isNews = ({ isFirstReading }: TradeHistoryEntry): boolean => isFirstReading !== true;

/** What has happened since yesterday, of a list with the newest first. */
async function readDay<T>(read: (before?: string) => Promise<ListPart<T>>, timeOf: (item: T) => number): Promise<T[]> {
  const isOfDay = (item: T) => timeOf(item) > Date.now() - DAY_MS;
  const items: T[] = [];
  for (let part = await read(); ; part = await read(part.before)) {
    items.push(...part.items);
    if (part.before === undefined || !part.items.every(isOfDay)) return items;
  }
}

async function readTradesOfDay(accountId: string): Promise<TradeHistoryEntry[]> {
  for (let limit = 20; ; limit *= 5) {
    const { trades } = await tradesQuery(accountId, limit).queryFn();
    const oldest = trades.at(-1);
    if (trades.length < limit || oldest === undefined || Date.parse(oldest.timestamp) < Date.now() - DAY_MS) return trades;
  }
}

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
