// Orders that have gone out and were never answered. One that is filled before it is looked up is in no list of open orders,
// so each is asked for by the id that it was sent under.
import type { Clock } from '@corvask/base/clock.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import type { IBroker } from '@corvask/uta-protocol/broker.ts';
import { holdingKey } from '@corvask/uta-protocol/holding.ts';
import { MIN_ABSENCES, readUntil } from '@corvask/uta-protocol/order-sending.ts';
import { mayHaveUncountedFillMs } from './git/order-register.ts';
import { isStop } from './git/lost-stops.ts';
import { neverArrivedCommit } from './git/observation-commits.ts';
import { statusOf, type OrderRecord } from './git/order-record.ts';
import type { TradingGit } from './git/trading-git.ts';

/** So long is a broker asked whether it has an order: some exchanges take few questions. */
const maxAbsenceMs = 30_000;

/** Whether the broker says for sure that it doesn't have the order: a proxy may have sent a copy. */
export async function isAbsent({ clientOrderId, contract, order }: SentOrder, { broker, clock }: Omit<UnansweredContext, 'git'>) {
  if (!broker.findSentOrder || !clientOrderId) return false;
  let absences = 0;
  const look = async () => {
    const [orderId] = await broker.findSentOrder!(clientOrderId, contract, order);
    if (orderId === undefined) absences += 1;
    return orderId;
  };
  const orderId = await readUntil(clock, look, (sent) => sent !== undefined || absences === MIN_ABSENCES, { forMs: maxAbsenceMs });
  return orderId === undefined && absences === MIN_ABSENCES;
}

/**
 * So long after it has gone out, an order that the broker doesn't know counts as never arrived. One that was to end or guard a position does so at once:
 * a stop may have been cancelled for it.
 */
const arrivesWithinMs = 2 * 60_000;
/** How long after it has gone out an order may still turn up. */
const mayTurnUpMs = 24 * 60 * 60_000;

interface SentOrder {
  clientOrderId?: string;
  contract: Contract;
  order?: Order | undefined;
}

interface UnansweredContext {
  broker: IBroker;
  git: Pick<TradingGit, 'orders' | 'record'>;
  clock: Clock;
}

/** Those that can be looked up. Where a broker has no `findSentOrder`, only its list of open orders can tell. */
export const findableOrders = ({ broker, git }: Omit<UnansweredContext, 'clock'>): OrderRecord[] =>
  broker.findSentOrder ? [...git.orders.unansweredOrders.values()] : [];

/** Those whose holdings such an order may be changing: what an older one has filled is counted among the positions by now. */
export const unansweredInstruments = (context: UnansweredContext): Contract[] =>
  findableOrders(context).flatMap(({ origin, timestamp }) =>
    origin && context.clock.now() - Date.parse(timestamp) < mayHaveUncountedFillMs ? [origin.contract] : [],
  );

/**
 * The orders that the broker has after all, with their exits. One that can't be looked up now is looked up next time: until then, any order for
 * one of the `untoldHoldings` may be it. One that the broker still hasn't a day after it was sent is given up.
 */
export async function findUnansweredOrders({ broker, git, clock }: UnansweredContext) {
  const untoldHoldings = new Set<string>();
  const orders = await Promise.all(
    findableOrders({ broker, git }).map(async (order) => {
      const { clientOrderId = '', timestamp, origin, terms } = order;
      if (!origin) return [];
      const sentAt = Date.parse(timestamp);
      const sent = { clientOrderId, contract: origin.contract, order: terms && copyOrder(terms.order) };
      try {
        const ids = await broker.findSentOrder!(clientOrderId, sent.contract, sent.order);
        const sinceMs = ids.length === 0 ? clock.now() - sentAt : 0;
        const isMissed = order.isExit ?? (terms !== undefined && isStop(terms.order));
        const isDue = statusOf(order) === 'unknown' && sinceMs > (isMissed ? 0 : arrivesWithinMs);
        if (isDue && broker.remembersSentOrders && (await isAbsent(sent, { broker, clock }))) await git.record(neverArrivedCommit(order));
        if (sinceMs > mayTurnUpMs) git.orders.unansweredOrders.delete(clientOrderId);
        const [orderId, ...exitIds] = ids;
        const open = orderId === undefined ? undefined : await broker.getOrder(orderId);
        if (open) return [{ open, clientOrderId, sentAt, legs: exitIds.map((id) => ({ orderId: id })) }];
        if (orderId !== undefined) untoldHoldings.add(holdingKey(origin.contract));
      } catch {
        untoldHoldings.add(holdingKey(origin.contract));
      }
      return [];
    }),
  );
  return { orders: orders.flat(), untoldHoldings };
}
