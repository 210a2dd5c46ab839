import type { Position } from '@corvask/uta-protocol/broker.ts';
import { hasExits, isToTurn, ordersAdding, placeOnWayToLoss } from '@corvask/uta-protocol/exits.ts';
import {
  decimalOrZero,
  holdingKey,
  isAtMarket,
  limitsLoss,
  positionsEndedBy,
  unfilledQuantity,
  waitsForTrigger,
} from '@corvask/uta-protocol/holding.ts';
import type { GitCommit, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { Decimal } from 'decimal.js';
import { tellsAccount } from './commit-record.ts';
import { signed } from './fills.ts';
import type { LedgerOrders } from './ledger-orders.ts';
import type { LedgerOrder, OrderRecord } from './order-record.ts';

type Orders = Pick<LedgerOrders, 'countedSize' | 'orderNamedBy' | 'waitingOrders'>;
type WaitingOrder = LedgerOrder & { record: OrderRecord };

interface Exit {
  record: OrderRecord;
  terms: LedgerOrder;
  /** The same for all stops of a holding: the price comes to one after another. What is held is for the first, and the next may be for a lower bid. */
  kind: string;
  placeOnWay: number;
  size: Decimal;
}

/** Which of the orders that wait are to end a position, and which to open one. `LedgerOrders` writes into their records what is decided here. */
export class WaitingExits {
  readonly #orders: Orders;
  /** Each commit looks at all that wait, which may be hundreds. */
  readonly #exits = new WeakMap<OrderRecord, Exit>();

  constructor(orders: Orders) {
    this.#orders = orders;
  }

  /** The orders that wait to open what this one would end. */
  entriesFor({ contract, order }: LedgerOrder): LedgerOrder[] {
    const entries = this.#orders.waitingOrders().flatMap(({ terms, isExit }) => (terms && isExit === false ? terms : []));
    return ordersAdding(entries, { contract, action: order.action });
  }

  /** Those that may still be either, in the order in which to decide: a stop comes last, and of two others the first is the entry. */
  undecided(): WaitingOrder[] {
    const orders = this.#orders.waitingOrders();
    const undecided = orders.flatMap((record) => (record.terms && record.isExit === undefined ? [{ ...record.terms, record }] : []));
    return undecided.toSorted((a, b) => exitRank(a) - exitRank(b));
  }

  /** Whether an order that waits since this commit is to end a position. Nothing while it may be either. */
  isExit(one: WaitingOrder, commit: GitCommit<WireOrder>, positionsBefore: readonly Position[]): boolean | undefined {
    // What brings exits of its own is an entry. Without a position, so is what waits for the market to open, wherever it stands.
    if (hasExits([], one)) return false;
    const { hadPosition, isForeign } = one.record.origin ?? {};
    if (hadPosition) return true;
    const held =
      hadPosition === false ? new Decimal(0) : this.#heldFor(one, commit, isForeign).add(this.#endedBehind(one, commit, positionsBefore));
    const entries = isAtMarket(one.order) ? [] : this.entriesFor(one);
    if (held.gt(0)) return !wasToTurn(one, { held, entries, commit });
    const mayBeEither = mayOpen(one) && entries.length > 0 && !entries.some(({ order }) => isAtMarket(order));
    // The position that an order from elsewhere has come with is told by the next commit that reads the account.
    const isUntold = commit.repeatsState && isForeign;
    return mayBeEither || isUntold ? undefined : entries.length > 0 || this.#hasEntryFilled(one, commit);
  }

  /** The exits of which the commit decides whether there is enough for them, each with the answer. */
  roomForExits(commit: GitCommit<WireOrder>): Map<OrderRecord, boolean> {
    const decided = new Map<OrderRecord, boolean>();
    const exits = this.#orders.waitingOrders().flatMap((record) => (record.isExit ? (this.#exitOf(record) ?? []) : []));
    for (const alike of Map.groupBy(exits, ({ kind }) => kind).values()) {
      if (alike.every(({ record }) => record.isForHeld)) continue;
      let room = this.#heldFor(alike[0]!.terms, commit);
      let isTakenAnew = false; // by a stop that has come in front of those which were for it
      for (const { record, size } of alike.toSorted((one, other) => other.placeOnWay - one.placeOnWay)) {
        const hasRoom = size.lte(room);
        if (hasRoom) room = room.sub(size);
        isTakenAnew ||= hasRoom && !record.isForHeld;
        if (isTakenAnew) decided.set(record, hasRoom);
      }
    }
    return decided;
  }

  #exitOf(record: OrderRecord): Exit | undefined {
    const { terms, place } = record;
    const cached = this.#exits.get(record);
    if (!terms || cached?.terms === terms) return cached;
    const { contract, order } = terms;
    const kind = `${holdingKey(contract)} ${order.action} ${limitsLoss(order.orderType) ? 'stop' : place}`;
    const exit = { record, terms, kind, placeOnWay: placeOnWayToLoss(terms), size: unfilledQuantity(order) };
    this.#exits.set(record, exit);
    return exit;
  }

  /** Whether an entry that this order waited beside has filled since the last commit, and has no exits of its own. Others have ended that already. */
  #hasEntryFilled({ contract, order, record }: WaitingOrder, commit: GitCommit<WireOrder>): boolean {
    if (record.commit === commit) return false;
    const entries = commit.results.flatMap((_, index) => {
      const { terms, isExit, endedIn, fills } = this.#orders.orderNamedBy(commit, index) ?? {};
      return terms && !terms.tpsl && isExit === false && endedIn === commit && fills?.counted.filled.gt(0) ? terms : [];
    });
    return ordersAdding(entries, { contract, action: order.action }).length > 0;
  }

  /** How much there is after a commit that an order would end. */
  #heldFor({ contract, order }: LedgerOrder, commit: GitCommit<WireOrder>, isForeign = false): Decimal {
    const listed = positionsEndedBy({ contract, order }, commit.stateAfter.positions).map(({ quantity }) => quantity);
    // The list of a push shows also what was closed elsewhere or has filled unheard. Without one the ledger's own count has to do, and for a stop it counts as
    // well: a list may show a purchase later than a push waits for it. Who places one elsewhere may have traded there, which is counted some minutes later.
    const isListEnough = tellsAccount(commit) && (isForeign || !waitsForTrigger(order.orderType));
    const counted = isListEnough ? 0 : signed(order.action, this.#orders.countedSize(contract.nerithId)).neg();
    return Decimal.max(Decimal.sum(0, ...listed), counted);
  }

  /** What the commit that has placed an order has ended behind it of the same position: there was so much more for it when it went out. */
  #endedBehind({ contract, order, record }: WaitingOrder, commit: GitCommit<WireOrder>, positionsBefore: readonly Position[]): Decimal {
    const place = record.commit === commit ? commit.results.findIndex(({ orderId }) => orderId === record.ref.orderId) : Infinity;
    const traded = commit.results.map(({ filledQty }, index) => {
      const origin = index > place ? this.#orders.orderNamedBy(commit, index)?.origin : undefined;
      return origin?.side === order.action && holdingKey(origin.contract) === holdingKey(contract) ? decimalOrZero(filledQty) : 0;
    });
    // Where there was none, it has opened one: who buys now, and more at a lower price, has two purchases.
    const before = positionsEndedBy({ contract, order }, positionsBefore).map(({ quantity }) => quantity);
    return Decimal.min(Decimal.sum(0, ...traded), Decimal.sum(0, ...before));
  }
}

/** Whether a limit order may also be meant to open a position while another one waits on the other side, as in a range. Who sells shares has them mostly. */
const mayOpen = ({ contract, order }: LedgerOrder): boolean =>
  (order.action === 'BUY' || ['CRYPTO_PERP', 'FUT'].includes(contract.secType)) && !waitsForTrigger(order.orderType);
const exitRank = ({ order }: LedgerOrder): number => (isAtMarket(order) ? 0 : waitsForTrigger(order.orderType) ? 2 : 1);

/** Whether an order from here was to turn a position round when it went out: its card has told its owner so. */
function wasToTurn(
  { contract, order, record }: WaitingOrder,
  { held, entries, commit }: { held: Decimal; entries: readonly LedgerOrder[]; commit: GitCommit<WireOrder> },
): boolean {
  const open = commit.stateAfter.pendingOrders.find(({ orderId }) => orderId === record.ref.orderId);
  const isOwn = record.origin?.isForeign === false && !record.onlyReduces;
  return isOwn && isToTurn({ contract, order: open?.order ?? order }, held, entries);
}
