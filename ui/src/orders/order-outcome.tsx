// What became of a commit, as the account's ledger tells it. It follows its orders for as long as it is shown.
import { succeeds } from '@corvask/base/error-code.ts';
import type { MarketClock } from '@corvask/uta-protocol/broker.ts';
import { historyPartOf, type OrderHistoryEntry } from '@corvask/uta-protocol/history.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import { withoutMarks } from '@corvask/uta-protocol/ledger.ts';
import { followsMarketClock, nextOpeningOf } from '@corvask/uta-protocol/market-hours.ts';
import { outcomeReport, type OutcomeReport } from '@corvask/uta-protocol/outcome-words.ts';
import { useQuery } from '@tanstack/preact-query';
import type { ComponentChildren } from 'preact';
import { useEffect, useRef } from 'preact/hooks';
import { ask, every, SOON } from '../api.ts';
import { Button } from '../button.tsx';
import { quotedText, timeSince, wordFormats } from '../format.ts';
import { Icon, type IconName } from '../icon.tsx';
import { useLate } from '../late.ts';
import { accountPath, commitQuery, type Account } from '../trading-queries.ts';
import { useGet } from '../use-get.ts';
import { Warning } from '../warning.tsx';
import { MoneyCard } from './money-card.tsx';
import { useOrderOf, useWorkingOrders } from './order-queries.ts';

interface OrderOutcomeProps {
  account: Account;
  hash: string;
  /** The owner has just decided on this page, so the card takes the focus. */
  isJustDecided?: boolean;
  /** Offered for an order that waits at the broker. */
  cancel?: (orderId: string) => void;
  children?: ComponentChildren;
}

/** What was just sent fills soon, or waits for long. For the first time its ledger asks more often what has become of it. */
const [fillsSoonMs, syncEveryMs] = [120_000, 2000];

export function OrderOutcome({ account, hash, isJustDecided = false, cancel, children }: OrderOutcomeProps) {
  const path = accountPath(account.id);
  const record = useQuery({ ...commitQuery(account.id, hash), refetchInterval: every(SOON) });
  const { data: working } = useWorkingOrders(account.id);
  const { operations = [], results = [], orders = [], message = '', timestamp = '', unsent } = record.data ?? {};
  const { limit, before } = record.data ? historyPartOf(record.data) : {};
  const history = useGet<{ orders: OrderHistoryEntry[] }>(
    ['trading', 'order-history', account.id, hash],
    `${path}/order-history?limit=${limit}&before=${before}`,
    { refetchInterval: every(SOON), enabled: before !== undefined },
  );
  const orderOf = useOrderOf(account.id, operations);
  const { data: market } = useGet<JsonForm<MarketClock>>(['trading', 'market clock', account.id], `${path}/market-clock`, {
    enabled: operations.some((operation, index) => results[index]?.status === 'submitted' && followsMarketClock(operation)),
  });
  const isLong = useLate(fillsSoonMs);
  useQuery({
    queryKey: ['sync of', account.id, hash],
    queryFn: async () => {
      await succeeds(ask(`${path}/sync`, { maxListAgeMs: syncEveryMs / 2 })); // what the ledger knows is read all the same
      await Promise.all([record.refetch(), history.refetch()]);
      return true;
    },
    enabled: !isLong && market?.isOpen !== false && results.some(({ status }) => status === 'submitted'),
    refetchInterval: every(syncEveryMs),
  });
  const card = useRef<HTMLDivElement>(null);
  const isThere = record.data !== undefined;
  useEffect(() => {
    if (isJustDecided) card.current?.focus(); // the button that was pressed has gone
  }, [isThere, isJustDecided]);
  if (record.data === undefined) return null;
  const readings = {
    history: history.data?.orders ?? [],
    orders: [...(working?.orders ?? []), ...operations.flatMap((operation) => orderOf(operation) ?? []), ...orders],
    isPaper: account.simulated === true,
    nextOpening: nextOpeningOf(market, Date.now()),
    formats: wordFormats(),
  };
  const id = `outcome-${hash}`;
  return (
    <MoneyCard account={account} labelledBy={id} note={timeSince(Date.parse(timestamp))} isOutcome>
      <div ref={card} id={id} role="status" tabIndex={-1} aria-labelledby={id /* with the focus, a screen reader says what it holds */}>
        {unsent === 'dropped' && <p class="why">{quotedText(withoutMarks(message))}</p>}
        {operations.map((operation, index) => (
          <Outcome key={index} report={outcomeReport(operation, { ...readings, result: results[index] })} cancel={cancel} />
        ))}
      </div>
      {children}
    </MoneyCard>
  );
}

const looks: Record<OutcomeReport['kind'], [icon: IconName, tone: string]> = {
  done: ['done', 'gain'],
  waits: ['waits', 'data'],
  notCancelled: ['waits', 'needs'],
  ended: ['refused', 'quiet'],
  refused: ['refused', 'loss'],
  unknown: ['unknown', 'needs'],
};

function Outcome({ report, cancel }: { report: OutcomeReport; cancel: OrderOutcomeProps['cancel'] }) {
  const { kind, title, text, warning, waitingOrderId } = report;
  const [icon, tone] = looks[kind];
  return (
    <div class="outcome">
      <span class={tone}>
        <Icon name={icon} />
      </span>
      <div>
        <h2>{title}</h2>
        <p class="quiet">{text}</p>
        {warning && <Warning>{warning}</Warning>}
      </div>
      {/* What is to be cancelled where there is a warning, that says: it may be another order. */}
      {cancel && waitingOrderId !== undefined && !warning && <Button onClick={() => cancel(waitingOrderId)}>Cancel it</Button>}
    </div>
  );
}
