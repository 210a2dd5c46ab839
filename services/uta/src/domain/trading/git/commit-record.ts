// A commit in memory is exactly what reading its stored text gives: nothing that a broker or a caller still holds can
// change history, and what cannot be stored is found before it is part of it.
import { SENTINEL_DECIMAL_FIELDS, toWire } from '@corvask/uta-protocol/wire-order.ts';
import {
  isOutcomeUnknown,
  type GitCommit,
  type GitState,
  type Operation,
  type OperationResult,
  type OperationStatus,
  type UnsentReason,
  type WireOrder,
} from '@corvask/uta-protocol/ledger.ts';
import { wasKeptBack } from '@corvask/uta-protocol/outcome-words.ts';
import type { Order } from '@corvask/ibkr/order.ts';
import type { OpenOrder, Position } from '@corvask/uta-protocol/broker.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import { Decimal } from 'decimal.js';

/** The operation as it leaves the ledger. */
export function projectOperation(operation: Operation): Operation<WireOrder> {
  switch (operation.action) {
    case 'placeOrder':
    case 'observeExternalOrder':
      return { ...operation, order: toWire(operation.order) };
    case 'modifyOrder':
      return { ...operation, changes: toWire(operation.changes) };
    default:
      return operation;
  }
}

/** A copy for a caller that may write into it; decimals never change and are shared. */
export function copyRecord<T>(value: T): T;
export function copyRecord(value: unknown): unknown {
  if (typeof value !== 'object' || value === null || Decimal.isDecimal(value)) return value;
  if (Array.isArray(value)) return value.map((item: unknown) => copyRecord(item));
  const copy: object = Object.create(Object.getPrototypeOf(value) as object | null);
  return Object.assign(copy, Object.fromEntries(Object.entries(value).map(([name, field]) => [name, copyRecord(field)])));
}

/** What is left of a value once it has been stored and read; throws for what has no JSON form. */
export const throughJson = <T>(value: T): T => JSON.parse(JSON.stringify(value)) as T;

/** Operations as they leave the ledger, apart from what their senders hold. */
export const wireOperations = (operations: readonly Operation[]): Operation<WireOrder>[] => throughJson(operations.map(projectOperation));

/** The same for those who read it as text, as outside this service. */
export const jsonFormOf = <T>(value: T): JsonForm<T> => throughJson(value) as JsonForm<T>;

/** The account's state as a commit keeps it: without what its open orders never set. Throws for what cannot be kept. */
export const stateThroughJson = (state: GitState): GitState =>
  reviveState(
    throughJson({
      ...state,
      pendingOrders: state.pendingOrders.map((open) => ({ ...open, order: toWire(open.order) as Order })),
    }),
  );

const emptyState: GitState = {
  netLiquidation: '0',
  totalCashValue: '0',
  unrealizedPnL: '0',
  realizedPnL: '0',
  positions: [],
  pendingOrders: [],
};

/** What a commit has that tells of a part of the account only. */
export const partialState = (positions: Position[], pendingOrders: OpenOrder[] = []): GitState => ({
  ...emptyState,
  positions,
  pendingOrders,
});

/** Whether a commit tells the whole account as it was afterwards. One that books a difference tells a part of it. */
export const tellsAccount = ({ operations, repeatsState }: GitCommit<WireOrder>): boolean =>
  repeatsState !== true && operations[0]?.action !== 'reconcileBalance';

/** The account as the newest commit saw it that read the whole of it, with the positions that have changed without an order since. */
export function lastKnownState(commits: readonly GitCommit<WireOrder>[]): GitState {
  const index = commits.findLastIndex(tellsAccount);
  const state = commits[index]?.stateAfter ?? emptyState;
  const changed = new Map<string | undefined, Position[]>();
  for (const { operations, stateAfter } of commits.slice(index + 1)) {
    for (const one of operations) {
      if (one.action !== 'reconcileBalance') continue;
      changed.set(
        one.nerithId,
        stateAfter.positions.filter(({ contract }) => contract.nerithId === one.nerithId),
      );
    }
  }
  if (changed.size === 0) return state;
  const unchanged = state.positions.filter(({ contract }) => !changed.has(contract.nerithId));
  return { ...state, positions: [...unchanged, ...[...changed.values()].flat()] };
}

