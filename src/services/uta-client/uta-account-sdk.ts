import { errorMessage } from '@corvask/base/error-code.ts';
import type { Contract, ContractDescription, ContractDetails } from '@corvask/ibkr/contract.ts';
import type { JsonOperation, OperationReadings } from '@corvask/uta-protocol/account-readings.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import type { BrokerHealthInfo, UTASummary } from '@corvask/uta-protocol/account-summary.ts';
import type {
  AccountInfo,
  BrokerCapabilities,
  ContractExpansion,
  ExpandFilters,
  HistoricalBar,
  HistoricalBarParams,
  MarketClock,
  OpenOrder,
  Position,
  Quote,
  SubAccountInfo,
} from '@corvask/uta-protocol/broker.ts';
import type { ContractSearchHit } from '@corvask/uta-protocol/contract-search.ts';
import type { CommitLogEntry, OrderHistoryEntry, TradeHistoryEntry } from '@corvask/uta-protocol/history.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import {
  outcomeUnknownText,
  type CommitPrepareResult,
  type DraftRequest,
  type DraftResult,
  type GitCommit,
  type PendingOrderRef,
  type PushResult,
  type RejectResult,
  type SyncResult,
  type WalletStatus,
} from '@corvask/uta-protocol/ledger.ts';
import type { LimitSetting } from '@corvask/uta-protocol/limits.ts';
import type { PlaceOrderParams, ModifyOrderParams, ClosePositionParams, CancelOrderParams } from '@corvask/uta-protocol/order-params.ts';
import type { PriceChange, PriceSimulationResult } from '@corvask/uta-protocol/price-simulation.ts';
import type { OptionResearch, OrderBookRequest } from '@corvask/uta-protocol/research-schemas.ts';
import type { UTAClient, UTAQuery } from '@corvask/uta-protocol/uta-client.ts';
import { isVenueMutation } from '@corvask/uta-protocol/venue-writes.ts';
import { UTAHttpError } from '@corvask/uta-protocol/uta-http-error.ts';
import { wasNeverSent } from '@corvask/base/never-sent.ts';
import { NotImplementedInSDK } from './not-implemented-in-sdk.ts';

/** A whole contract, or what is known of it; its `nerithId` alone is enough. */
export type ContractQuery = Partial<Contract>;

/** The trading mode forbids it, so nothing was sent. */
class WriteRefusedError extends BrokerError {
  constructor(reason: string) {
    super('CONFIG', reason);
  }
}

/**
 * One trading account, as the trading service offers it. What it gives is the service's JSON. An error answer is thrown as
 * `UTAHttpError`; `BrokerError.from` keeps its code.
 */
export class UTAAccountSDK {
  readonly id: string;
  readonly label: string;
  /** A paper account. */
  readonly simulated: boolean;
  readonly isReal: boolean;
  readonly sameAs: string | undefined;
  readonly guards: readonly LimitSetting[];
  /** Why its broker can't be reached, if so. */
  readonly offlineReason: string | undefined;
  /** The true ones are in the account's summary. */
  readonly health = 'healthy';
  readonly disabled = false;
  readonly #isDisabled: boolean;
  readonly #client: UTAClient;
  readonly #readonlyMutationReason: (() => Promise<string | undefined>) | undefined;

  constructor(
    { id, label, simulated, isReal, sameAs, guards, health }: Pick<UTASummary, 'id'> & Partial<UTASummary>,
    { client, readonlyMutationReason }: { client: UTAClient; readonlyMutationReason?: () => Promise<string | undefined> },
  ) {
    this.id = id;
    this.label = label ?? id;
    this.simulated = simulated ?? false;
    this.isReal = isReal ?? !this.simulated;
    this.sameAs = sameAs;
    this.guards = guards ?? [];
    this.offlineReason = health?.status === 'offline' ? (health.lastError ?? '') : undefined;
    this.#isDisabled = health?.disabled ?? false;
    this.#client = client;
    this.#readonlyMutationReason = readonlyMutationReason;
  }

  // Data from the broker

