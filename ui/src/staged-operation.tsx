import type { OpenOrder, Quote } from '@corvask/uta-protocol/broker.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import { useQuery } from '@tanstack/preact-query';
import { get, post } from './api.ts';
import { money } from './format.ts';
import { inWords, type ShownOperation } from './operation.ts';
import { accountPath } from './trading-queries.ts';
import { usePositions } from './trading/positions.tsx';

type ShownOrder = Pick<JsonForm<OpenOrder>, 'contract' | 'order'>;

/** What an operation of a commit does, also to the order that it names, and how much money it moves. */
export function StagedOperation({ accountId, operation }: { accountId: string; operation: ShownOperation }) {
  const named = useOrder(accountId, 'orderId' in operation ? operation.orderId : undefined);
  const placed = operation.action === 'placeOrder' ? operation : named;
  const changes = operation.action === 'modifyOrder' ? operation.changes : {};
  return (
    <>
      <span>
        {inWords(operation)}
        {named && <span class="quiet"> ({inWords({ action: 'placeOrder', ...named })})</span>}
      </span>
      {placed && operation.action !== 'cancelOrder' && (
        <OrderValue accountId={accountId} contract={placed.contract} order={{ ...placed.order, ...changes }} />
      )}
      {operation.action === 'closePosition' && <ClosedValue accountId={accountId} operation={operation} />}
    </>
  );
}

/** An order that already waits at the broker. */
function useOrder(accountId: string, orderId: string | undefined): ShownOrder | undefined {
  const { data } = useQuery({
    queryKey: ['trading', 'order', accountId, orderId],
    queryFn: () => get<{ orders: JsonForm<OpenOrder>[] }>(`${accountPath(accountId)}/orders?ids=${encodeURIComponent(orderId ?? '')}`),
    enabled: orderId !== undefined,
  });
  return data?.orders.find((order) => order.orderId === orderId);
}

function OrderValue({ accountId, contract, order }: ShownOrder & { accountId: string }) {
  const { totalQuantity, cashQty, lmtPrice, auxPrice, orderType } = order;
  const given = lmtPrice ?? (orderType === 'STP' ? auxPrice : undefined);
  const { data: quote } = useQuery({
    queryKey: ['quote', accountId, contract.nerithId],
    queryFn: () => post<JsonForm<Quote>>(`${accountPath(accountId)}/quote`, { nerithId: contract.nerithId }),
    enabled: given === undefined && totalQuantity !== undefined && contract.nerithId !== undefined,
  });
  if (totalQuantity === undefined) return cashQty === undefined ? null : <Value amount={cashQty} currency={contract.currency} />;
  const price = given ?? quote?.last;
  const amount = Number(totalQuantity) * Number(price) * Number(contract.multiplier || 1);
  return <Value amount={amount} currency={contract.currency} isEstimate={orderType !== 'LMT'} />;
}

function ClosedValue({ accountId, operation }: { accountId: string; operation: ShownOperation & { action: 'closePosition' } }) {
  const { contract } = operation;
  const position = usePositions(accountId).data?.positions.find((held) => held.contract.nerithId === contract.nerithId);
  if (position === undefined) return null;
  const share = operation.quantity === undefined ? 1 : Number(operation.quantity) / Number(position.quantity);
  return <Value amount={Number(position.marketValue) * share} currency={position.currency} isEstimate />;
}

/** Nothing while no price is known. */
function Value({ amount, currency, isEstimate = false }: { amount: string | number; currency: string; isEstimate?: boolean }) {
  if (!(Number(amount) > 0)) return null;
  return (
    <span class="value">
      {isEstimate && <span class="quiet">about </span>}
      {money(String(amount), currency)}
    </span>
  );
}
