// What became of a commit, as the account's ledger tells it. It follows its orders for as long as it is shown.
import type { JsonOperation } from '@corvask/uta-protocol/account-readings.ts';
import { findOrderHistoryEntry, type OrderHistoryEntry } from '@corvask/uta-protocol/history.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import { droppedPrefix, type OperationResult } from '@corvask/uta-protocol/ledger.ts';
import { instrumentWords } from '@corvask/uta-protocol/instrument-words.ts';
import { shortOperationName, orderSentence, sentenceOf, operationWords } from '@corvask/uta-protocol/order-words.ts';
import { isRefusedByLedger, outcomeWords, reasonWords, whyNotCancelled } from '@corvask/uta-protocol/outcome-words.ts';
import { useQuery } from '@tanstack/preact-query';
import { useEffect, useRef } from 'preact/hooks';
import { every, SOON } from '../api.ts';
import { averagePrice, capitalize, money, number, quotedText, timeSince, wordFormats } from '../format.ts';
import { Icon, type IconName } from '../icon.tsx';
import { plain, plainWords } from '@corvask/base/plain-words.ts';
import { accountPath, commitQuery, type Account } from '../trading-queries.ts';
import { useGet } from '../use-get.ts';
import { Warning } from '../warning.tsx';
import { MoneyCard } from './money-card.tsx';
import { useOrderOf, useWorkingOrders, type JsonOrder } from './order-queries.ts';

interface OrderOutcomeProps {
  account: Account;
  hash: string;
  /** The owner has just decided on this page, so the card takes the focus. */
  isJustDecided?: boolean;
  /** Offered for an order that waits at the broker. */
  cancel?: (orderId: string) => void;
}

export function OrderOutcome({ account, hash, isJustDecided = false, cancel }: OrderOutcomeProps) {
  const path = accountPath(account.id);
  const record = useQuery({ ...commitQuery(account.id, hash), refetchInterval: every(SOON) });
  const history = useGet<{ orders: OrderHistoryEntry[] }>(['trading', 'order-history', account.id], `${path}/order-history`, {
    refetchInterval: every(SOON),
  });
  const { data: working } = useWorkingOrders(account.id);
  const orderOf = useOrderOf(account.id, record.data?.operations ?? []);
  const card = useRef<HTMLDivElement>(null);
  const isThere = record.data !== undefined;
  useEffect(() => {
    if (isJustDecided) card.current?.focus(); // the button that was pressed has gone
  }, [isThere, isJustDecided]);
  if (record.data === undefined) return null;
  const { operations, results, message, timestamp } = record.data;
  const id = `outcome-${hash}`;
  return (
    <MoneyCard account={account} labelledBy={id} note={timeSince(Date.parse(timestamp))} isOutcome>
      <div ref={card} id={id} role="status" tabIndex={-1}>
        {message.startsWith(droppedPrefix) && <p class="why">{quotedText(message.slice(droppedPrefix.length))}</p>}
        {operations.map((operation, index) => {
          const result = results[index];
          const row = 'contract' in operation ? findOrderHistoryEntry(history.data?.orders ?? [], operation, result) : undefined;
          const fate = fateOf(operation, result, row);
          const open = working?.orders.find(({ orderId }) => orderId === fate.orderId);
          return (
            <Outcome
              key={index}
              account={account}
              operation={operation}
              namedOrder={orderOf(operation)}
              fate={fate}
              open={open}
              cancel={cancel}
            />
          );
        })}
      </div>
    </MoneyCard>
  );
}

/** What the ledger was told of an operation at once, and of its order since. After a lost answer only the order history has the order's id. */
const fateOf = (operation: JsonOperation, result: JsonForm<OperationResult> | undefined, row: OrderHistoryEntry | undefined) => ({
  success: false,
  status: 'unknown' as const,
  ...result,
  ...row,
  ...(row?.avgFillPrice && { filledPrice: row.avgFillPrice }),
  action: operation.action,
  error: reasonWords(row?.error ?? result?.error ?? ''),
});

const pastTense: Record<string, string> = { Buy: 'Bought', Sell: 'Sold', Close: 'Closed', Cancel: 'Cancelled', Change: 'Changed' };

interface OutcomeProps {
  account: Account;
  operation: JsonOperation;
  /** The order that the operation cancels or changes. */
  namedOrder: JsonOrder | undefined;
  fate: ReturnType<typeof fateOf>;
  /** The order at the broker while it is open, with its filled quantity. */
  open: JsonOrder | undefined;
  cancel: OrderOutcomeProps['cancel'];
}

