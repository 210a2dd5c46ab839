import { CLOCK_PLAY_MS, type Clock } from '@corvask/base/clock.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import type { OpenOrder, Position, Side } from '@corvask/uta-protocol/broker.ts';
import type { CommitLogEntry, OrderHistoryEntry, TradeHistoryEntry } from '@corvask/uta-protocol/history.ts';
import type {
  GitCommit,
  GitExportState,
  Operation,
  PendingOrderRef,
  RefusedCommit,
  RefusedOutcome,
  WalletStatus,
  WireOrder,
} from '@corvask/uta-protocol/ledger.ts';
import { positionOf, signedSize } from '@corvask/uta-protocol/holding.ts';
import { hasExpired, lastTradingDay } from '@corvask/uta-protocol/market-hours.ts';
import { instrumentWords } from '@corvask/uta-protocol/instrument-words.ts';
import { averagePrice, neutralFormats, plainFormats, type NumberFormats } from '@corvask/uta-protocol/number-formats.ts';
import { capitalize } from '@corvask/uta-protocol/one-line.ts';
import { obligationWords } from '@corvask/uta-protocol/order-warnings.ts';
import { wasKeptBack } from '@corvask/uta-protocol/outcome-words.ts';
import { withNumbersOf } from '@corvask/uta-protocol/position-change-words.ts';
import { Decimal } from 'decimal.js';
import { commitLog, type LogOptions } from './commit-log.ts';
import { lastKnownState } from './commit-record.ts';
import type { CostBasis, CostStep } from './cost-basis.ts';
import { EndingPositions } from './ending-positions.ts';
import type { Fill } from './fills.ts';
import { isForestalled } from './idle-orders.ts';
import type { LedgerHistory } from './ledger-history.ts';
import { isSettled, type LostCovers } from './lost-covers.ts';
import type { LostStops } from './lost-stops.ts';
import { newestFirst } from './history-rows.ts';
import type { LedgerOrders } from './ledger-orders.ts';
import { isDecision } from './observation-commits.ts';
import { isUnpriced, type OrderRecord } from './order-record.ts';
import { mayHaveUncountedFillMs } from './order-register.ts';
import { isCounted, type PositionBook } from './position-book.ts';
import { historyRow } from './order-rows.ts';
import { projectTradeHistory } from './trade-rows.ts';

const dayMs = 24 * 60 * 60_000;
/** The status names so many commits with refusals, and as many with news of earlier orders; the order history has them all. */
const maxRefusedCommits = 5;
/** The same for what has changed without an order. Who trades at the broker's own page has many of these. */
const maxChanges = 3;
/** Within this time most rolls and spreads fill, one side after the other. */
const rollMs = 90_000;
const uncoveredAdvice = {
  nothing: 'This ends once you have bought the option back',
  cover: 'This ends once you have bought them, or the option back',
  purchase: 'Once the purchase that still waits is filled, it is as planned',
  sale: 'Cancel the order for it, unless you want that',
  severalSales: 'Cancel what you don’t want of that',
  several: 'This ends once you have bought back what you don’t want of that',
  severalWithCover: 'This ends once you have bought them, or bought back what you don’t want of that',
  over: 'The last day is over, and in the night the broker takes what it is for',
};

/** What a ledger tells of the account's orders, of what its holdings have cost, and of its commits. */
export class LedgerReader {
  protected readonly history: LedgerHistory;
  protected readonly clock: Clock;
  readonly #endingPositions = new EndingPositions();

  constructor(history: LedgerHistory, clock: Clock) {
    this.history = history;
    this.clock = clock;
  }

  /** Grows with every commit: what was read from the broker before it changed is stale. */
  get commitCount(): number {
    return this.history.commits.length;
  }

  protected get head(): string | null {
    return this.history.commits.at(-1)?.hash ?? null;
  }

  /** Every order that the ledger tells of. */
  get orders(): Omit<LedgerOrders, 'addCommit' | 'fills'> {
    return this.history.ledgerOrders;
  }

  /** What was wrong with the orders that wait when the ledger heard of the account last, by their id. */
  get idleOrders(): LostStops['idleOrders'] {
    return this.history.lostStops.idleOrders;
  }

