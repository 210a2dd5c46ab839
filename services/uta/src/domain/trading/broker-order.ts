// How the account reads what its broker tells about one order.
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import type { OpenOrder, Side } from '@corvask/uta-protocol/broker.ts';
import { decimalIfSet, isWorking, type AnyOpenOrder } from '@corvask/uta-protocol/holding.ts';
import { Decimal } from 'decimal.js';

interface Fill {
  filledQty?: string;
  filledPrice?: string;
  coinFee?: string;
}

/** What an order has filled, as far as the broker says. */
export const fillOf = ({ order, avgFillPrice, coinFee }: OpenOrder): Fill => ({
  ...(isSetDecimal(order.filledQuantity) && { filledQty: order.filledQuantity.toFixed() }),
  ...(avgFillPrice && { filledPrice: avgFillPrice }),
  ...(coinFee && { coinFee }),
});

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
