// Some brokers leave out of an order what it does, or at which price. That is as it was sent, and the ledger has it.
import { copyOrder } from '@corvask/ibkr/order.ts';
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import type { OpenOrder } from '@corvask/uta-protocol/broker.ts';
import type { LedgerOrder } from './git/order-record.ts';

const priceFields = ['lmtPrice', 'auxPrice', 'trailStopPrice', 'trailingPercent'] as const;

/** What neither of them tells stays unknown. */
export function withSentTerms(open: OpenOrder, sent: LedgerOrder | undefined): OpenOrder {
  const { action, orderType } = open.order;
  const lacksPrice =
    /^(?:STP|TRAIL|MIT|LIT)/.test(orderType) && !priceFields.some((name) => name !== 'lmtPrice' && isSetDecimal(open.order[name]));
  if (sent === undefined || (action !== '' && orderType !== '' && !lacksPrice)) return open;
  const order = Object.assign(copyOrder(open.order), { action: action || sent.order.action });
  // The prices are those of the type.
  if (orderType === '' || orderType === sent.order.orderType) {
    order.orderType = sent.order.orderType;
    for (const name of priceFields) if (!isSetDecimal(order[name]) && isSetDecimal(sent.order[name])) order[name] = sent.order[name];
  }
  return { ...open, order };
}
