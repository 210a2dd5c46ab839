// Some brokers take no purchase at the market beside a stop for the same. The owner's press has it make way, and it comes back.
import type { MarketClock } from '@corvask/uta-protocol/broker.ts';
import { decimalIfSet, waitsForTrigger } from '@corvask/uta-protocol/holding.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import { ordersSentence } from '@corvask/uta-protocol/order-words.ts';
import type { Weighed, WeighedOperation } from '@corvask/uta-protocol/weigh.ts';
import { useState } from 'preact/hooks';
import { every } from '../api.ts';
import { Check } from '../fields.tsx';
import { moment, wordFormats } from '../format.ts';
import { accountPath, type Account } from '../trading-queries.ts';
import { useGet } from '../use-get.ts';

/** Whether a part of a share will be held, which a stop for whole ones can't guard. */
const leavesPart = ({ operation, position, ordersMakingWay }: WeighedOperation): boolean => {
  const bought = operation.action === 'placeOrder' ? decimalIfSet(operation.order.totalQuantity) : undefined;
  const isWhole = ordersMakingWay.some(
    ({ contract, order }) => contract.secType === 'STK' && decimalIfSet(order.totalQuantity)?.isInteger(),
  );
  return isWhole && bought?.add(position?.quantity ?? 0).isInteger() !== true;
};

/** What the owner reads of it, and the orders that his press cancels for a moment. */
export function useMakingWay(account: Account, { operations }: Weighed) {
  const [isWanted, setWanted] = useState(true);
  const purchases = operations.filter(({ ordersMakingWay }) => ordersMakingWay.length > 0);
  const orders = [...new Map(purchases.flatMap((one) => one.ordersMakingWay.map((order) => [order.orderId, order]))).values()];
  const stops = orders.filter(({ order }) => waitsForTrigger(order.orderType));
  const others = orders.filter((one) => !stops.includes(one));
  const { data: market, isPending } = useGet<JsonForm<MarketClock>>(
    ['trading', 'market clock', account.id],
    `${accountPath(account.id)}/market-clock`,
    { enabled: orders.length > 0, refetchInterval: every(60_000) },
  );
  const isClosed = market?.isOpen === false && orders.some(({ contract }) => contract.secType !== 'CRYPTO');
  const [it, comes] = stops.length === 1 ? ['stop', 'The stop comes'] : ['stops', 'The stops come'];
  const all = purchases.some(leavesPart) ? 'all whole shares' : 'all';
  const opening = market?.nextOpen ? ` until ${moment(Date.parse(market.nextOpen))}` : '';
  return {
    cancelFirst: isWanted && !isClosed ? orders.map(({ orderId }) => orderId) : [],
    isLoading: orders.length > 0 && isPending,
    offer: isClosed ? (
      <p class="needs">
        The market is closed{opening}. Decide once it is open: the {it} can make way for a moment, and not overnight.
      </p>
    ) : (
      orders.length > 0 && (
        <>
          <Check checked={isWanted} turn={setWanted} label={`Cancel ${orders.length === 1 ? 'that order' : 'those orders'} first`} />
          {isWanted && (
            <p class="quiet">
              {comes} back right after the purchase, for {all} that you hold then
              {stops.some(({ order }) => order.orderType.startsWith('TRAIL')) && ', and follows the price anew from there'}.
              {others.length > 0 && ` This ends with it, and does not come back: ${ordersSentence(others, wordFormats())}.`}
            </p>
          )}
        </>
      )
    ),
  };
}
