// The ledger of one account: operations are staged, committed with a message, and reach the broker only through a push
// that names the pending hash. It knows nothing of brokers, HTTP or files.
import { createHash, randomUUID } from 'node:crypto';
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import type { OpenOrder, OrderLeg } from '@corvask/uta-protocol/broker.ts';
import type { CommitLogEntry, OrderHistoryEntry, TradeHistoryEntry } from '@corvask/uta-protocol/history.ts';
import type {
  AddResult,
  CommitPrepareResult,
  GitCommit,
  GitExportState,
  GitState,
  Operation,
  OperationResult,
  OrderStatusUpdate,
  PendingOrderRef,
  PushResult,
  RejectResult,
  SyncResult,
  WalletStatus,
  WireOrder,
} from '@corvask/uta-protocol/ledger.ts';
import { holdingOf } from '@corvask/uta-protocol/holding.ts';
import { newClientId } from '@corvask/uta-protocol/order-sending.ts';
import type { Decimal } from 'decimal.js';
import { commitLog, type LogOptions } from './commit-log.ts';
import {
  copyRecord,
  keptOperations,
  keptState,
  lastKnownState,
  projectOperation,
  reviveCommit,
  reviveDecimals,
  throughJson,
  withdrawnMark,
} from './commit-record.ts';
import type { CostBasis } from './cost-basis.ts';
import { parseOperationResult, refused } from './operation-result.ts';
import { guardedBy, isAccepted, keptGuard, withLostGuards } from './guarded-positions.ts';
import { LedgerHistory } from './ledger-history.ts';
import { PendingHashConflictError } from './pending-hash-conflict.ts';
import { droppedMark, type PushJournal } from './push-journal.ts';
import { endsWithin } from '@corvask/base/time-limit.ts';

export interface TradingGitConfig {
  /**
   * Runs one operation, which is the broker's to keep. The answer is a `PlaceOrderResult`, with `filledQty` and
   * `filledPrice` where the order is known to have been filled.
   */
  executeOperation(operation: Operation): Promise<unknown>;
  getGitState(): Promise<GitState>;
  /** Called after every commit and waited for. */
  onCommit?: (state: GitExportState) => Promise<void>;
  journal?: PushJournal;
  /** What `restore` is given, if it was read before. */
  history?: LedgerHistory;
  clock?: Clock;
}

export interface ObservedOrder {
  contract: Contract;
  order: Order;
  orderId: string;
  /** What it had filled and the ledger had booked as a difference. */
  bookedQty?: Decimal;
  /** For an order of this account whose answer was lost: what it was sent under, and its exits. */
  clientOrderId?: string;
  legs?: OrderLeg[];
}

interface PendingCommit {
  message: string;
  hash: string;
  timestamp: string;
  by: string | undefined;
}

type NewCommit = Pick<GitCommit<WireOrder>, 'hash' | 'message' | 'operations' | 'results' | 'stateAfter'> & {
  timestamp?: string;
  by?: string | undefined;
};

/** Whether a commit is more than what the broker has told since. */
const isDecision = ({ operations }: GitCommit<WireOrder>): boolean =>
  operations.some(({ action }) => !['syncOrders', 'observeExternalOrder', 'reconcileBalance'].includes(action));

/** How long a broker is asked what an order has filled that ended or was replaced; some never tell. */
const lateFillMs = 10 * 60_000;

/**
 * Names a commit; nothing ever recomputes it. The owner approves a commit by its hash, so nobody may be able to make another
 * one with the same: part of what is hashed is random.
 */
const generateCommitHash = (content: object): string =>
  createHash('sha256')
    .update(JSON.stringify({ ...content, nonce: randomUUID() }))
    .digest('hex')
    .slice(0, 8);

const pushResult = (hash: string, message: string, results: OperationResult[]): PushResult => ({
  hash,
  message,
  operationCount: results.length,
  submitted: results.filter(isAccepted),
  rejected: results.filter((result) => !isAccepted(result)),
});

/** Nobody reads more of them before he decides, and each look at the account tells them all. */
const MOST_STAGED = 1000;

