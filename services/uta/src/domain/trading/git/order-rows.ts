// The order history, as people and agents read it.
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import type { OrderHistoryEntry } from '@corvask/uta-protocol/history.ts';
import type { WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { partFillOf } from './fills.ts';
import { toHistoryContract } from './history-rows.ts';
import { endingOf, newestOf, orderSide, statusOf, type OrderRecord, type RefusedChange } from './order-record.ts';

export const historyRow = (entry: OrderRecord | RefusedChange): OrderHistoryEntry =>
  'operation' in entry ? refusedRow(entry) : orderRow(entry);

/** An order in its newest state. */
function orderRow(sent: OrderRecord): OrderHistoryEntry {
  const { timestamp, commit, clientOrderId } = sent;
  const order = newestOf(sent);
  const { ref, origin, terms, result, endedIn } = order;
  const status = statusOf(order);
  const { filledQty, filledPrice } = { ...order.told, ...(status === 'unknown' && partFillOf(order)) };
  const wasEndedAtOnce = result?.action === 'placeOrder' || result?.action === 'closePosition';
  return {
    ...(ref.orderId && { orderId: ref.orderId }),
    ...(order !== sent && sent.ref.orderId && { firstOrderId: sent.ref.orderId }),
    timestamp,
    contract: toHistoryContract(origin?.contract),
    ...(origin?.side && { side: origin.side }),
    ...(terms
      ? orderTerms(terms.order)
      : { orderType: 'MKT', ...(origin?.closedQuantity && { quantity: origin.closedQuantity.toFixed() }) }),
    status,
    ...endingOf(order),
    ...(filledQty && { filledQty }),
    ...(filledPrice && { avgFillPrice: filledPrice }),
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

function orderTerms({ orderType, totalQuantity, lmtPrice, auxPrice, trailingPercent, tif }: Partial<WireOrder>) {
  return {
    ...(orderType && { orderType }),
    ...(isSetDecimal(totalQuantity) && { quantity: totalQuantity.toFixed() }),
    ...(isSetDecimal(lmtPrice) && { limitPrice: lmtPrice.toFixed() }),
    ...(isSetDecimal(auxPrice) && { stopPrice: auxPrice.toFixed() }),
    ...(isSetDecimal(trailingPercent) && { trailingPercent: trailingPercent.toFixed() }),
    ...(tif && { timeInForce: tif }),
  };
}
