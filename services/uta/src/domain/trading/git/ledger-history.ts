import { turn } from '@corvask/base/turns.ts';
import type { Position } from '@corvask/uta-protocol/broker.ts';
import { endingSide, isAtMarket, positionOf, signedSize } from '@corvask/uta-protocol/holding.ts';
import type { GitCommit, OperationResult, RefusedOutcome, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { lastKnownState, reviveCommit } from './commit-record.ts';
import { signed } from './fills.ts';
import { isStop, LostStops } from './lost-stops.ts';
import { LedgerOrders } from './ledger-orders.ts';
import { LostCovers } from './lost-covers.ts';
import { isDecision } from './observation-commits.ts';
import { arrivedLaterText } from './operation-result.ts';
import { endedWithOption, endingOf, hasEndedSinceSeen, newestOf, statusOf, wasEndedAtBroker, type OrderRecord } from './order-record.ts';
import { UnmeantPositions } from './unmeant-positions.ts';

/** The broker did not take it, or may not have. */
const isRefusedOrUnknown = ({ status }: Pick<OperationResult, 'status'>): boolean => status === 'rejected' || status === 'unknown';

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
  readonly unmeantPositions = new UnmeantPositions(this.ledgerOrders);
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
   * What a result of the commit tells that has gone otherwise than the owner wanted, unless that is settled by now. An order that was taken first
   * and refused later is told by the commit that heard of it. `listed` is what the broker lists by now.
   */
  refusedOutcome(commit: GitCommit<WireOrder>, index: number, listed?: readonly Position[]): RefusedOutcome | undefined {
    const operation = commit.operations[index] ?? commit.operations[0];
    const result = commit.results[index];
    if (!operation || !result) return undefined;
    if (commit.unsent === 'dropped') return 'dropped';
    if (result.clientOrderId) return undefined; // the commit that its order was sent in tells it
    const lostStop = this.lostStops.toldBy(commit, index, listed);
    if (lostStop) return lostStop;
    const order = this.ledgerOrders.orderNamedBy(commit, index);
    if (order?.endedIn === commit && this.#wasEndedUnfilled(order, commit)) {
      const { isExpired, isMissed } = endingOf(order);
      const isAsMeant = isExpired || isMissed || endedWithOption(order);
      return order.terms && !isAtMarket(order.terms.order) && isAsMeant ? 'expired' : 'ended';
    }
    if (order?.endedIn === commit && this.unmeantPositions.hasTurnedOver(order)) return undefined; // `unmeantPositions` tells it
    if (order?.turnedUpIn === commit) return 'turnedUp';
    const newest = this.ledgerOrders.outcomeOf(operation, result);
    if (!isRefusedOrUnknown(result) || !isRefusedOrUnknown(newest)) return undefined;
    const isGone = 'orderId' in operation && order && statusOf(newestOf(order)) === 'cancelled';
    if (isGone) return undefined; // a second try has cancelled it, or the broker itself
    const isLeftExit =
      result.action === 'syncOrders' &&
      order?.isExit &&
      !this.ledgerOrders.isForEntry(order) &&
      !positionOf(commit.stateAfter.positions, order.origin?.contract ?? {});
    if (isLeftExit && newest.status === 'rejected') return undefined; // there was nothing for it to end
    // That a stop could not come back yet is told by the commit that has lost it.
    if (newest.error === arrivedLaterText || (commit.completes && this.ledgerOrders.hasNeverArrived(result))) return undefined;
    if (newest.status !== 'unknown') return this.ledgerOrders.wasRepeated(operation, result, commit) ? undefined : 'refused';
    const entry = order?.entry && newestOf(order.entry);
    // That is told already: nobody knows whether there was anything to end.
    if (entry && statusOf(entry) === 'unknown' && hasEndedSinceSeen(entry, order)) return undefined;
    return newest.isExpired ? 'expired' : 'unknown';
  }

  /**
   * Whether the broker has ended an order of this account before it was filled. Exits end with their order or their position, and `lostStops`
   * tells of stops.
   */
  #wasEndedUnfilled(order: OrderRecord, { stateAfter }: GitCommit<WireOrder>): boolean {
    const { terms, entry, origin } = order;
    const hasEnded = (other: OrderRecord) => newestOf(other) !== order && statusOf(newestOf(other)) !== 'submitted';
    const isForEntry = this.ledgerOrders.isForEntry(order);
    const hasEndedWithOthers = entry && !isForEntry && (statusOf(newestOf(entry)) !== 'filled' || entry.exits?.some(hasEnded));
    if (!origin || origin.isForeign || hasEndedWithOthers) return false;
    const position = positionOf(stateAfter.positions, origin.contract);
    const last = this.ledgerOrders.fills.lastOrders.get(origin.contract.nerithId ?? '');
    const isBetween = last !== undefined && last.place > order.place && last.place < (order.endedAt ?? 0);
    const isBoughtSince = isBetween && signedSize(position).eq(signed(last.origin?.side, last.told?.filledQty ?? '0'));
    const isForPosition = position && !isBoughtSince && endingSide(position) === origin.side;
    const isMissed = isForEntry || (isForPosition ? !terms || !isStop(terms.order) : !order.isExit);
    return endingOf(order).isExpired === true || (wasEndedAtBroker(order) && isMissed);
  }

  addCommit(commit: GitCommit<WireOrder>): void {
    this.commits.push(commit);
    this.ledgerOrders.addCommit(commit);
    if (commit.completes) {
      const completed = this.commits.findLastIndex(({ hash }) => hash === commit.completes);
      const tries = this.commits.slice(completed, -1).filter(({ hash, completes }) => [hash, completes].includes(commit.completes));
      for (const earlier of tries) this.ledgerOrders.noteExitsBack(commit, earlier);
    }
    this.lostStops.addCommit(commit);
    this.lostCovers.addCommit(commit);
    this.unmeantPositions.addCommit(commit, () => lastKnownState(this.commits).positions);
    if (commit.changedElsewhere) this.changesElsewhere.push(commit);
    const isRefusal = (result: OperationResult, index: number) =>
      isRefusedOrUnknown(result) || this.lostStops.lossIn(commit, index) !== undefined || this.refusedOutcome(commit, index) !== undefined;
    if (commit.results.some(isRefusal)) this.commitsWithRefusals.push(commit);
    if (!commit.unsent && isDecision(commit)) this.lastApproved = commit;
  }
}