export class TradingGit {
  readonly #config: TradingGitConfig;
  readonly #clock: Clock;
  readonly #history: LedgerHistory;
  #head: string | null = null;
  #stagingArea: Operation[] = [];
  /** Staged by others, and out of the way until the commit that waits is decided. */
  #aside: Operation[] = [];
  /** Who staged a draft; the owner's own have no author. */
  readonly #authors = new WeakMap<Operation, string>();
  #pending: PendingCommit | undefined;
  #dropped: WalletStatus['dropped'];
  #write: Promise<unknown> | undefined;
  #closed = false;
  #stopReadingState: (() => void) | undefined;
  #currentRound: number | undefined;

  constructor(config: TradingGitConfig) {
    this.#config = config;
    this.#history = config.history ?? new LedgerHistory();
    this.#clock = config.clock ?? systemClock;
  }

  /** The ledger that was stored: its commits alone, with nothing staged or pending. Throws when the state is none. */
  static restore(state: GitExportState, config: TradingGitConfig): TradingGit {
    const git = new TradingGit(config);
    if (config.history === undefined) for (const commit of state.commits) git.#history.add(reviveCommit(commit));
    git.#head = state.head;
    const { hash, message = '', timestamp } = state.commits.findLast(isDecision) ?? {};
    if (hash && timestamp && message.startsWith(droppedMark)) {
      git.#dropped = { hash, timestamp, message: message.slice(droppedMark.length) };
    }
    return git;
  }

  /** Held while a push or reject runs. */
  get inflightWrite(): boolean {
    return this.#write !== undefined;
  }

  get closed(): boolean {
    return this.#closed;
  }

  /** Grows with every commit: what was read from the broker before it changed is stale. */
  get commitCount(): number {
    return this.#history.commits.length;
  }

