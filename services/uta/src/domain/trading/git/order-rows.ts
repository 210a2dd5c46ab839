// The order history, as people and agents read it.
import type { OrderHistoryEntry, TradeHistoryEntry } from '@corvask/uta-protocol/history.ts';
import type { WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { orderSide } from './fills.ts';
import { toHistoryContract } from './history-rows.ts';
import type { LedgerOrders, RefusedChange } from './ledger-orders.ts';
import { OrderHelper } from './order-helper.ts';
import { endingOf, lacksPrice, newestOf, statusOf, type OrderRecord } from './order-record.ts';

export const historyRow = (entry: OrderRecord | RefusedChange): OrderHistoryEntry =>
  'operation' in entry ? refusedRow(entry) : orderRow(entry);

/** An order in its newest state. */
function orderRow(sent: OrderRecord): OrderHistoryEntry {
  const { timestamp, commit, clientOrderId, origin } = sent;
  const order = newestOf(sent);
  const { ref, terms, result, fill, endedIn } = order;
  const side = fill?.side ?? origin?.side;
  const status = statusOf(order);
  const wasEndedAtOnce = result?.action === 'placeOrder' || result?.action === 'closePosition';
  return {
    ...(ref.orderId && { orderId: ref.orderId }),
    timestamp,
    contract: toHistoryContract(origin?.contract),
    ...(side && { side }),
    ...(terms
      ? orderTerms(terms.order)
      : { orderType: 'MKT', ...(origin?.closedQuantity && { quantity: origin.closedQuantity.toFixed() }) }),
    status,
    ...endingOf(order),
    ...(fill?.filledQty && { filledQty: fill.filledQty }),
    ...(fill?.filledPrice && { avgFillPrice: fill.filledPrice }),
    source: origin?.isForeign ? 'external' : 'nerith',
    commitHash: commit?.hash ?? '',
    message: commit?.message ?? '',
    ...(commit?.by && { by: commit.by }),
    ...(result?.success === false && result.error && { error: result.error }),
    ...(clientOrderId && (ref.orderId || status === 'unknown') && { clientOrderId }),
    ...(endedIn && !wasEndedAtOnce && { resolvedAt: endedIn.timestamp }),
  };
}

function refusedRow({ timestamp, commit, operation, terms, error }: RefusedChange): OrderHistoryEntry {
  const { action, orderId } = operation;
  return {
    refused: { action, orderId },
    timestamp,
    contract: toHistoryContract(terms?.contract),
    ...(terms && { side: orderSide(terms.order), ...orderTerms(terms.order) }),
    ...(action === 'modifyOrder' && orderTerms(operation.changes)),
    status: 'rejected',
    source: 'nerith',
    commitHash: commit.hash,
    message: commit.message,
    ...(commit.by && { by: commit.by }),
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

/** What was traded at a price that the broker hasn't told. */
export function unpricedTrades(history: LedgerOrders['history']): TradeHistoryEntry[] {
  return history.flatMap((entry) => {
    if ('operation' in entry) return [];
    const order = newestOf(entry);
    if (!order.result || !lacksPrice({ ...order.fill, status: order.result.status })) return [];
    const { orderId, contract, side, quantity, filledQty = quantity, source, resolvedAt, timestamp, commitHash } = orderRow(entry);
    if (!side) return [];
    return [
      {
        timestamp: resolvedAt ?? timestamp,
        ...(orderId && { orderId }),
        contract,
        side,
        ...(filledQty && { quantity: filledQty }),
        source: source === 'external' ? 'external' : 'order',
        commitHash,
      },
    ];
  });
}