/** The ids of what that commit or a later one has placed: its state tells only of the orders that had waited before. */
export const idsPlacedSince = (commits: readonly GitCommit<WireOrder>[]): string[] =>
  commits
    .slice(Math.max(0, commits.findLastIndex(tellsAccount)))
    .flatMap(({ results }) => results.flatMap(({ orderId, legs = [] }) => [orderId, ...legs.map((leg) => leg.orderId)]))
    .filter((orderId) => orderId !== undefined);

/** What a commit has of an account that couldn't be read. */
export const repeatedState = (commits: readonly GitCommit<WireOrder>[]): Pick<GitCommit, 'stateAfter' | 'repeatsState'> => ({
  stateAfter: lastKnownState(commits),
  repeatsState: true,
});

/** How many results the ledger has got since a commit began to go out, when it held `countBefore` others. */
export function resultCountMeanwhileField(
  commits: readonly GitCommit<WireOrder>[],
  countBefore: number,
): Pick<GitCommit, 'resultsMeanwhile'> {
  const resultsMeanwhile = commits.slice(countBefore).reduce((count, { results }) => count + results.length, 0);
  return resultsMeanwhile > 0 ? { resultsMeanwhile } : {};
}

export const operationsThroughJson = (operations: Operation<WireOrder>[]): Operation<WireOrder>[] =>
  throughJson(operations).map(reviveOperation);

/** Gives the decimals of a commit that comes from JSON back. Throws for what is no commit. */
export function reviveCommit(stored: GitCommit<WireOrder>): GitCommit<WireOrder> {
  const unsent = stored.unsent ?? unsentByMessage(stored);
  return {
    ...stored,
    operations: stored.operations.map(reviveOperation),
    results: stored.results.map((result) => withStatus(result, reviveStatus(result, unsent))),
    stateAfter: reviveState(stored.stateAfter),
    ...(unsent && { unsent }),
  };
}

/** Releases up to December 2026 told by its message alone that a commit wasn't sent. One that was may begin with the same words. */
function unsentByMessage({ message, results }: GitCommit<WireOrder>): UnsentReason | undefined {
  const mark = /^\[(rejected|withdrawn|dropped)\] /.exec(message)?.[1] as UnsentReason | undefined;
  if (!mark || !results.every(wasKeptBack)) return undefined;
  return results.some(({ error }) => error?.startsWith('taken back by ')) ? 'withdrawn' : mark;
}

/** The commit as files have it. Releases up to December 2026 would take a withdrawn order for one that the broker may have. */
export const toStoredCommit = (commit: GitCommit<WireOrder>): GitCommit<WireOrder> =>
  commit.unsent === 'withdrawn'
    ? {
        ...commit,
        results: commit.results.map((result) => withStatus(result, result.status === 'withdrawn' ? 'user-rejected' : result.status)),
      }
    : commit;

const withStatus = (result: OperationResult, status: OperationStatus): OperationResult =>
  result.status === status ? result : { ...result, status };

/** Files tell "unknown" in part by the error only, and "withdrawn" by the commit. */
function reviveStatus(result: OperationResult, unsent: UnsentReason | undefined): OperationStatus {
  if (isOutcomeUnknown(result)) return 'unknown';
  return result.status === 'user-rejected' && unsent === 'withdrawn' ? 'withdrawn' : result.status;
}

const reviveState = (stored: GitState): GitState => ({
  ...stored,
  positions: stored.positions.map((position: Omit<Position, 'multiplier'> & { multiplier?: string }): Position => ({
    ...position,
    quantity: new Decimal(position.quantity),
    multiplier: position.multiplier ?? '1',
  })),
});

function reviveOperation(operation: Operation<WireOrder>): Operation<WireOrder> {
  switch (operation.action) {
    case 'placeOrder':
    case 'observeExternalOrder':
      return { ...operation, order: reviveDecimals(operation.order) };
    case 'modifyOrder':
      return { ...operation, changes: reviveDecimals(operation.changes) };
    case 'closePosition':
      return operation.quantity === undefined ? operation : { ...operation, quantity: new Decimal(operation.quantity) };
    case 'cancelOrder':
      return operation.filledQuantity === undefined ? operation : { ...operation, filledQuantity: new Decimal(operation.filledQuantity) };
    default:
      return operation;
  }
}

export function reviveDecimals<O extends Partial<WireOrder>>(order: O): O {
  const revived = { ...order };
  for (const field of SENTINEL_DECIMAL_FIELDS) {
    const value = revived[field];
    if (value !== undefined && value !== null) revived[field] = new Decimal(value);
  }
  return revived;
}
