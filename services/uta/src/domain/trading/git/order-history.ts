import type { OrderHistoryEntry, TradeHistoryEntry } from '@corvask/uta-protocol/history.ts';
import type { GitCommit, Operation, OperationResult, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { closeSide, orderSide, sideInLedger } from './fills.ts';
import { newestFirst, toHistoryContract } from './history-rows.ts';
import { OrderHelper } from './order-helper.ts';
import type { LedgerOrder, LedgerOrders } from './ledger-orders.ts';

type Change = Extract<Operation<WireOrder>, { action: 'modifyOrder' | 'cancelOrder' }>;

/**
 * Every order that the commits tell of, in its newest state, and each change or cancellation that was refused. Commits go in one after
 * another, oldest first.
 */
export class OrderHistory {
  readonly #ledgerOrders: Pick<LedgerOrders, 'orderOf' | 'isExpired'>;
  readonly #rowsById = new Map<string, OrderHistoryEntry>();
  /** Also those whose id the broker has given out again. */
  readonly #rowsWithoutId = new Set<OrderHistoryEntry>();
  /** By what they were sent under: an order whose answer was lost may be found later. */
  readonly #unansweredByClientId = new Map<string, OrderHistoryEntry>();
  #previousCommit: GitCommit<WireOrder> | undefined;

  /** `ledgerOrders` has each commit before it comes here. */
  constructor(ledgerOrders: Pick<LedgerOrders, 'orderOf' | 'isExpired'>) {
    this.#ledgerOrders = ledgerOrders;
  }

  /** Newest first. */
  rows(limit?: number, before?: string): OrderHistoryEntry[] {
    return newestFirst([...this.#rowsById.values(), ...this.#rowsWithoutId], limit, before);
  }

  /** What was traded at a price that the broker hasn't told. */
  unpricedTrades(): TradeHistoryEntry[] {
    return [...this.#rowsById.values()].flatMap((row) => {
      const { side, status, quantity, filledQty, avgFillPrice, orderId, contract, commitHash } = row;
      const hasFilled = status === 'filled' || (status === 'cancelled' && Number(filledQty) > 0);
      if (!hasFilled || (filledQty && avgFillPrice) || !side) return [];
      const size = filledQty ?? quantity;
      const source = row.source === 'external' ? 'external' : 'order';
      const timestamp = row.resolvedAt ?? row.timestamp;
      return [{ timestamp, ...(orderId && { orderId }), contract, side, ...(size && { quantity: size }), source, commitHash }];
    });
  }

  addCommit(commit: GitCommit<WireOrder>): void {
    const { operations, results, timestamp } = commit;
    for (const [index, operation] of operations.entries()) {
      const result = results[index];
      if ('orderId' in operation && result?.status === 'rejected' && !result.success) {
        this.#rowsWithoutId.add(refusedRow(operation, this.#ledgerOrders.orderOf(operation), result, commit));
      } else if (operation.action === 'cancelOrder') {
        const row = this.#rowsById.get(operation.orderId);
        const goesOn = result?.status === 'submitted' && result.orderState !== undefined;
        if (row && result?.success && !goesOn) {
          const status = result.status === 'filled' ? 'filled' : 'cancelled'; // the rest of it may have been filled first
          Object.assign(row, fillFields(result), { status, resolvedAt: timestamp });
        }
      } else if (operation.action === 'modifyOrder') {
        const row = this.#rowsById.get(operation.orderId);
        if (row && result?.success) {
          // The venue may have replaced the order by a new one, which goes on under its own id.
          const { orderId = operation.orderId, status } = result;
          if (orderId !== operation.orderId) this.#rowsById.delete(operation.orderId);
          delete row.resolvedAt;
          this.#rowsById.set(
            orderId,
            Object.assign(
              row,
              status !== 'rejected' && orderTerms(operation.changes),
              fillFields(result),
              { orderId, status },
              status !== 'submitted' && { resolvedAt: timestamp },
            ),
          );
        }
      } else if ('contract' in operation) {
        const { clientOrderId = '' } = operation;
        let row = orderRow(operation, result, commit, this.#previousCommit);
        const lost = this.#unansweredByClientId.get(clientOrderId);
        if (lost !== undefined && row.orderId !== undefined) {
          const { error: _, status: _unknown, ...own } = lost;
          const known = this.#rowsById.get(row.orderId) ?? row; // it may have been taken for a foreign one
          row = { ...known, ...own, ...(row.side && { side: row.side }) };
          this.#rowsWithoutId.delete(lost);
        }
        if (row.orderId === undefined) {
          this.#rowsWithoutId.add(row);
          if (clientOrderId) this.#unansweredByClientId.set(clientOrderId, row);
        } else {
          const former = this.#rowsById.get(row.orderId);
          if (operation.action !== 'observeExternalOrder' && former?.source === 'nerith') this.#rowsWithoutId.add(former);
          this.#rowsById.set(row.orderId, row);
        }
      }
    }
    if (operations.some(({ action }) => action === 'syncOrders')) {
      for (const result of results) {
        const row = result.success ? this.#rowsById.get(result.orderId ?? '') : undefined;
        if (row === undefined) continue;
        Object.assign(row, fillFields(result), { status: result.status, resolvedAt: timestamp });
        if (result.status === 'submitted') delete row.resolvedAt;
        if (this.#ledgerOrders.isExpired(row.orderId)) row.isExpired = true;
      }
    }
    this.#previousCommit = commit;
  }
}

function orderRow(
  operation: Extract<Operation<WireOrder>, { action: 'placeOrder' | 'observeExternalOrder' | 'closePosition' }>,
  result: OperationResult | undefined,
  commit: GitCommit<WireOrder>,
  previous: GitCommit<WireOrder> | undefined,
): OrderHistoryEntry {
  const { contract } = operation;
  return {
    ...(result?.orderId && { orderId: result.orderId }),
    timestamp: commit.timestamp,
    contract: toHistoryContract(contract),
    ...(operation.action === 'closePosition'
      ? {
          side: closeSide(contract, previous?.stateAfter),
          orderType: 'MKT',
          ...(operation.quantity && { quantity: operation.quantity.toFixed() }),
        }
      : { ...(sideInLedger(operation) && { side: sideInLedger(operation)! }), ...orderTerms(operation.order) }),
    status: result?.status ?? 'rejected',
    ...(result && fillFields(result)),
    source: operation.action === 'observeExternalOrder' ? 'external' : 'nerith',
    commitHash: commit.hash,
    message: commit.message,
    ...(commit.by && { by: commit.by }),
    ...(result?.error && { error: result.error }),
    // Until it is found, nothing else tells it from another one of its commit.
    ...(result?.status === 'unknown' && operation.clientOrderId && { clientOrderId: operation.clientOrderId }),
  };
}

function refusedRow(
  operation: Change,
  order: LedgerOrder | undefined,
  { error }: OperationResult,
  { hash, message, timestamp, by }: GitCommit<WireOrder>,
): OrderHistoryEntry {
  const { action, orderId } = operation;
  return {
    refused: { action, orderId },
    timestamp,
    contract: toHistoryContract(order?.contract),
    ...(order && { side: orderSide(order.order), ...orderTerms(order.order) }),
    ...(action === 'modifyOrder' && orderTerms(operation.changes)),
    status: 'rejected',
    source: 'nerith',
    commitHash: hash,
    message,
    ...(by && { by }),
    ...(error && { error }),
  };
}

function orderTerms(order: Partial<WireOrder>) {
  const { orderType, totalQuantity, lmtPrice, auxPrice, tif } = OrderHelper.read(order);
  return {
    ...(orderType && { orderType }),
    ...(totalQuantity && { quantity: totalQuantity.toFixed() }),
    ...(lmtPrice && { limitPrice: lmtPrice.toFixed() }),
    ...(auxPrice && { stopPrice: auxPrice.toFixed() }),
    ...(tif && { timeInForce: tif }),
  };
}

const fillFields = ({ filledQty, filledPrice, side }: OperationResult) => ({
  ...(side && { side }),
  ...(filledQty && { filledQty }),
  ...(filledPrice && { avgFillPrice: filledPrice }),
});
