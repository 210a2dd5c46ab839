// Some brokers take no purchase at the market beside a stop for the same. The owner's press has it make way, and it comes back.
import type { MarketClock } from '@corvask/uta-protocol/broker.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import type { Weighed } from '@corvask/uta-protocol/weigh.ts';
import { makingWayWords, ordersMakingWayIn } from '@corvask/uta-protocol/weighed-words.ts';
import { useState } from 'preact/hooks';
import { every } from '../api.ts';
import { Check } from '../fields.tsx';
import { wordFormats } from '../format.ts';
import { accountPath, type Account } from '../trading-queries.ts';
import { useGet } from '../use-get.ts';

/** What the owner reads of it, and the orders that his press cancels for a moment. */
export function useMakingWay(account: Account, weighed: Weighed) {
  const [isWanted, setWanted] = useState(true);
  const orders = ordersMakingWayIn(weighed);
  const { data: market, isPending } = useGet<JsonForm<MarketClock>>(
    ['trading', 'market clock', account.id],
    `${accountPath(account.id)}/market-clock`,
    { enabled: orders.length > 0, refetchInterval: every(60_000) },
  );
  if (orders.length === 0) return { cancelFirst: [], isLoading: false };
  if (market?.isOpen === false && orders.some(({ contract }) => contract.secType !== 'CRYPTO')) {
    const opening = market.nextOpen ? ` until ${wordFormats().time(Date.parse(market.nextOpen))}` : '';
    const offer = (
      <p class="needs">The market is closed{opening}. Decide once it is open: a stop can make way for a moment, and not overnight.</p>
    );
    return { cancelFirst: [], isLoading: false, offer };
  }
  const offer = (
    <>
      <Check checked={isWanted} turn={setWanted} label={`Cancel ${orders.length === 1 ? 'that order' : 'those orders'} first`} />
      {isWanted && <p class="quiet">{makingWayWords(weighed, wordFormats())}</p>}
    </>
  );
  return { cancelFirst: isWanted ? orders.map(({ orderId }) => orderId) : [], isLoading: isPending, offer };
}