function Outcome({ account, operation, namedOrder, fate, open, cancel }: OutcomeProps) {
  const words = operationWords(operation, { order: namedOrder, formats: wordFormats(), isPaper: account.simulated });
  const { status, error, orderState } = fate;
  const [icon, tone, title, text] = outcomeInWords({ operation, words, fate, open });
  const warning = orderState?.warningText;
  const orderId = status === 'submitted' && 'contract' in operation ? fate.orderId : undefined;
  return (
    <div class="outcome">
      <span class={tone}>
        <Icon name={icon} />
      </span>
      <div>
        <h2>{title}</h2>
        <p class="quiet">{text}</p>
        {account.simulated && orderId !== undefined && !isAtMarket(operation) && (
          <p class="quiet">It is filled once you set a price that reaches it, on the account’s page.</p>
        )}
        {status === 'rejected' && !isRefusedByLedger(error) && error !== '' && plainWords(error) === undefined && (
          <details>
            <summary>Why</summary>
            {error}
          </details>
        )}
        {warning && <Warning>{plain(warning)}</Warning>}
      </div>
      {cancel && orderId !== undefined && (
        <button type="button" onClick={() => cancel(orderId)}>
          Cancel it
        </button>
      )}
    </div>
  );
}

type OutcomeFacts = Pick<OutcomeProps, 'operation' | 'fate' | 'open'> & { words: ReturnType<typeof operationWords> };

const isAtMarket = (operation: JsonOperation): boolean =>
  operation.action === 'closePosition' || (operation.action === 'placeOrder' && operation.order.orderType === 'MKT');
const atMarketWords =
  'The broker has the order, and has not carried it out yet. If the market is closed, that happens when it opens. You can cancel it until then.';

function outcomeInWords({ operation, words, fate, open }: OutcomeFacts): [icon: IconName, tone: string, title: string, text: string] {
  const whole = `${sentenceOf(words)}.`;
  const [verb = ''] = words.deed.split(' ');
  const { status, success, error, filledQty: quantity, filledPrice: paid } = fate;
  const whyStillOpen = whyNotCancelled(fate);
  if (whyStillOpen !== undefined) return ['waits', 'needs', 'The order was not cancelled', `It is ${whyStillOpen}. ${whole}`];
  if (!('contract' in operation) && success && status !== 'unknown') {
    return ['done', 'gain', pastTense[verb] ?? 'Done', words.order === undefined ? whole : `${words.order}.`]; // as it is by now
  }
  switch (status) {
    case 'filled': {
      if (!('contract' in operation) || !quantity || !paid) return ['done', 'gain', `Done: ${words.deed}`, whole];
      const { contract } = operation;
      const deed = fate.side === 'SELL' ? 'Sold' : fate.side === 'BUY' ? 'Bought' : (pastTense[verb] ?? 'Traded');
      const value = Number(quantity) * Number(paid) * (Number(contract.multiplier) || 1);
      const exits = fate.legs?.length ? ' Its exits wait at the broker.' : '';
      return [
        'done',
        'gain',
        `${deed} ${number(quantity)} ${instrumentWords(contract, wordFormats()).name} at ${averagePrice(paid)}`,
        `${money(String(value), contract.currency)}.${exits}`,
      ];
    }
    case 'submitted':
      return Number(open?.order.filledQuantity) > 0 && open
        ? ['waits', 'data', 'Partly filled, and the rest waits at the broker', `${orderSentence(open, wordFormats())}.`]
        : ['waits', 'data', 'The order waits at the broker', isAtMarket(operation) ? atMarketWords : whole];
    case 'cancelled':
      return ['refused', 'quiet', capitalize(outcomeWords(fate, wordFormats())), whole];
    case 'user-rejected':
      return ['refused', 'quiet', 'You rejected it', `Nothing was sent. ${whole}`];
    case 'withdrawn':
      return ['refused', 'quiet', 'The agent has withdrawn it', `Nothing was sent. ${whole}`];
    case 'rejected':
      if (isRefusedByLedger(error)) {
        const why = capitalize(plain(error).replace(/^Not sent: /, ''));
        return ['refused', 'loss', `Not sent: ${shortOperationName(words)}`, why];
      }
      return [
        'refused',
        'loss',
        `Not carried out: ${words.deed}`,
        [plainWords(error), 'contract' in operation ? 'Nothing was bought or sold.' : `Nothing was changed. ${whole}`]
          .filter(Boolean)
          .join(' '),
      ];
    case 'unknown':
      break;
  }
  return [
    'unknown',
    'needs',
    'Nobody knows yet whether it was sent',
    `The broker’s answer was lost. We look for the order for a day, and send nothing twice. Look at the broker before you place it again. ${whole}`,
  ];
}
