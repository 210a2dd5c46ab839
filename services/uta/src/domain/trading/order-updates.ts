// What a broker's answer about an order means for the ledger.
import { CLOCK_PLAY_MS, type Clock } from '@corvask/base/clock.ts';
import { Absences } from '@corvask/uta-protocol/absences.ts';
import type { IBroker, OpenOrder, Position } from '@corvask/uta-protocol/broker.ts';
import { isWorking } from '@corvask/uta-protocol/holding.ts';
import { isDayOver, isInNewYork } from '@corvask/uta-protocol/market-hours.ts';
import type { OperationResult, OrderStatusUpdate, PendingOrderRef } from '@corvask/uta-protocol/ledger.ts';
import type { Decimal } from 'decimal.js';
import type { AccountReader } from './account-reader.ts';
import type { CatchUp } from './catch-up.ts';
import { signed, untoldQuantity, type CountedFills } from './git/fills.ts';
import { idleOrders, isForestalled, isStopLimit } from './git/idle-orders.ts';
import { finalStatusByBrokerStatus } from './git/operation-result.ts';
import { forgetsFill, isOtherKind, isUnpriced, newestOf, showsChanges, wouldExplain, type OrderRecord } from './git/order-record.ts';
import type { TradingGit } from './git/trading-git.ts';
import type { Holdings } from './holdings.ts';
import { changedAmountsOf, finalFill, fillOf, sideOf } from './broker-order.ts';

export interface OrderUpdatesOptions {
  broker: Pick<IBroker, 'remembersSentOrders'>;
  git: Pick<TradingGit, 'orders' | 'idleOrders' | 'lostCovers' | 'positionBook'>;
  holdings: Pick<Holdings, 'listed'>;
  reader: Pick<AccountReader, 'wallet'>;
  catchUp: Pick<CatchUp, 'hasSlept'>;
  clock: Clock;
  warn: (line: string) => void;
}

const minute = 60_000;

/** So long after an order that goes on has filled a part the ledger hears of that, and so long after that of all further ones together. */
const firstPartMs = 5000;
const furtherPartsMs = 5 * minute;

/** So long a price may be past a stop whose limit is about to fill. */
const passedStopMs = 10_000;

/** For so long a list may still hold an order that has ended. */
export const listLagMs = minute;
/** After the first look at an order that has ended, the pause is as long as its end lies back, within these limits. It doubles with each look. */
const minPauseAfterFirstLookMs = 5000;
const maxPauseAfterFirstLookMs = 60 * minute;
/** When the next look would come later than this, the order was asked for over a day: the broker has told all. It tells of some fills hours late. */
const maxPauseMs = 24 * 60 * minute;
/** So many orders that have ended are asked for at once. */
const maxEndedLooks = 3;

