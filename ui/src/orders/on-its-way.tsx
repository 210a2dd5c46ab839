import type { JsonOperation } from '@corvask/uta-protocol/account-readings.ts';
import { positionOf } from '@corvask/uta-protocol/holding.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import type { SendingCommit } from '@corvask/uta-protocol/ledger.ts';
import { sentenceOf, operationWords } from '@corvask/uta-protocol/order-words.ts';
import type { Weighed } from '@corvask/uta-protocol/weigh.ts';
import { stopInTheWayWords } from '@corvask/uta-protocol/weighed-words.ts';
import { useQuery } from '@tanstack/preact-query';
import { clock, wordFormats } from '../format.ts';
import { Icon } from '../icon.tsx';
import { useLate } from '../late.ts';
import { positionsQuery, type Account } from '../trading-queries.ts';
import { MoneyCard } from './money-card.tsx';

export const ownOnItsWayNote = 'Your own order is on its way to the broker';

interface OnItsWayProps {
  account: Account;
  hash: string;
  title: string;
  operations: readonly JsonOperation[];
  /** Missing until the ledger tells it. */
  sending?: JsonForm<SendingCommit> | undefined;
  /** What the owner has read of them: by now the position that they end may be gone. */
  weighed?: Weighed | undefined;
}

/** A commit that the broker is about to answer: there is nothing to decide about. */
export function OnItsWay({ account, hash, title, operations, sending, weighed }: OnItsWayProps) {
  const { orders = [], waitsUntil } = sending ?? {};
  const id = `sending-${hash}`;
  const isLate = useLate(10_000);
  const isCloseUnread = !weighed && operations.some(({ action }) => action === 'closePosition');
  const { data: { positions = [] } = {} } = useQuery({ ...positionsQuery(account.id), enabled: isCloseUnread });
  return (
    <MoneyCard account={account} labelledBy={id} note="On its way to the broker" isOutcome>
      <div role="status">
        <div class="outcome">
          <span class="data">
            <Icon name="waits" />
          </span>
          <div>
            <h2 id={id}>{title}</h2>
            {operations.map((operation, index) => {
              const order = 'orderId' in operation ? orders.find(({ orderId }) => orderId === operation.orderId) : undefined;
              const position = operation.action === 'closePosition' ? positionOf(positions, operation.contract) : undefined;
              const words =
                weighed?.operations[index]?.words ??
                operationWords(operation, { order, position, formats: wordFormats(), isPaper: account.simulated });
              return (
                <p key={index} class="quiet">
                  {sentenceOf(words)}.
                </p>
              );
            })}
            {waitsUntil && (
              <p>The broker has had too many requests and takes no more for now. This goes on at {clock(Date.parse(waitsUntil))}.</p>
            )}
            {isLate && !waitsUntil && <p>No answer has come so far.</p>}
            {isLate && sending && <p class="needs">{stopInTheWayWords(sending)}</p>}
          </div>
        </div>
      </div>
    </MoneyCard>
  );
}
