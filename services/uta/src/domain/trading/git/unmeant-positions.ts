// Positions that have arisen without their owner's will: an order has traded more than was there for it, or an option has sold shares that weren't there.
import type { Contract } from '@corvask/ibkr/contract.ts';
import type { Position, Side } from '@corvask/uta-protocol/broker.ts';
import { positionOf, positionsEndedBy, signedSize } from '@corvask/uta-protocol/holding.ts';
import type { GitCommit, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { hasExpired } from '@corvask/uta-protocol/market-hours.ts';
import { Decimal } from 'decimal.js';
import { signed } from './fills.ts';
import type { LedgerOrders } from './ledger-orders.ts';
import { statusOf, type OrderRecord } from './order-record.ts';

interface UnmeantPosition {
  /** The commit that told of it, and the place of that among its results. */
  commit: GitCommit<WireOrder>;
  index: number;
  contract: Partial<Contract>;
  /** Of the trade that has opened it. */
  side: Side | undefined;
  /** The order that has opened it. Missing where that was an option. */
  order?: OrderRecord;
}

export class UnmeantPositions {
  readonly #orders: LedgerOrders;
  /** Until they are gone, or their owner has traded them since. */
  #all: UnmeantPosition[] = [];
  /** Each counts once: brokers tell the price of some fills later, as one more piece of news. */
  readonly #endedExits = new WeakSet<OrderRecord>();

  constructor(orders: LedgerOrders) {
    this.#orders = orders;
  }

  /** Whether an order that was to end a position has opened another one, which is still there. */
  hasTurnedOver(order: OrderRecord): boolean {
    return this.#all.some((one) => one.order === order);
  }

  /** Those among these positions that no exit is for: who has placed one wants to keep what he has until then. */
  among(positions: readonly Position[]): (UnmeantPosition & { position: Position })[] {
    return this.#all.flatMap((one) => {
      const position = positionOf(positions, one.contract);
      return position && isOfSide(one, signedSize(position)) && !this.#hasExit(position) ? { ...one, position } : [];
    });
  }

  /** `LedgerOrders` has the commit before it comes here. `readPositions` gives what is held by then. */
  addCommit(commit: GitCommit<WireOrder>, readPositions: () => readonly Position[]): void {
    const { fills } = this.#orders;
    for (const index of commit.results.keys()) this.#all.push(...this.#openedIn(commit, index));
    if (this.#all.length === 0) return;
    const positions = readPositions();
    this.#all = this.#all.filter((one) => {
      const { nerithId = '' } = one.contract;
      // A broker may tell of a fill before it lists the position, and leave one out of its answers for a moment.
      const sizes = [signedSize(positionOf(positions, one.contract)), fills.positionBook.sizeOf(nerithId)];
      const isThereWithout = (traded: Decimal | number) => sizes.some((size) => isOfSide(one, size.sub(traded)));
      // What was bought or sold here after its order had filled is held on purpose.
      if (one.order?.endedIn === commit && !isThereWithout(fills.tradedSince(one.order))) return false;
      const last = fills.lastOrders.get(nerithId);
      const isTradedSince = last && last.timestamp > one.commit.timestamp && !last.commit?.unasked && !last.origin?.isForeign; // one from elsewhere may be older
      return !isTradedSince && isThereWithout(0);
    });
  }

  #openedIn(commit: GitCommit<WireOrder>, index: number): UnmeantPosition[] {
    const order = this.#orders.orderNamedBy(commit, index);
    const operation = commit.operations[index];
    if (order?.origin && order.endedIn === commit && order.result?.action === 'syncOrders' && statusOf(order) === 'filled') {
      const { contract, side } = order.origin;
      if (!order.isExit || order.onlyReduces || this.#endedExits.has(order)) return [];
      this.#endedExits.add(order);
      return [{ commit, index, contract, side, order }];
    }
    if (operation?.action !== 'reconcileBalance' || !operation.hasCome || !commit.changedElsewhere) return [];
    const contract = this.#orders.fills.contractOf(operation.nerithId);
    const isSold = contract?.secType === 'STK' && Number(operation.quantityDelta) < 0 && this.#hasOptionSold(commit, contract);
    return isSold ? [{ commit, index, contract, side: 'SELL' }] : [];
  }

  /** Whether written calls or bought puts for these shares are gone with the commit, or over: a broker may list them for longer. */
  #hasOptionSold({ operations, timestamp }: GitCommit<WireOrder>, shares: Contract): boolean {
    const { fills } = this.#orders;
    const gone = operations.flatMap((one) =>
      one.action === 'reconcileBalance' && !one.hasCome ? { nerithId: one.nerithId, size: new Decimal(one.quantityDelta).neg() } : [],
    );
    const over = fills.positionBook.nerithIds
      .filter((nerithId) => hasExpired(fills.contractOf(nerithId) ?? {}, Date.parse(timestamp)))
      .map((nerithId) => ({ nerithId, size: fills.positionBook.sizeOf(nerithId) }));
    return [...gone, ...over].some(({ nerithId, size }) => {
      const { secType, symbol, right = '' } = fills.contractOf(nerithId) ?? {};
      return secType === 'OPT' && symbol === shares.symbol && size.lt(0) === right.startsWith('C');
    });
  }

  #hasExit(position: Position): boolean {
    return this.#orders.waitingOrders().some((order) => {
      const isDue = order.isExit && this.#orders.isDueExit(order.ref.orderId);
      const terms = isDue && !order.commit?.unasked && this.#orders.termsOf(order);
      return terms && positionsEndedBy(terms, [position]).length > 0;
    });
  }
}

const isOfSide = ({ side }: UnmeantPosition, size: Decimal): boolean => signed(side, size).gt(0);