/** Finds in the broker's answers what the ledger doesn't have yet of its orders, but for states that will not last. */
export class OrderUpdateFinder {
  readonly #options: OrderUpdatesOptions;
  /** Of orders that the broker neither lists nor knows by their id, although the ledger has them as waiting. */
  readonly #absences: Absences;
  /** Whether positions are to be looked at often: a price can jump past a stop that waits, or more looks have to tell the same of one. */
  hasStopsToWatch = false;
  /** Whether an order seems to have ended, or to do nothing for its position, and more looks have to tell the same. For each look to begin with. */
  isInDoubt = false;
  /** What the ledger has heard of orders last that fitted their position since, or have another problem by now: that is news again. */
  readonly #outdatedNews = new WeakSet<OperationResult>();
  /** Since when an order has filled more than this, which the ledger has counted last. */
  readonly #partsSince = new WeakMap<OrderRecord | CountedFills, number>();
  /** When orders that have ended are asked for again, and how long the pause is until then, by what the ledger has heard of each last. */
  readonly #endedLooks = new WeakMap<OperationResult, { dueAt: number; pauseMs: number }>();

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
    const { git, holdings } = this.#options;
    const found = git.orders.find(orderId);
    const { terms, timestamp = '' } = found ?? {};
    const wasForDay = terms?.order.tif === 'DAY' && isInNewYork(terms.contract);
    // An order for a day that is over waits no more, however late the lists are: it may have been to cover a written option. What fills at the very close
    // has an hour to be told.
    const hasEnded = wasForDay && isDayOver(terms.order, Date.parse(timestamp), this.#options.clock.now() - 60 * minute);
    const { listed = [] } = holdings;
    const mayBeStarting = listed.length === 0 && git.positionBook.nerithIds.length > 0; // it lists nothing of what is held
    const hasFilled = found && terms && this.hasProbablyFilled(found, git.positionBook.driftOf(terms.contract, listed));
    const isSure = !mayBeStarting && (hasEnded || hasFilled);
    if (!this.#absences.noteMissing(orderId, isSure ? 0 : undefined)) {
      this.isInDoubt = true;
      return undefined;
    }
    this.#absences.forget(orderId);
    this.#options.warn(`order ${orderId} (${symbol}) has ended, and the broker doesn't tell how`);
    return { orderId, symbol, previousStatus: 'submitted', currentStatus: 'unknown' };
  }

  /**
   * Of an order that the broker doesn't know: whether the change of its position says that it has filled. Where what has filled is remembered, something else
   * has made that change, such as a stop from the broker's own app.
   */
  hasProbablyFilled(order: OrderRecord, change: Decimal | undefined): boolean {
    return !this.#options.broker.remembersSentOrders && wouldExplain(order, change);
  }

