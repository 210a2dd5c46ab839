// The owner's own order: he reads the same card as for an agent's, sends it, and is told on the spot what became of it.
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import type { PushResult } from '@corvask/uta-protocol/ledger.ts';
import { useState } from 'preact/hooks';
import { useAction } from '../action.tsx';
import { Problem } from '../answer.tsx';
import { post } from '../api.ts';
import { Dialog } from '../dialog.tsx';
import { useSettled } from '../settled.ts';
import { accountPath, type Account } from '../trading-queries.ts';
import { MoneyCard } from './money-card.tsx';
import { OrderFace } from './order-face.tsx';
import { OrderOutcome } from './order-outcome.tsx';
import { sendLabel, useWhyReadOnly } from './send-button.tsx';
import { assertUnchanged, useWeighed, wordsToSettle, type ShownOperation } from './situation.ts';

type OwnOperation = Extract<ShownOperation, { action: 'placeOrder' | 'closePosition' | 'cancelOrder' }>;

export interface OwnOrderProps {
  account: Account;
  operation: OwnOperation;
  /** Called with whether the order was sent. */
  close: (isSent: boolean) => void;
}

const send = (accountId: string, verb: string, order: object) =>
  post<JsonForm<PushResult>>(`${accountPath(accountId)}/wallet/${verb}`, order);

/** The route of the trading service and the body that it takes. */
function request(operation: OwnOperation): [verb: string, order: object] {
  const message = 'Your own order';
  if (operation.action === 'cancelOrder') return ['cancel-order', { orderId: operation.orderId, message }];
  const { nerithId } = operation.contract;
  if (operation.action === 'closePosition') return ['close-position', { nerithId, message }];
  const { action, orderType, totalQuantity, lmtPrice, auxPrice, tif } = operation.order;
  return ['place-order', { nerithId, action, orderType, totalQuantity, lmtPrice, auxPrice, tif, message }];
}

export function OwnOrder({ account, operation, close }: OwnOrderProps) {
  const weighed = useWeighed(account, [operation]);
  const readOnly = useWhyReadOnly(account);
  const [cancelsFirst, setCancelsFirst] = useState(true);
  const [sent, setSent] = useState<string>();
  const outliving = weighed.operations.flatMap((one) => one.outliving);
  const order = useAction(
    async () => {
      await assertUnchanged(account.id, weighed);
      // The position's quantity may be tied up in these orders, so they are cancelled first.
      for (const { orderId } of cancelsFirst ? outliving : []) {
        const { rejected } = await send(account.id, ...request({ action: 'cancelOrder', orderId }));
        if (rejected[0]) throw new Error(`Order ${orderId} could not be cancelled, and nothing else was sent: ${rejected[0].error}`);
      }
      return send(account.id, ...request(operation));
    },
    ['trading'],
    ({ hash }) => setSent(hash),
  );
  // Ignores the second click of a double click that opened this card, and clicks right after the order has changed.
  const isSettled = useSettled(wordsToSettle(weighed)) && !weighed.isComing;
  const id = 'own-order';
  return (
    <Dialog title={sent === undefined ? 'Check your order' : 'Your order'} onClose={() => close(sent !== undefined)} isWide>
      {sent === undefined ? (
        <MoneyCard account={account} labelledBy={id} note="Nothing is sent yet">
          <OrderFace weighed={weighed} id={id} />
          {outliving.length > 0 && (
            <label class="check">
              <input type="checkbox" checked={cancelsFirst} onChange={(event) => setCancelsFirst(event.currentTarget.checked)} /> Cancel{' '}
              {outliving.length === 1 ? 'that order' : 'those orders'} first
            </label>
          )}
          <Problem error={order.error} />
          {readOnly !== undefined && <p class="quiet">{readOnly}</p>}
          <footer>
            <button type="button" class="right" onClick={() => close(false)}>
              Not now
            </button>
            <button
              type="button"
              class="main"
              disabled={!isSettled || order.isPending || readOnly !== undefined}
              onClick={() => order.mutate()}
            >
              {order.isPending ? 'Waiting for the answer' : sendLabel(account, weighed)}
            </button>
          </footer>
        </MoneyCard>
      ) : (
        <>
          <OrderOutcome account={account} hash={sent} isJustDecided />
          <footer>
            <button type="button" onClick={() => close(true)}>
              Done
            </button>
          </footer>
        </>
      )}
    </Dialog>
  );
}
