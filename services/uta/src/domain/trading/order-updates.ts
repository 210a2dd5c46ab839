// What a broker's answer about an order means for the ledger.
import { CLOCK_PLAY_MS, type Clock } from '@corvask/base/clock.ts';
import { Absences } from '@corvask/uta-protocol/absences.ts';
import type { OpenOrder } from '@corvask/uta-protocol/broker.ts';
import { isWorking } from '@corvask/uta-protocol/holding.ts';
import type { OrderStatusUpdate, PendingOrderRef } from '@corvask/uta-protocol/ledger.ts';
import type { AccountReader } from './account-reader.ts';
import { finalStatusByBrokerStatus } from './git/operation-result.ts';
import type { EndedOrder } from './git/ledger-orders.ts';
import { forgetsFill, isUnpriced, newestOf } from './git/order-record.ts';
import type { TradingGit } from './git/trading-git.ts';
import { finalFill, fillOf, sideOf } from './broker-order.ts';

export interface OrderUpdatesOptions {
  git: Pick<TradingGit, 'orders'>;
  reader: Pick<AccountReader, 'wallet'>;
  clock: Clock;
  warn: (line: string) => void;
}

const minute = 60_000;

/** For so long a list may still hold an order that has ended. */
const listLagMs = minute;
/** After the first look at an order that has ended, the pause is as long as its end lies back, within these limits. It doubles with each look. */
const minPauseAfterFirstLookMs = 5000;
const maxPauseAfterFirstLookMs = 60 * minute;
/** When the next look would come later than this, the order was asked for over a day: the broker has told all. It tells of some fills hours late. */
const maxPauseMs = 24 * 60 * minute;
/** So many orders that have ended are asked for at once. */
const maxEndedLooks = 10;

/** Finds in the broker's answers what the ledger doesn't have yet of its orders, but for states that will not last. */
export class OrderUpdateFinder {
  readonly #options: OrderUpdatesOptions;
  /** Of orders that the broker neither lists nor knows by their id, although the ledger has them as waiting. */
  readonly #absences: Absences;
  /** When orders that have ended are asked for again, and how long the pause is until then. */
  readonly #endedLooks = new Map<string, { dueAt: number; pauseMs: number }>();

  constructor(options: OrderUpdatesOptions) {
    this.#options = options;
    this.#absences = new Absences(options.clock);
  }

  markListed(orderId: string): void {
    this.#absences.forget(orderId);
  }

  /**
   * How an order that waits in the ledger has ended; nothing while it works, also after a part fill. `order` is missing when the broker doesn't
   * know it, which counts as an end only after several calls over some minutes.
   */
  endUpdateOf(ref: PendingOrderRef, order: OpenOrder | undefined): OrderStatusUpdate | undefined {
    const { orderId, symbol } = ref;
    if (order !== undefined) {
      this.#absences.forget(orderId);
      return isWorking(order) ? undefined : this.#updateOf(ref, order);
    }
    if (!this.#absences.noteMissing(orderId)) return undefined;
    this.#absences.forget(orderId);
    this.#options.warn(`order ${orderId} (${symbol}) has ended, and the broker doesn't tell how`);
    return { orderId, symbol, previousStatus: 'submitted', currentStatus: 'unknown' };
  }

  /** The ended orders that are due. Where there are many, those that ended last come first. */
  endedOrdersToAsk(): EndedOrder[] {
    const { git, clock } = this.#options;
    const now = clock.elapsed();
    const ended = git.orders.endedOrders();
    const names = new Set(ended.map(endKeyOf));
    for (const name of this.#endedLooks.keys()) if (!names.has(name)) this.#endedLooks.delete(name);
    const due = ended.filter((order) => now >= (this.#endedLooks.get(endKeyOf(order))?.dueAt ?? -Infinity)).slice(-maxEndedLooks);
    for (const order of due) {
      const before = this.#endedLooks.get(endKeyOf(order));
      const firstPauseMs = Math.max(minPauseAfterFirstLookMs, Math.min(ageOf(order, clock), maxPauseAfterFirstLookMs));
      const pauseMs = before ? 2 * before.pauseMs : firstPauseMs;
      this.#endedLooks.set(endKeyOf(order), { dueAt: now + pauseMs, pauseMs });
    }
    return due;
  }

  /** Like `lateUpdateOf`. After the last look, the order is settled in the ledger and asked for no more. */
  lateUpdateOrSettle(ended: EndedOrder, order: OpenOrder | undefined): OrderStatusUpdate | undefined {
    const update = order && this.lateUpdateOf(ended, order);
    const { pauseMs = 0 } = this.#endedLooks.get(endKeyOf(ended)) ?? {};
    if (!update && pauseMs > maxPauseMs) this.#options.git.orders.settleEnded(ended.orderId);
    return update;
  }

  /** What the broker tells of an order after its end in the ledger: a fill that was missing there, or that the order works after all. */
  lateUpdateOf(ended: EndedOrder, order: OpenOrder): OrderStatusUpdate | undefined {
    const { clock, reader } = this.#options;
    const { orderId, symbol, result, endedAt } = ended;
    const previousStatus = result.status;
    if (isWorking(order))
      return ageOf(ended, clock) < listLagMs ? undefined : { orderId, symbol, previousStatus, currentStatus: 'submitted' };
    const fill = finalFill(order);
    const isMore = isUnpriced(result) || result.status === 'unknown' || Number(fill?.filledQty) > Number(result.filledQty ?? 0);
    if (fill === undefined || !isMore) return undefined;
    const update = this.#updateOf(ended, order);
    if (forgetsFill(result, { ...fill, status: update.currentStatus })) return undefined;
    const booked = reader.wallet.bookedQuantitySince(Date.parse(endedAt), order.contract, order.order);
    return { ...update, previousStatus, ...(booked.gt(0) && { bookedQty: booked.toFixed() }) };
  }

  #updateOf({ orderId, symbol }: PendingOrderRef, order: OpenOrder): OrderStatusUpdate {
    const currentStatus = finalStatusByBrokerStatus[order.orderState.status] ?? 'rejected';
    const fill = fillOf(order);
    const missing = [!fill.filledQty && 'filledQuantity', !fill.filledPrice && 'avgFillPrice'].filter(Boolean);
    if (currentStatus === 'filled' && missing.length > 0) {
      const gap = `synced to filled but broker omitted ${missing.join(' and ')}`;
      this.#options.warn(`order ${orderId} (${symbol}) ${gap} — cost basis for this fill may be incomplete`);
    }
    const successor = this.#options.git.orders.find(orderId)?.replacedBy;
    const replacedBy = successor && { replacedBy: newestOf(successor).ref.orderId };
    return { orderId, symbol, previousStatus: 'submitted', currentStatus, ...fill, ...sideOf(order), ...replacedBy };
  }
}

/** An order can end several times. */
const endKeyOf = ({ orderId, endedAt }: EndedOrder): string => `${orderId} ${endedAt}`;

/** How long ago it ended. One that ended in the future did so before the clock was set back. */
function ageOf({ endedAt }: EndedOrder, clock: Clock): number {
  const age = clock.now() - Date.parse(endedAt);
  return endedAt === '' || age < -CLOCK_PLAY_MS ? Infinity : Math.max(age, 0);
}