  /** Orders of which a change or a cancellation wasn't answered. What they are like tells what came of it, unless that may still be on its way. */
  lateAnswerUpdates(openOrders: readonly OpenOrder[]): OrderStatusUpdate[] {
    return openOrders.filter(isWorking).flatMap((open): OrderStatusUpdate[] => {
      const { orderId, contract } = open;
      const { operation, commit } = this.#options.git.orders.find(orderId)?.unansweredChanges?.at(-1) ?? {};
      if (!operation) return [];
      const name = `change of ${orderId} in ${commit?.hash}`;
      const isMade = operation.action === 'modifyOrder' && showsChanges(open, operation.changes);
      if (!isMade && !this.#absences.noteMissing(name)) return [];
      this.#absences.forget(name);
      return [{ orderId, symbol: contract.symbol, previousStatus: 'submitted', currentStatus: 'submitted' }];
    });
  }

  /**
   * Orders from here that wait by other terms than the ledger has: they were changed in the broker's own app, unless a list lags. Of one from there its
   * exchange may tell the kind only later.
   */
  changeUpdates(openOrders: readonly OpenOrder[]): OrderStatusUpdate[] {
    return openOrders.filter(isWorking).flatMap((open): OrderStatusUpdate[] => {
      const { orderId, contract } = open;
      const known = this.#options.git.orders.find(orderId);
      const isOwn = known?.commit !== undefined && !known.origin?.isForeign && !known.unansweredChanges;
      const changes = isOwn ? changedAmountsOf(open, known.terms) : {};
      const name = `terms of ${orderId}`;
      const hasChanged = changes.changedTo !== undefined || (known !== undefined && isOtherKind(known, open));
      if (hasChanged && this.#absences.noteMissing(name)) {
        return [{ orderId, symbol: contract.symbol, previousStatus: 'submitted', currentStatus: 'submitted', ...changes }];
      }
      if (!hasChanged) this.#absences.forget(name);
      return [];
    });
  }

  /**
   * Orders that have filled a part some minutes ago and go on. Where written options are covered by more or less with that, it has no time. The commit
   * tells the quantity with the account.
   */
  partFillUpdates(openOrders: readonly OpenOrder[]): OrderStatusUpdate[] {
    const { git, clock } = this.#options;
    const { orders, lostCovers } = git;
    const now = clock.elapsed();
    const fills = openOrders.filter(isWorking).flatMap((open) => {
      const { orderId, contract, order } = open;
      const known = orders.find(orderId);
      if (!known) return [];
      const added = untoldQuantity(known, open);
      if (added.lte(0)) return [];
      const counted = known.fills ?? known;
      const since = this.#partsSince.get(counted) ?? now;
      this.#partsSince.set(counted, since);
      const isDue = now - since >= (known.fills ? furtherPartsMs : firstPartMs);
      return [{ orderId, contract, size: signed(order.action, added), isDue }];
    });
    const symbols = [...new Set(fills.map(({ contract }) => contract.symbol))];
    const changed = symbols.filter((symbol) => lostCovers.isChangedBy(symbol, fills));
    return fills.flatMap(({ orderId, contract: { symbol }, isDue }): OrderStatusUpdate[] =>
      isDue || changed.includes(symbol) ? [{ orderId, symbol, previousStatus: 'submitted', currentStatus: 'submitted' }] : [],
    );
  }

  /**
   * Orders that do nothing for their position: for more than is there for them, or a stop that the exchange forestalls, or whose limit the price has gone
   * past. Each is told once of each.
   */
  idleStopUpdates(openOrders: readonly OpenOrder[], positions: readonly Position[]): OrderStatusUpdate[] {
    const { git, catchUp, clock } = this.#options;
    const working = openOrders.filter(isWorking);
    const exits = working.filter(({ orderId }) => git.orders.isDueExit(orderId));
    const idle = idleOrders(working, positions, git.orders, clock.now());
    this.hasStopsToWatch = exits.some((open) => isStopLimit(open, git.orders.find(open.orderId)));
    return exits.flatMap((open): OrderStatusUpdate[] => {
      const { orderId, contract } = open;
      const order = git.orders.find(orderId);
      const problem = order && idle.get(orderId);
      const problemInLedger = git.idleOrders.get(orderId);
      // More money for a position mends a stop that came too late, and a price may be back before its stop has sold: nothing else tells the ledger.
      const isMended = !problem && isForestalled(problemInLedger);
      if (order?.result && !isMended && (!problem || problemInLedger !== problem)) this.#outdatedNews.add(order.result);
      const isTold = order?.result?.action === 'syncOrders' && !this.#outdatedNews.has(order.result);
      const isNews = problem ? !isTold : isMended;
      // What is now this and now that, has come to neither.
      const [name, opposite] = problem ? [`use of ${orderId}`, `mending of ${orderId}`] : [`mending of ${orderId}`, `use of ${orderId}`];
      this.#absences.forget(opposite);
      if (!order || !isNews) {
        this.#absences.forget(name);
        return [];
      }
      this.hasStopsToWatch = true;
      // Each minute may cost more once the price is past a stop, or when an order may open a position for somebody whose own has ended. Until the ledger has
      // counted that, lists may lag for longer, and a price of liquidation may move to and fro.
      const isCounted = git.positionBook.driftOf(contract, positions)?.isZero() === true;
      const passedMs = catchUp.hasSlept ? 0 : passedStopMs;
      const lagMs = problem === 'stopPassed' ? passedMs : problem === 'stopTooLarge' && isCounted ? listLagMs : undefined;
      if (!this.#absences.noteMissing(name, lagMs)) {
        this.isInDoubt = true;
        return [];
      }
      const changes = changedAmountsOf(open, order.terms);
      return [{ orderId, symbol: contract.symbol, previousStatus: 'submitted', currentStatus: 'submitted', ...changes }];
    });
  }

  /** The ended orders that are due. Where there are many, those that ended last come first. */
  endedOrdersToAsk(): OrderRecord[] {
    const { git, clock } = this.#options;
    const now = clock.elapsed();
    const lookOf = ({ result }: OrderRecord) => result && this.#endedLooks.get(result);
    const due = [...git.orders.endedOrders].filter((order) => now >= (lookOf(order)?.dueAt ?? -Infinity)).slice(-maxEndedLooks);
    for (const order of due) {
      const before = lookOf(order);
      const firstPauseMs = Math.max(minPauseAfterFirstLookMs, Math.min(this.#ageOf(order), maxPauseAfterFirstLookMs));
      const pauseMs = before ? 2 * before.pauseMs : firstPauseMs;
      if (order.result) this.#endedLooks.set(order.result, { dueAt: now + pauseMs, pauseMs });
    }
    return due;
  }

  /** Like `lateUpdateOf`. After the last look, the order is settled in the ledger and asked for no more. */
  lateUpdateOrSettle(ended: OrderRecord, order: OpenOrder | undefined): OrderStatusUpdate | undefined {
    const look = ended.result && this.#endedLooks.get(ended.result);
    if (look === undefined) return undefined; // the ledger has heard of it while the broker was asked
    const update = order && this.lateUpdateOf(ended, order);
    if (!update && look.pauseMs > maxPauseMs) this.#options.git.orders.endedOrders.delete(ended);
    return update;
  }

  /** What the broker tells of an order after its end in the ledger: a fill that was missing there, or that the order works after all. */
  lateUpdateOf(ended: OrderRecord, order: OpenOrder): OrderStatusUpdate | undefined {
    const { ref, result, endedIn } = ended;
    if (!result || !endedIn) return undefined;
    const previousStatus = result.status;
    if (isWorking(order)) {
      const { orderId, symbol } = ref;
      return this.#ageOf(ended) < listLagMs ? undefined : { orderId, symbol, previousStatus, currentStatus: 'submitted' };
    }
    const fill = finalFill(order);
    const isMore = isUnpriced(result) || result.status === 'unknown' || Number(fill?.filledQty) > Number(result.filledQty ?? 0);
    if (fill === undefined || !isMore) return undefined;
    const update = this.#updateOf(ref, order);
    if (forgetsFill(result, { ...fill, status: update.currentStatus })) return undefined;
    const booked = this.#options.reader.wallet.bookedQuantitySince(Date.parse(endedIn.timestamp), order);
    return { ...update, previousStatus, ...(booked.gt(0) && { bookedQty: booked.toFixed() }) };
  }

  /** How long ago an order ended. One that ended in the future did so before the clock was set back, and one that is settled long ago. */
  #ageOf(ended: OrderRecord): number {
    const { git, clock } = this.#options;
    const age = clock.now() - Date.parse(ended.endedIn?.timestamp ?? '');
    return git.orders.endedOrders.has(ended) && age >= -CLOCK_PLAY_MS ? Math.max(age, 0) : Infinity;
  }

  #updateOf({ orderId, symbol }: PendingOrderRef, order: OpenOrder): OrderStatusUpdate {
    const currentStatus = finalStatusByBrokerStatus[order.orderState.status] ?? 'rejected';
    const fill = fillOf(order);
    const missing = [!fill.filledQty && 'filledQuantity', !fill.filledPrice && 'avgFillPrice'].filter(Boolean);
    if (currentStatus === 'filled' && missing.length > 0) {
      const gap = `synced to filled but broker omitted ${missing.join(' and ')}`;
      this.#options.warn(`order ${orderId} (${symbol}) ${gap} — cost basis for this fill may be incomplete`);
    }
    const known = this.#options.git.orders.find(orderId);
    const successor = currentStatus === 'cancelled' ? known?.replacedBy : undefined;
    const replacedBy = successor && { replacedBy: newestOf(successor).ref.orderId };
    const { onlyReduces, orderState } = order;
    const { rejectReason: error } = orderState;
    return {
      orderId,
      symbol,
      previousStatus: 'submitted',
      currentStatus,
      ...fill,
      ...sideOf(order),
      ...changedAmountsOf(order, known?.terms),
      ...(onlyReduces && { onlyReduces }),
      ...(error && { error }),
      ...replacedBy,
    };
  }
}