  add(operation: Operation): AddResult {
    this.#assertIdle();
    if (this.#pending) {
      throw new PendingHashConflictError('A commit is awaiting approval. Push or reject it before staging more operations.');
    }
    if (this.#stagingArea.length >= MOST_STAGED) {
      throw new Error(`${MOST_STAGED} operations are staged already. Commit or reject them before staging more.`);
    }
    this.#stagingArea.push(operation);
    return { staged: true, index: this.#stagingArea.length - 1, operation };
  }

  /** Says whose draft it is: agents commit and drop only their own. */
  sign({ operation }: AddResult, by: string): void {
    this.#authors.set(operation, by);
  }

  /** What a commit takes: the author's own drafts, for the owner all of them. */
  draftsOf(by?: string): Operation[] {
    return this.#stagingArea.filter((operation) => !by || this.#pending || this.#authors.get(operation) === by);
  }

  /**
   * Makes room for an order that goes out by itself: what is staged and not committed comes back once that one is decided. Gives the way
   * to have it back when nothing came of the order.
   */
  setAside(): () => void {
    this.#assertIdle();
    if (this.#pending === undefined) [this.#aside, this.#stagingArea] = [this.#stagingArea, []];
    return () => {
      if (this.#pending === undefined && this.#aside.length > 0) this.#takeBack();
    };
  }

  /**
   * Fixes what a push will send. A second commit replaces the first, whose hash is then worth nothing. The drafts of others come back
   * once this one is decided.
   */
  commit(message: string, by?: string): CommitPrepareResult {
    this.#assertIdle();
    if (by && this.#pending && this.#pending.by !== by) throw new PendingHashConflictError('The commit that awaits approval is not yours.');
    const own = this.draftsOf(by);
    if (own.length === 0) throw new Error('Nothing to commit: staging area is empty');
    const operations = copyRecord(own);
    const timestamp = this.#now();
    const hash = generateCommitHash({ message, operations, timestamp, parentHash: this.#head });
    this.#aside.push(...this.#stagingArea.filter((operation) => !own.includes(operation)));
    this.#stagingArea = operations;
    this.#pending = { message, hash, timestamp, by };
    this.#config.journal?.waits({ hash, message, operations: throughJson(operations.map(projectOperation)), timestamp });
    return { prepared: true, hash, message, operationCount: operations.length };
  }

  /**
   * Sends the pending commit. Once an operation has gone out there is a commit that tells of it and the hash is spent,
   * also when the call fails.
   */
  push(expectedPendingHash: string | undefined): Promise<PushResult> {
    return this.#exclusively('push', expectedPendingHash, (pending) => this.#push(pending));
  }

  /** Records the pending commit as refused by the owner, or as withdrawn by an agent; nothing is sent. */
  reject(reason: string | undefined, expectedPendingHash: string | undefined, by?: string): Promise<RejectResult> {
    return this.#exclusively('reject', expectedPendingHash, (pending) => this.#reject(pending, reason, by));
  }

  /**
   * Sends one operation that waits for nobody: neither for a commit that the owner has yet to decide on, nor for longer than
   * `waitMs` for a push that runs. Only for what takes nothing and may arrive twice, such as a cancellation.
   */
  async sendAside(operation: Operation, message: string, waitMs: number): Promise<PushResult> {
    this.#assertOpen();
    if (this.#write) await endsWithin(this.#write, waitMs, this.#clock);
    const results = [await this.#execute(operation)];
    const stateAfter = await this.#config.getGitState().catch(() => lastKnownState(this.#history.commits));
    const hash = await this.#record(message, [projectOperation(operation)], results, stateAfter);
    return pushResult(hash, message, results);
  }

  /** Records what became of orders at the broker. */
  async sync(updates: OrderStatusUpdate[], stateAfter: GitState): Promise<SyncResult> {
    this.#assertOpen();
    if (updates.length === 0) return { hash: this.#head ?? '', updatedCount: 0, updates };
    const hash = generateCommitHash({ updates, timestamp: this.#now(), parentHash: this.#head });
    const named = updates.slice(0, 3).map(({ symbol, currentStatus }) => `${symbol} ${currentStatus}`);
    const more = updates.length > 3 ? ` +${updates.length - 3} more` : '';
    await this.#append({
      hash,
      message: `[sync] ${named.join(', ')}${more}`,
      operations: [{ action: 'syncOrders' }],
      results: updates.map(({ orderId, symbol, currentStatus, filledQty, filledPrice, side }) => ({
        action: 'syncOrders',
        success: true,
        orderId,
        symbol,
        status: currentStatus,
        ...(filledQty !== undefined && { filledQty }),
        ...(filledPrice !== undefined && { filledPrice }),
        ...(side !== undefined && { side }),
      })),
      stateAfter: keptState(stateAfter),
    });
    return { hash, updatedCount: updates.length, updates };
  }

  /** Books a difference between what the broker holds and what the ledger tells, at an observed price. */
  async recordReconcile(reconcile: {
    nerithId: string;
    quantityDelta: Decimal;
    markPrice: Decimal;
    stateAfter: GitState;
  }): Promise<string> {
    const { nerithId, quantityDelta, stateAfter } = reconcile;
    const markPrice = reconcile.markPrice.toFixed();
    const size = quantityDelta.abs().toFixed();
    return this.#record(
      `reconcile: ${quantityDelta.lt(0) ? 'released' : 'observed'} ${size} ${nerithId} @ ${markPrice}`,
      [{ action: 'reconcileBalance', nerithId, quantityDelta: quantityDelta.toFixed(), markPrice }],
      [{ action: 'reconcileBalance', success: true, status: 'filled', filledQty: size, filledPrice: markPrice }],
      stateAfter,
    );
  }

  /** Records orders that were found at the broker; from then on they are followed like any other. */
  async recordObservedOrders(seen: { message: string; observed: ObservedOrder[]; stateAfter: GitState }): Promise<string> {
    return this.#record(
      seen.message,
      seen.observed.map(({ contract, order, clientOrderId }) =>
        projectOperation({ action: 'observeExternalOrder', contract, order, ...(clientOrderId && { clientOrderId }) }),
      ),
      seen.observed.map(({ orderId, bookedQty, legs }) => ({
        action: 'observeExternalOrder',
        success: true,
        orderId,
        status: 'submitted',
        ...(legs && { legs }),
        ...(bookedQty?.gt(0) && { bookedQty: bookedQty.toFixed() }),
      })),
      seen.stateAfter,
    );
  }

  /** A live view: it holds an id as soon as a commit names it. */
  getKnownOrderIds(): ReadonlySet<string> {
    return this.#history.orders.known;
  }

  getPendingOrderIds(): PendingOrderRef[] {
    return this.#history.orders.pending(this.#lateFillStart);
  }

  /** An order as the ledger heard of it last. */
  getWaitingOrder(orderId: string): Pick<OpenOrder, 'contract' | 'order' | 'tpsl'> | undefined {
    for (const { operations, results, stateAfter } of this.#history.commits.toReversed()) {
      const sent = operations[results.findIndex((result) => result.orderId === orderId)];
      const found = stateAfter.pendingOrders.find((open) => open.orderId === orderId) ?? (sent && 'order' in sent ? sent : undefined);
      if (found !== undefined) return { ...found, order: copyOrder(reviveDecimals(found.order)) };
    }
    return undefined;
  }

  /** The order that has to fill before this exit guards anything. */
  entryOf(orderId: string): string | undefined {
    return this.#history.orders.entryOf(orderId);
  }

  /** Orders that ended a short while ago, and whose fill the broker has not told yet. */
  getUnpricedOrders(): PendingOrderRef[] {
    return this.#history.orders.unpriced(this.#lateFillStart);
  }

  /** What `recomputeCostBasisFromCommits` gives for the whole ledger, without reading it again. */
  costBasis(contract: Partial<Contract>): CostBasis | null {
    return this.#history.costs.get(contract);
  }

  /** Names what a trade of the instrument changes. */
  holdingOf(contract: Partial<Contract>): string {
    return this.#history.costs.holdingOf(contract);
  }

  /** Commits appended from now on carry the round. */
  setCurrentRound(round: number): void {
    this.#currentRound = round;
  }

  exportState(): GitExportState {
    return { commits: [...this.#history.commits], head: this.#head };
  }

  log(options: LogOptions = {}, commits = this.#history.commits): CommitLogEntry[] {
    return commitLog(commits, {
      ...options,
      orderOf: (named) => this.#history.orders.concernedBy(named),
      upToDate: (operation, result) => this.#history.orders.upToDate(operation, result),
    });
  }

  /** Newest first. */
  orderHistory(limit: number): OrderHistoryEntry[] {
    return this.#history.orderRows.rows(limit);
  }

  tradeHistory(limit: number): TradeHistoryEntry[] {
    return this.#history.trades.rows(limit);
  }

  show(hash: string): GitCommit<WireOrder> | null {
    return this.#history.commits.find((commit) => commit.hash === hash) ?? null;
  }

  status(): WalletStatus {
    const authorsOf = (operations: Operation[]) => operations.map((operation) => this.#authors.get(operation) ?? null);
    const { by, timestamp } = this.#pending ?? {};
    return {
      staged: this.#stagingArea.map((operation) => projectOperation(operation)),
      ...(this.#pending === undefined && this.#stagingArea.length > 0 && { stagedBy: authorsOf(this.#stagingArea) }),
      ...(timestamp && { pendingSince: timestamp, pendingBy: by ?? null }),
      ...(this.#aside.length > 0 && { asideBy: authorsOf(this.#aside) }),
      pendingMessage: this.#pending?.message ?? null,
      pendingHash: this.#pending?.hash ?? null,
      head: this.#head,
      commitCount: this.#history.commits.length,
      ...(this.#dropped && { dropped: this.#dropped }),
      ...this.#refusals(),
    };
  }

  #refusals(): Pick<WalletStatus, 'refused'> {
    const { approved } = this.#history;
    const [last] = approved ? this.log({}, [approved]) : [];
    const failed = last?.operations.filter(({ status }) => status === 'rejected' || status === 'unknown') ?? [];
    if (last === undefined || failed.length === 0) return {};
    return { refused: { hash: last.hash, message: last.message, operations: failed.flatMap(({ change }) => change ?? []) } };
  }

  /**
   * Ends the ledger: no write is accepted any more and a running push sends nothing further. Waits up to `waitMs` for the
   * operation that is at the broker, then writes everything and gives up the file, so that it can be opened again.
   */
  async close(waitMs = 4000): Promise<void> {
    this.#closed = true;
    this.#stopReadingState?.();
    if (this.#write) await endsWithin(this.#write, waitMs, this.#clock);
    await this.#config.journal?.close();
  }

  /** Checks and takes the write flag in one step, so that one pending commit is acted on once. */
  async #exclusively<T>(
    verb: 'push' | 'reject',
    expectedHash: string | undefined,
    write: (pending: PendingCommit) => Promise<T>,
  ): Promise<T> {
    this.#assertOpen();
    if (this.#stagingArea.length === 0) throw new Error(`Nothing to ${verb}: staging area is empty`);
    const pending = this.#pending;
    if (pending === undefined) throw new Error(`Nothing to ${verb}: please commit first`);
    this.#assertIdle();
    if (expectedHash !== pending.hash) throw new PendingHashConflictError();
    try {
      const running = Promise.resolve(pending).then(write); // starts once the flag is set
      this.#write = running;
      return await running;
    } finally {
      this.#write = undefined;
    }
  }

  async #push({ hash, message, by }: PendingCommit): Promise<PushResult> {
    this.#stagingArea = this.#stagingArea.map((operation) =>
      operation.action === 'placeOrder' || operation.action === 'closePosition'
        ? { ...operation, clientOrderId: newClientId() }
        : operation,
    );
    // The record is made first: what a broker writes into its copy later is not what was approved.
    const operations = throughJson(this.#stagingArea.map((operation) => projectOperation(operation)));
    await this.#config.journal?.begin({ hash, message, operations, timestamp: this.#now() }).catch((error: unknown) => {
      throw new Error(`Nothing was sent: ${errorMessage(error)}`, { cause: error });
    });
    const results = await this.#sendStaged();

    const failures: unknown[] = [];
    const stateAfter = await this.#stateAfterPush().catch((error: unknown) => {
      failures.push(error);
      return lastKnownState(this.#history.commits);
    });
    await this.#append({ hash, message, operations, results, stateAfter, by }).catch((error: unknown) => failures.push(error));
    this.#clearStaging();
    if (failures.length > 0) {
      throw new Error(`${errorMessage(failures[0])} (orders were sent, see commit ${hash})`, { cause: failures[0] });
    }
    return pushResult(hash, message, results);
  }

  /**
   * The only way out: each staged operation goes once, in order. When the account is closed or the disk fails, the rest stays here. So does
   * a cancellation that would leave a position alone, since the order that was to guard or end it was refused.
   */
  async #sendStaged(): Promise<OperationResult[]> {
    const results: OperationResult[] = [];
    const guarded = guardedBy(this.#stagingArea, this.#history.orders, this.#history.commits.at(-1));
    let stopped: string | undefined;
    for (const [index, operation] of this.#stagingArea.entries()) {
      stopped ??= await this.#announce(index);
      if (stopped !== undefined) {
        results.push(refused(operation.action, `Not sent: ${stopped}.`));
        continue;
      }
      const holding = operation.action === 'cancelOrder' ? guarded[index] : undefined;
      const missing = results.find(
        (result, earlier) =>
          holding !== undefined && guarded[earlier] === holding && result.action !== 'cancelOrder' && !isAccepted(result),
      );
      const isKept = missing !== undefined && holding !== undefined && (await this.#mayHold(holding));
      const result = isKept ? refused(operation.action, keptGuard(missing)) : await this.#execute(operation);
      this.#config.journal?.settled(index, result);
      results.push(result);
    }
    return withLostGuards(results, guarded);
  }

  /** Without a position, an order that was to end one would open another. */
  async #mayHold(holding: string): Promise<boolean> {
    const state = await this.#config.getGitState().catch(() => undefined);
    return state === undefined || state.positions.some(({ contract }) => holdingOf(contract) === holding);
  }

  /** Has the disk know that an operation is about to go out. Gives the reason when it must not. */
  async #announce(index: number): Promise<string | undefined> {
    try {
      if (index > 0 && !this.#closed) await this.#config.journal?.sending(index); // `begin` has told of the first
    } catch (error) {
      return errorMessage(error);
    }
    return this.#closed ? 'the account was closed before its turn' : undefined;
  }

  async #execute(operation: Operation): Promise<OperationResult> {
    try {
      return parseOperationResult(operation.action, await this.#config.executeOperation(operation));
    } catch (error) {
      return refused(operation.action, errorMessage(error));
    }
  }

  /** Closing does not wait for one more answer of the broker. */
  async #stateAfterPush(): Promise<GitState> {
    const closing = Promise.withResolvers<void>();
    this.#stopReadingState = closing.resolve;
    const state = this.#closed ? undefined : await Promise.race([this.#config.getGitState(), closing.promise]);
    return state ? keptState(state) : lastKnownState(this.#history.commits);
  }

  async #reject(
    { hash, message: pendingMessage, by }: PendingCommit,
    reason: string | undefined,
    withdrawnBy: string | undefined,
  ): Promise<RejectResult> {
    const operations = this.#stagingArea.map((operation) => projectOperation(operation));
    const message = `${withdrawnBy ? withdrawnMark : '[rejected] '}${pendingMessage}${reason ? ` — ${reason}` : ''}`;
    const results = operations.map(({ action }): OperationResult => ({
      action,
      success: false,
      status: withdrawnBy ? 'withdrawn' : 'user-rejected',
      error: reason || (withdrawnBy ? `Withdrawn by ${withdrawnBy}` : 'Rejected by user'),
    }));
    const stateAfter = keptState(await this.#config.getGitState());
    try {
      await this.#append({ hash, message, operations, results, stateAfter, by });
    } catch (error) {
      throw new Error(`${errorMessage(error)} (nothing was sent, see commit ${hash})`, { cause: error });
    } finally {
      this.#clearStaging();
    }
    return { hash, message, operationCount: operations.length };
  }

  /** Appends a commit of the ledger's own making. */
  async #record(message: string, operations: Operation<WireOrder>[], results: OperationResult[], stateAfter: GitState): Promise<string> {
    this.#assertOpen();
    const timestamp = this.#now();
    const hash = generateCommitHash({ message, operations, timestamp, parentHash: this.#head });
    await this.#append({ hash, message, operations, results, stateAfter: keptState(stateAfter), timestamp });
    return hash;
  }

  /** The commit is part of the ledger at once, whatever becomes of the hook. */
  async #append({ hash, message, operations, results, stateAfter, timestamp = this.#now(), by }: NewCommit): Promise<void> {
    this.#keep({
      hash,
      parentHash: this.#head,
      message,
      operations: keptOperations(operations),
      results: throughJson(results),
      stateAfter,
      timestamp,
      ...(this.#currentRound !== undefined && { round: this.#currentRound }),
      ...(by && { by }),
    });
    await this.#config.onCommit?.(this.exportState());
  }

  #keep(commit: GitCommit<WireOrder>): void {
    this.#history.add(commit);
    this.#head = commit.hash;
  }

  #takeBack(): void {
    [this.#stagingArea, this.#aside] = [this.#aside, []];
  }

  #clearStaging(): void {
    this.#takeBack();
    this.#pending = undefined;
    this.#dropped = undefined;
  }

  #assertOpen(): void {
    if (this.#closed) throw new Error('This account was closed. Nothing was changed.');
  }

  #assertIdle(): void {
    this.#assertOpen();
    if (this.inflightWrite) throw new PendingHashConflictError('A wallet write is already in progress', 'WALLET_BUSY');
  }

  get #lateFillStart(): string {
    return new Date(this.#clock.now() - lateFillMs).toISOString();
  }

  #now(): string {
    return new Date(this.#clock.now()).toISOString();
  }
}
