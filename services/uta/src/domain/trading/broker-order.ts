// How the account reads what its broker tells about one order.
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import type { OpenOrder, Side } from '@corvask/uta-protocol/broker.ts';
import { decimalIfSet, isWorking, type AnyOpenOrder } from '@corvask/uta-protocol/holding.ts';
import type { ChangedAmounts } from '@corvask/uta-protocol/ledger.ts';
import { Decimal } from 'decimal.js';
import type { LedgerOrder } from './git/order-record.ts';

interface Fill {
  filledQty?: string;
  filledPrice?: string;
  coinFee?: string;
  filledAt?: number;
}

/** What an order has filled, as far as the broker says. */
export const fillOf = ({ order, avgFillPrice, coinFee, filledAt }: OpenOrder): Fill => ({
  ...(isSetDecimal(order.filledQuantity) && { filledQty: order.filledQuantity.toFixed() }),
  ...(avgFillPrice && { filledPrice: avgFillPrice }),
  ...(coinFee && { coinFee }),
  ...(filledAt && { filledAt }),
});

/**
 * What was changed of an order at the broker since the ledger had its terms. One that has met its price may be of another type, the limit of a trailing stop
 * moves by itself, and an exchange makes one that only reduces a position smaller with that.
 */
export function changedAmountsOf({ order, onlyReduces }: OpenOrder, terms: LedgerOrder | undefined): { changedTo?: ChangedAmounts } {
  if (terms?.order.orderType !== order.orderType) return {};
  const prices = order.orderType === 'TRAIL LIMIT' ? (['auxPrice'] as const) : (['lmtPrice', 'auxPrice'] as const);
  const amounts = (['totalQuantity', ...prices] as const).flatMap((name) => {
    const [before, now] = [terms.order[name], order[name]].map(decimalIfSet);
    const isFitted = onlyReduces && name === 'totalQuantity' && before?.gt(now ?? 0);
    return before && now?.gt(0) && !now.eq(before) && !isFitted ? [[name, now.toFixed()] as const] : [];
  });
  return amounts.length > 0 ? { changedTo: Object.fromEntries(amounts) } : {};
}

/** What an order has changed its holding by: of coins that were bought without the fee. */
export const arrivedQuantity = ({ order, coinFee = '0' }: AnyOpenOrder): Decimal =>
  decimalIfSet(order.filledQuantity)?.sub(coinFee) ?? new Decimal(0);

/** What it does, as far as the broker says. */
export function sideOf({ order }: OpenOrder): { side?: Side } {
  const side = order.action.toUpperCase();
  return side === 'BUY' || side === 'SELL' ? { side } : {};
}

/** The whole fill of an order that has ended. Some venues end an order first and tell its fill a moment later: nothing until then. */
export function finalFill(open: OpenOrder): (Fill & { filledQty: string }) | undefined {
  if (isWorking(open)) return undefined;
  const fill = fillOf(open);
  const { filledQty = '0', filledPrice } = fill;
  if (Number(filledQty) > 0) return filledPrice === undefined ? undefined : { ...fill, filledQty };
  return open.orderState.status === 'Filled' ? undefined : { filledQty: '0' };
}
