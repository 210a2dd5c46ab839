import { turn } from '@corvask/base/turns.ts';
import { endingSide, isAtMarket, positionOf, signedSize, unfilledQuantity } from '@corvask/uta-protocol/holding.ts';
import type { GitCommit, OperationResult, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { lastKnownState, reviveCommit } from './commit-record.ts';
import { isStop, LostStops } from './lost-stops.ts';
import { LedgerOrders } from './ledger-orders.ts';
import { LostCovers } from './lost-covers.ts';
import { isDecision } from './observation-commits.ts';
import { endingOf, newestOf, statusOf, wasEndedAtBroker, type OrderRecord } from './order-record.ts';

/** The broker did not take it, or may not have. */
export const isRefusedOrUnknown = ({ status }: Pick<OperationResult, 'status'>): boolean => status === 'rejected' || status === 'unknown';

/** Whether an order at the market was for more than was held when it was sent: its card has told that. */
function wasToTurn({ terms, commit, origin }: OrderRecord): boolean {
  if (!terms || !commit || origin?.isClose || !isAtMarket(terms.order)) return false;
  const held = signedSize(positionOf(commit.stateAfter.positions, terms.contract));
  return unfilledQuantity(terms.order).gt(origin?.side === 'SELL' ? held : held.neg());
}

/** The commits of a ledger and all that they tell. A new one costs the same, however many came before it. */
export class LedgerHistory {
  readonly commits: GitCommit<WireOrder>[] = [];
  /** Those with an order that the broker refused, or may have, or that it has ended before it was filled; oldest first. */
  readonly commitsWithRefusals: GitCommit<WireOrder>[] = [];
  /** Those that tell of positions that have changed without an order; oldest first. */
  readonly changesElsewhere: GitCommit<WireOrder>[] = [];
  readonly ledgerOrders = new LedgerOrders();
  readonly lostStops = new LostStops(this.ledgerOrders);
  readonly lostCovers = new LostCovers(this.ledgerOrders);
  /** Orders that were to end a position and have opened another, each with the commit that told of it, for as long as that is held. */
  readonly #turnovers = new Map<OrderRecord, GitCommit<WireOrder>>();
  /** The last commit that was to go out; the others are the ledger's own, or were taken back. */
  lastApproved: GitCommit<WireOrder> | undefined;

  /** Goes through what was stored and lets others have their turns. Throws for what is no commit. */
  static async read(stored: readonly GitCommit<WireOrder>[]): Promise<LedgerHistory> {
    const history = new LedgerHistory();
    for (const commit of stored) {
      history.addCommit(reviveCommit(commit));
      await turn();
    }
    return history;
  }

  /**
   * Whether the commit tells of an order of this account that the broker has ended before it was filled. Exits end with their order or
   * their position, and `lostStops` tells of stops.
   */
  tellsExpiry(commit: GitCommit<WireOrder>, index: number): boolean {
    const order = this.ledgerOrders.orderNamedBy(commit, index);
    const { terms, entry, origin } = order ?? {};
    const hasEnded = (other: OrderRecord) => newestOf(other) !== order && statusOf(newestOf(other)) !== 'submitted';
    const isForEntry = order !== undefined && this.ledgerOrders.isForEntry(order);
    const hasEndedWithOthers = entry && !isForEntry && (statusOf(newestOf(entry)) !== 'filled' || entry.exits?.some(hasEnded));
    if (order?.endedIn !== commit || !origin || origin.isForeign || hasEndedWithOthers) return false;
    const position = positionOf(commit.stateAfter.positions, origin.contract);
    const isForPosition = position && endingSide(position) === origin.side;
    const isMissed = isForEntry || (isForPosition ? !terms || !isStop(terms.order) : !order.isExit);
    return endingOf(order).isExpired === true || (wasEndedAtBroker(order) && isMissed);
  }

  /** Whether the commit tells that an order which was to end a position has opened one in the other direction, which is still held. */
  tellsTurnover(commit: GitCommit<WireOrder>, index: number): boolean {
    const order = this.ledgerOrders.orderNamedBy(commit, index);
    return order !== undefined && this.#turnovers.get(order) === commit;
  }

  #noteTurnovers(commit: GitCommit<WireOrder>): void {
    for (const index of commit.results.keys()) {
      const order = this.ledgerOrders.orderNamedBy(commit, index);
      if (order?.endedIn !== commit || order.result?.action !== 'syncOrders' || statusOf(order) !== 'filled') continue;
      if (order.isExit && !order.onlyReduces && order.origin?.isForeign === false && !wasToTurn(order)) this.#turnovers.set(order, commit);
    }
    if (this.#turnovers.size === 0) return;
    const { positions } = lastKnownState(this.commits);
    for (const order of this.#turnovers.keys()) {
      const position = order.origin && positionOf(positions, order.origin.contract);
      if (!position || endingSide(position) === order.origin?.side) this.#turnovers.delete(order);
    }
  }

  /** Whether the commit tells of an order that its owner believes to be refused. */
  tellsTurnUp = (commit: GitCommit<WireOrder>, index: number): boolean =>
    this.ledgerOrders.orderNamedBy(commit, index)?.turnedUpIn === commit;

  addCommit(commit: GitCommit<WireOrder>): void {
    this.commits.push(commit);
    this.ledgerOrders.addCommit(commit);
    this.lostStops.addCommit(commit);
    this.lostCovers.addCommit(commit);
    this.#noteTurnovers(commit);
    if (commit.changedElsewhere) this.changesElsewhere.push(commit);
    const isRefusal = (result: OperationResult, index: number) =>
      isRefusedOrUnknown(result) ||
      this.lostStops.toldBy(commit, index) !== undefined ||
      this.lostStops.lossIn(commit, index) !== undefined ||
      this.tellsExpiry(commit, index) ||
      this.tellsTurnover(commit, index) ||
      this.tellsTurnUp(commit, index);
    if (commit.results.some(isRefusal)) this.commitsWithRefusals.push(commit);
    if (!commit.unsent && isDecision(commit)) this.lastApproved = commit;
  }
}