  get lostCovers(): Pick<LostCovers, 'isChangedBy'> {
    return this.history.lostCovers;
  }

  getPendingOrderIds(): PendingOrderRef[] {
    return this.orders.pendingOrReplacedSince(this.#uncountedFillStart);
  }

  /** Those that ended a short while ago, and whose fill the broker has not told yet. */
  getUnpricedOrders(): PendingOrderRef[] {
    const start = this.#uncountedFillStart;
    return [...this.orders.endedOrders].flatMap(({ ref, endedIn, result }) =>
      endedIn && endedIn.timestamp >= start && result && isUnpriced(result) ? [ref] : [],
    );
  }

  /** With steps that the ledger doesn't hold yet. Null when no fill of the instrument is known. */
  costBasis(contract: Partial<Contract>, steps?: readonly CostStep[]): CostBasis | null {
    return this.history.ledgerOrders.fills.costBook.get(contract, steps);
  }

  /** The place in the ledger behind the newest difference of a holding. */
  settledAt(contract: Partial<Contract>): number {
    return this.history.ledgerOrders.fills.settledAt(contract);
  }

  get positionBook(): PositionBook {
    return this.history.ledgerOrders.fills.positionBook;
  }

  /** Whether the ledger has ever told of a position, or of a trade in one. */
  get hadPositions(): boolean {
    const { positions, positionBook } = this.history.ledgerOrders.fills;
    return positionBook.tradedContracts.size > 0 || [...positions.values()].some(isCounted);
  }

  /** A position as the ledger has told of it last. */
  toldPosition(nerithId: string): Position | undefined {
    return this.history.ledgerOrders.fills.positions.get(nerithId);
  }

  /** A position as it was told last with this size, and not before `since`: news of its orders may have told what a split has made of it by now. */
  toldPositionOf(nerithId: string, size: Decimal, since = ''): Position | undefined {
    const isSame = (one: Position) => one.contract.nerithId === nerithId && signedSize(one).eq(size);
    const commit = this.history.commits.findLast(({ stateAfter, timestamp }) => timestamp >= since && stateAfter.positions.some(isSame));
    return commit?.stateAfter.positions.find(isSame);
  }

  /** Whether the ledger was told of one size of a position last before an order went out, and of another one with its answer. */
  hasToldAround({ commit, origin }: OrderRecord, before: Decimal, after: Decimal): boolean {
    const { commits } = this.history;
    const place = commit ? commits.lastIndexOf(commit) : 0;
    const sizeIn = (index: number) => signedSize(origin && positionOf(commits[index]?.stateAfter.positions ?? [], origin.contract));
    return sizeIn(place - 1).eq(before) && sizeIn(place).eq(after);
  }

  /** A position as it was before it had gone without an order, the last time. */
  lostPosition(nerithId: string): Position | undefined {
    return this.history.ledgerOrders.fills.lostPositions.get(nerithId);
  }

  /** The order that has traded an instrument last. */
  lastFilledOrder(nerithId: string): OrderRecord | undefined {
    return this.history.ledgerOrders.fills.lastOrders.get(nerithId);
  }

  hasTurnedOver(order: OrderRecord): boolean {
    return this.history.unmeantPositions.hasTurnedOver(order);
  }

  /** Whether a position has lost its stop within the last minutes, and lacks it still. */
  get hasJustLostStop(): boolean {
    const start = new Date(this.clock.now() - 5 * 60_000).toISOString();
    return [...this.history.lostStops.commits].some(({ timestamp }) => timestamp > start);
  }

  /** What has come or gone last without an order. */
  lastDifference(nerithId: string, side: Side): Fill | undefined {
    return this.history.ledgerOrders.fills.list.findLast((one) => one.step && one.contract.nerithId === nerithId && one.side === side);
  }

  /** Every position that the ledger has told of, as it was last. */
  get toldPositions(): Position[] {
    return [...this.history.ledgerOrders.fills.positions.values()];
  }

  /** In which market the holding was bought last, as far as it was bought by an order. */
  lastPurchase(holding: Partial<Contract>): Partial<Contract> | undefined {
    return this.history.ledgerOrders.fills.costBook.lastPurchase(holding);
  }

  /** Names what a trade of the instrument changes. */
  holdingKey(contract: Partial<Contract>): string {
    return this.history.ledgerOrders.fills.costBook.holdingKey(contract);
  }

  exportState(): GitExportState {
    return { commits: [...this.history.commits], head: this.head };
  }

  /** Newest first, and only what is older than `before`. */
  orderHistory(limit = 50, before?: string): OrderHistoryEntry[] {
    return newestFirst(this.orders.history, limit, before).map(historyRow);
  }

  tradeHistory(limit = 50, before?: string): TradeHistoryEntry[] {
    return projectTradeHistory(this.history.ledgerOrders, limit, before);
  }

  /** How long ago an order for the symbol last went out, if that was within this time. Closes of positions don't count. */
  msSinceOrder(symbol: string, withinMs: number): number | undefined {
    const { history } = this.orders;
    for (let index = history.length - 1; index >= 0; index -= 1) {
      const entry = history[index]!;
      const ms = this.clock.now() - Date.parse(entry.timestamp);
      if (ms >= withinMs) return undefined;
      if (ms < -CLOCK_PLAY_MS) continue; // it went out before the clock was set back, and it is unknown when
      if (!('origin' in entry) || !entry.origin || entry.origin.isForeign || entry.origin.isClose) continue;
      if (entry.origin.contract.symbol === symbol && !(entry.result && wasKeptBack(entry.result))) return Math.max(0, ms);
    }
    return undefined;
  }

  /** Without what the account held from the beginning. */
  countTrades(since: string): number {
    return this.history.ledgerOrders.fills.countSince(since);
  }

  log(options: LogOptions = {}, commits = this.history.commits): CommitLogEntry[] {
    return commitLog(commits, { ...options, orders: this.history.ledgerOrders });
  }

  /** The commit of this hash, or the one that an order of this name was sent in. It warns of what is still so, and tells answers that came late. */
  show(hashOrClientOrderId: string): GitCommit<WireOrder> | null {
    const isNamed = (operation: Operation<WireOrder>) => 'clientOrderId' in operation && operation.clientOrderId === hashOrClientOrderId;
    const commit = this.history.commits.find(({ hash, operations }) => hash === hashOrClientOrderId || operations.some(isNamed));
    const results = commit?.results.map((result) => {
      // Of a close that hasn't gone out, no broker has told whether it sells or buys back.
      const closedBy = result.action === 'closePosition' && this.orders.originOf(result)?.side;
      return { ...this.orders.answerTo(result), ...(closedBy && { side: closedBy }) };
    });
    if (!commit || !results) return null;
    const orders = this.orders.namedIn(commit.operations);
    return { ...this.history.lostStops.withWarningsNow({ ...commit, results }), ...(orders.length > 0 && { orders }) };
  }

  /**
   * What the broker did not take since then, or since the last commit that was to go out, newest first. A stop that does nothing is told for as long as it
   * waits in vain.
   */
  #refusals(newsStart: string, formats?: NumberFormats, listed?: readonly Position[]) {
    const { commitsWithRefusals, lastApproved } = this.history;
    const since = lastApproved && lastApproved.timestamp < newsStart ? lastApproved.timestamp : newsStart;
    const forestalled = [...this.idleOrders].flatMap(([id, problem]) => (isForestalled(problem) && this.orders.find(id)?.timestamp) || []);
    const [oldest = since] = [since, ...forestalled].toSorted();
    const refused: RefusedCommit[] = [];
    const counts = { refused: 0, news: 0, ended: 0 };
    let refusedBefore = false;
    for (let index = commitsWithRefusals.length - 1; index >= 0; index -= 1) {
      const commit = commitsWithRefusals[index];
      if (commit === undefined || commit.timestamp < oldest) break;
      const isNews = !isDecision(commit);
      if (!isNews && counts.refused > maxRefusedCommits) continue; // an agent may have tried the same all day
      const outcomes = commit.results.map((_, place) => {
        const outcome = this.history.refusedOutcome(commit, place, listed);
        return commit.timestamp >= since || isForestalled(outcome) ? outcome : undefined;
      });
      if (outcomes.every((outcome) => outcome === undefined)) continue; // most are dealt with by now, and words take their time
      // Of each as many: the end of a stop must not be lost among bids whose day is over, or that were cancelled in the broker's app.
      const hasOnlyEnded = outcomes.every((outcome = 'ended') => outcome === 'ended' || outcome === 'expired');
      const kind = !isNews ? 'refused' : hasOnlyEnded ? 'ended' : 'news';
      counts[kind] += 1;
      if (counts[kind] > maxRefusedCommits) {
        refusedBefore = true;
        continue;
      }
      const refusals = this.#refusalsOf(commit, outcomes, formats);
      const { hash, message, timestamp } = commit;
      refused.push({
        hash,
        message,
        timestamp,
        operations: refusals.map(({ words }) => words),
        outcomes: refusals.map(({ outcome }) => outcome),
        ...(isNews && { isNews }),
      });
    }
    return { refused, refusedBefore };
  }

