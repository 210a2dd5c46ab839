import type { Order } from '@corvask/ibkr/order.ts';
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import { Decimal } from 'decimal.js';

export const SENTINEL_DECIMAL_FIELDS = [
  'totalQuantity',
  'cashQty',
  'lmtPrice',
  'auxPrice',
  'trailStopPrice',
  'trailingPercent',
  'filledQuantity',
] as const;
type DecimalField = (typeof SENTINEL_DECIMAL_FIELDS)[number];

/** An order as it leaves the ledger: decimals that were never set are left out. */
export type WireOrder = Omit<Order, DecimalField> & Partial<Pick<Order, DecimalField>>;

/** A shallow copy without the decimals that were never set: the form in which orders leave the ledger, and are put into words. */
export function toWire<O extends Partial<Order>>(order: O): Omit<O, DecimalField> & Partial<Pick<O, DecimalField & keyof O>> {
  const wire = { ...order };
  for (const field of SENTINEL_DECIMAL_FIELDS) {
    if (Decimal.isDecimal(wire[field]) && !isSetDecimal(wire[field])) delete wire[field];
  }
  return wire;
}
