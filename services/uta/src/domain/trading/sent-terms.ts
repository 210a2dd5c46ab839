// Some brokers leave out of an order what it does, or at which price, and tell nothing more of one that has ended. The ledger has it.
import { copyOrder } from '@corvask/ibkr/order.ts';
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import type { OpenOrder } from '@corvask/uta-protocol/broker.ts';
import { decimalIfSet, isWorking, waitsForTrigger } from '@corvask/uta-protocol/holding.ts';
import type { OperationStatus } from '@corvask/uta-protocol/ledger.ts';
import type { LedgerOrder, OrderRecord } from './git/order-record.ts';

const priceFields = ['lmtPrice', 'auxPrice', 'trailStopPrice', 'trailingPercent'] as const;

/** What neither of them tells stays unknown. */
export function withSentTerms(open: OpenOrder, sent: LedgerOrder | undefined): OpenOrder {
  const { action, orderType } = open.order;
  const lacksPrice = waitsForTrigger(orderType) && !priceFields.some((name) => name !== 'lmtPrice' && isSetDecimal(open.order[name]));
  if (sent === undefined || (action !== '' && orderType !== '' && !lacksPrice)) return open;
  if (action === '' && orderType === '' && !isWorking(open)) {
    const { filledQuantity, totalQuantity } = open.order;
    const quantities = { filledQuantity, ...(isSetDecimal(totalQuantity) && { totalQuantity }) };
    return { ...open, order: Object.assign(copyOrder(sent.order), quantities) };
  }
  const order = Object.assign(copyOrder(open.order), { action: action || sent.order.action });
  // The prices are those of the type.
  if (orderType === '' || orderType === sent.order.orderType) {
    order.orderType = sent.order.orderType;
    for (const name of priceFields) if (!isSetDecimal(order[name]) && isSetDecimal(sent.order[name])) order[name] = sent.order[name];
  }
  return { ...open, order };
}

const statusByOutcome: Partial<Record<OperationStatus, string>> = { filled: 'Filled', cancelled: 'Cancelled', rejected: 'Inactive' };

/** An order that has ended, as the ledger knows it. */
export function endedOrderOf({ ref: { orderId }, terms, result, told }: OrderRecord): OpenOrder | undefined {
  const status = result && statusByOutcome[result.status];
  if (terms === undefined || status === undefined) return undefined;
  const filledQuantity = decimalIfSet(told?.filledQty);
  const order = copyOrder({ ...terms.order, ...(filledQuantity && { filledQuantity }) });
  return { orderId, contract: terms.contract, order, orderState: { status } };
}