  /** What has gone otherwise than the owner wanted, from the last trading day on or since an earlier time. Newest first, and of one commit the gravest. */
  protected news(
    formats?: NumberFormats,
    listed?: readonly Position[],
    since = Infinity,
    openOrders: readonly OpenOrder[] = [],
  ): Pick<WalletStatus, 'refused' | 'refusedBefore'> {
    // The first page begins with the midnight before, wherever its reader is.
    const newsStart = new Date(Math.min(lastTradingDay(this.clock.now()) - dayMs, since)).toISOString();
    const { refused, refusedBefore } = this.#refusals(newsStart, formats, listed);
    const all = [
      ...this.#uncoveredOptions(formats, listed),
      ...this.#unmeantPositions(formats, listed),
      ...this.#positionsToEnd(formats, listed, openOrders),
      ...refused,
      ...this.#positionChanges(newsStart, formats, listed),
    ].toSorted((a, b) => b.timestamp.localeCompare(a.timestamp));
    return { ...(all.length > 0 && { refused: all }), ...(refusedBefore && { refusedBefore }) };
  }

  /** Written options without the cover that their owner counts on, until they are settled. A roll has some time for its second half. */
  #uncoveredOptions(formats?: NumberFormats, listed?: readonly Position[]): RefusedCommit[] {
    const now = this.clock.now();
    const rollStart = new Date(now - rollMs).toISOString();
    const priceOf = ({ nerithId = '' }: Partial<Contract>) =>
      (listed?.find(({ contract }) => contract.nerithId === nerithId) ?? this.toldPosition(nerithId))?.marketPrice;
    return this.history.lostCovers
      .uncovered(listed, now)
      .filter(({ commit, waitsFor }) => waitsFor !== 'purchase' || commit.timestamp <= rollStart)
      .filter(({ contracts }) => !contracts.every((one) => isSettled(one, priceOf(one), now)))
      .map(({ commit: { hash, message, timestamp }, right, obligation, contracts, waitsFor }) => {
        const names = [...new Set(contracts.map((one) => instrumentWords(one, formats).name))].join(' and '); // each may wait in several orders
        const isSale = waitsFor === 'sale';
        const terms = { right, ...obligation, contract: contracts[0]! };
        const words = capitalize(obligationWords(terms, formats ?? neutralFormats, isSale ? ' then' : ''));
        const isOver = contracts.every((one) => hasExpired(one, now));
        const isCoveredByShares = right === 'C' && contracts[0]!.secType === 'OPT' && !contracts[0]!.isCashSettled;
        const ofWritten = isCoveredByShares ? (['cover', 'severalWithCover'] as const) : (['nothing', 'several'] as const);
        const [one, several] = isSale ? (['sale', 'severalSales'] as const) : ofWritten;
        const advice = isOver ? 'over' : waitsFor === 'purchase' ? waitsFor : contracts.length > 1 ? several : one;
        const operations = [`${names} → ${words}. ${uncoveredAdvice[advice]}`];
        return { hash, message, timestamp, operations, outcomes: [isSale ? 'coverMissing' : 'coverLost'], isNews: true };
      });
  }

  /** Positions that their owner has never decided on, for as long as that is so. */
  #unmeantPositions(formats = plainFormats, listed?: readonly Position[]): RefusedCommit[] {
    const positions = listed ?? lastKnownState(this.history.commits).positions;
    return this.history.unmeantPositions.among(positions).map(({ commit, index, order, position: { contract, quantity } }) => {
      const { hash, message, timestamp } = commit;
      const orderWords = order && this.log({ formats }, [commit])[0]?.operations[index]?.change;
      const words = orderWords ?? `${formats.number(quantity.toFixed())} ${instrumentWords(contract, formats).name}`;
      return { hash, message, timestamp, operations: [words], outcomes: [order ? 'turnedOver' : 'soldByOption'], isNews: true };
    });
  }

  /** Positions that the exchange is about to close by itself. */
  #positionsToEnd(formats = plainFormats, listed: readonly Position[] = [], openOrders: readonly OpenOrder[]): RefusedCommit[] {
    // The broker lists an order some seconds after it was placed or moved from here, and none yet after a start.
    const readOrders = () => {
      const listedIds = new Set(openOrders.map(({ orderId }) => orderId));
      const unlisted = this.orders.waitingOrders().flatMap((order) => {
        const [{ orderId }, terms] = [order.ref, this.orders.termsOf(order)];
        return terms && !listedIds.has(orderId) ? { ...terms, ...this.orders.tiesOf(orderId), orderId } : [];
      });
      return [...openOrders, ...unlisted];
    };
    const ending = this.#endingPositions.among(listed, readOrders, new Date(this.clock.now()).toISOString());
    return ending.map(({ name, position: { contract, side, quantity }, end, since }) => {
      const held = `${side} ${formats.number(quantity.toFixed())} ${instrumentWords(contract, formats).name}`;
      const reason = `At ${averagePrice(end.toFixed(), formats)} the exchange closes it by itself. Add margin there, or close a part of it`;
      const operations = [`${held} → ${reason}`];
      return { hash: name, message: '', timestamp: since, operations, outcomes: ['positionEnding'], isNews: true };
    });
  }

  /** What has changed without an order, unless the broker has told of its order since. No card has said what options oblige to that were written so. */
  #positionChanges(newsStart: string, formats = plainFormats, listed?: readonly Position[]): RefusedCommit[] {
    const { changesElsewhere, ledgerOrders, lostCovers } = this.history;
    return newestFirst(changesElsewhere, maxChanges)
      .filter((commit) => commit.timestamp >= newsStart && ledgerOrders.fills.hasDifferenceOf(commit))
      .map((commit) => {
        const { hash, message, timestamp } = commit;
        const obligations = lostCovers.writtenElsewhere(commit, listed, this.clock.now()).map(({ right, obligation, contracts }) => {
          const condition = obligation.byOption.size > contracts.length ? 'in all, ' : '';
          return capitalize(`${condition}${obligationWords({ right, ...obligation, contract: contracts[0]! }, formats)}`);
        });
        const words = [withNumbersOf(message, formats), ...obligations].join('. ');
        return { hash, message, timestamp, operations: [words], outcomes: ['positionChanged'], isNews: true };
      });
  }

  /**
   * What the broker refused of a commit, or may have, and orders that it has ended, without what has been settled since. An order that was taken
   * first and refused later is told by the commit that heard of it.
   */
  #refusalsOf(
    commit: GitCommit<WireOrder>,
    outcomes: readonly (RefusedOutcome | undefined)[],
    formats: NumberFormats | undefined,
  ): { words: string; outcome: RefusedOutcome }[] {
    const [entry] = this.log({ ...(formats && { formats }) }, [commit]);
    return (entry?.operations ?? []).flatMap(({ change: words }, index) => {
      const outcome = outcomes[index];
      const isNamedByTitle = outcome?.startsWith('stop') || outcome === 'turnedUp';
      return outcome && words
        ? [
            {
              words: isNamedByTitle ? words.replace(/^Cancel: /, '').replace(/^Change /, 'Changed ') : words,
              outcome,
            },
          ]
        : [];
    });
  }

  /** An order that ended since then may have a fill that the ledger doesn't count yet, though the holding shows it. */
  get #uncountedFillStart(): string {
    return new Date(this.clock.now() - mayHaveUncountedFillMs).toISOString();
  }
}