  async listSubAccounts(): Promise<SubAccountInfo[]> {
    return (await this.#get<{ subAccounts: SubAccountInfo[] }>('subaccounts')).subAccounts;
  }
  getAccount(subAccountId?: string): Promise<AccountInfo> {
    return this.#get('account', { subAccountId });
  }
  async getPositions(subAccountId?: string): Promise<JsonForm<Position>[]> {
    return (await this.#get<{ positions: JsonForm<Position>[] }>('positions', { subAccountId })).positions;
  }
  /** What it had when its broker told it last. */
  async lastKnown(): Promise<{ at: string; positions: JsonForm<Position>[] } | null> {
    return (await this.#get<{ lastKnown: Awaited<ReturnType<UTAAccountSDK['lastKnown']>> }>('last-known')).lastKnown;
  }
  /** Without ids those that the ledger waits for. Orders that the broker does not know are left out. */
  async getOrders(orderIds: readonly string[] = []): Promise<JsonForm<OpenOrder>[]> {
    const ids = orderIds.length > 0 ? orderIds.join(',') : undefined;
    return (await this.#get<{ orders: JsonForm<OpenOrder>[] }>('orders', { ids })).orders;
  }
  /** All that `weigh` has to know of the account. The first `weighedBefore` operations were weighed a while ago: older prices will do for them. */
  getOperationReadings(operations: readonly JsonOperation[], weighedBefore = 0): Promise<OperationReadings> {
    return this.#post('operation-readings', { operations, weighedBefore, once: true });
  }
  getQuote(query: ContractQuery): Promise<JsonForm<Quote>> {
    return this.#post('quote', query);
  }
  getOptionContracts(request: OptionResearch): Promise<unknown> {
    return this.#post('contract/option-contracts', request);
  }
  getOptionChain(request: OptionResearch): Promise<unknown> {
    return this.#post('contract/option-chain', request);
  }
  getOrderBook(request: OrderBookRequest): Promise<unknown> {
    return this.#post('contract/order-book', request);
  }
  getMarketClock(): Promise<JsonForm<MarketClock>> {
    return this.#get('market-clock');
  }
  expandContract(nerithId: string, filters: ExpandFilters): Promise<ContractExpansion> {
    return this.#post('contract/expand', { nerithId, filters });
  }
  async getHistorical(query: ContractQuery, params: HistoricalBarParams): Promise<JsonForm<HistoricalBar>[]> {
    return (await this.#post<{ bars: JsonForm<HistoricalBar>[] }>('historical', { contract: query, params })).bars;
  }
  async searchContracts(pattern: string): Promise<ContractDescription[]> {
    const answer = (await this.#client.get('/api/trading/contracts/search', { pattern, source: this.id })) as {
      results: ContractSearchHit[];
      unanswered?: Record<string, string>;
    };
    const failure = answer.unanswered?.[this.id];
    if (failure !== undefined) throw new BrokerError(this.#isDisabled ? 'CONFIG' : 'UNKNOWN', failure);
    return answer.results.flatMap(({ source, ...hit }) => (source === this.id ? [hit] : []));
  }
  getContractDetails(query: ContractQuery): Promise<ContractDetails | null> {
    return this.#post('contracts/details', query);
  }

  // The ledger

  async log(
    options: { limit?: number; before?: string | undefined; since?: string; symbol?: string; hash?: string } = {},
  ): Promise<CommitLogEntry[]> {
    return (await this.#get<{ commits: CommitLogEntry[] }>('wallet/log', options)).commits;
  }
  async show(hash: string): Promise<JsonForm<GitCommit> | undefined> {
    try {
      return await this.#get(`wallet/show/${encodeURIComponent(hash)}`);
    } catch (error) {
      if (error instanceof UTAHttpError && error.message.includes('Commit not found')) return undefined;
      throw error;
    }
  }
  /** `newsSince`: with what has happened since then, also where that was before the last trading day. */
  status(options: { newsSince?: string } = {}): Promise<JsonForm<WalletStatus>> {
    return this.#get('wallet/status', options);
  }
  async orderHistory(limit = 50, before?: string): Promise<OrderHistoryEntry[]> {
    return (await this.#get<{ orders: OrderHistoryEntry[] }>('order-history', { limit, before })).orders;
  }
  async tradeHistory(limit = 50, before?: string): Promise<TradeHistoryEntry[]> {
    return (await this.#get<{ trades: TradeHistoryEntry[] }>('trade-history', { limit, before })).trades;
  }

  /** `by` is the agent that stages, commits or withdraws; without it, the owner does. An agent's commit takes its own drafts alone. */
  stagePlaceOrder(params: PlaceOrderParams, request: DraftRequest = {}): Promise<JsonForm<DraftResult>> {
    return this.#post('wallet/stage-place-order', { ...params, ...request });
  }
  stageModifyOrder(params: ModifyOrderParams, request: DraftRequest = {}): Promise<JsonForm<DraftResult>> {
    return this.#post('wallet/stage-modify-order', { ...params, ...request });
  }
  stageClosePosition(params: ClosePositionParams, request: DraftRequest = {}): Promise<JsonForm<DraftResult>> {
    return this.#post('wallet/stage-close-position', { ...params, ...request });
  }
  stageCancelOrder(params: CancelOrderParams, request: DraftRequest = {}): Promise<JsonForm<DraftResult>> {
    return this.#post('wallet/stage-cancel-order', { ...params, ...request });
  }
  commit(message: string, by?: string, draftedAt?: number): Promise<CommitPrepareResult> {
    return this.#post('wallet/commit', { message, by, draftedAt });
  }
  /**
   * Sends the pending commit to the broker; `by` is the agent that does so without the owner. One that would end other positions than the owner
   * has read of in `endedPositionsText` is refused. The orders of `cancelFirst` make way for its purchases. When the answer is lost, the error says
   * that the outcome is unknown.
   */
  async push(
    expectedPendingHash: string,
    by?: string,
    endedPositionsText?: string,
    cancelFirst?: readonly string[],
  ): Promise<JsonForm<PushResult>> {
    try {
      return await this.#post('wallet/push', { expectedPendingHash, by, endedPositionsText, cancelFirst });
    } catch (error) {
      if (error instanceof WriteRefusedError || error instanceof UTAHttpError || wasNeverSent(error)) throw error;
      throw new Error(`${errorMessage(error)} — ${outcomeUnknownText}`, { cause: error });
    }
  }
  reject(reason: string | undefined, expectedPendingHash: string, by?: string): Promise<RejectResult> {
    return this.#post('wallet/reject', { reason, expectedPendingHash, by });
  }
  sync(options: { delayMs?: number } = {}): Promise<SyncResult> {
    return this.#post('sync', options);
  }
  simulatePriceChange(changes: PriceChange[]): Promise<PriceSimulationResult> {
    return this.#post('simulate-price', { changes });
  }

  // Further members of the service's own account, which do nothing here: the service looks after its connections and ledger itself.

  getHealthInfo(): BrokerHealthInfo {
    const flags = { recovering: false, connecting: false, disabled: false };
    return { status: 'healthy', reach: 'readable', tier: 'trading', consecutiveFailures: 0, ...flags };
  }
  getCapabilities(): BrokerCapabilities {
    return { supportedSecTypes: [], supportedOrderTypes: [] };
  }
  getPendingOrderIds(): PendingOrderRef[] {
    return [];
  }
  async waitForConnect(): Promise<void> {}
  async refreshCatalog(): Promise<void> {}
  async close(): Promise<void> {}
  nudgeRecovery(): void {}
  setCurrentRound(_round: number): void {}
  async getState(): Promise<never> {
    throw new NotImplementedInSDK('getState', 'GET /api/trading/uta/:id/wallet/state');
  }
  async exportGitState(): Promise<never> {
    throw new NotImplementedInSDK('exportGitState', 'GET /api/trading/uta/:id/wallet/export');
  }
  async contractFromNerithId(_nerithId: string): Promise<never> {
    throw new NotImplementedInSDK('contractFromNerithId', 'GET /api/trading/uta/:id/contract-by-nerith-id');
  }

  async #get<T>(path: string, query?: UTAQuery): Promise<T> {
    return (await this.#client.get(this.#path(path), query)) as T;
  }
  async #post<T>(path: string, body: unknown): Promise<T> {
    const target = this.#path(path);
    const refusal = isVenueMutation('POST', target) ? await this.#readonlyMutationReason?.() : undefined;
    if (refusal !== undefined) throw new WriteRefusedError(refusal);
    return (await this.#client.post(target, body)) as T;
  }
  #path(path: string): string {
    return `/api/trading/uta/${encodeURIComponent(this.id)}/${path}`;
  }
}
