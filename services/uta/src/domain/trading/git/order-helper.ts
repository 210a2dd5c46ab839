import type { Order } from '@corvask/ibkr/order.ts';
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import { SENTINEL_DECIMAL_FIELDS, type WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { Decimal } from 'decimal.js';

type DecimalField = (typeof SENTINEL_DECIMAL_FIELDS)[number];

export const OrderHelper = {
  /** A shallow copy without the decimals that were never set: the form in which orders leave the ledger. */
  toWire<O extends Partial<Order>>(order: O): Omit<O, DecimalField> & Partial<Pick<O, DecimalField & keyof O>> {
    const wire = { ...order };
    for (const field of SENTINEL_DECIMAL_FIELDS) {
      if (Decimal.isDecimal(wire[field]) && !isSetDecimal(wire[field])) delete wire[field];
    }
    return wire;
  },

  /** What an order says; whatever was never set is absent. */
  read(order: Partial<WireOrder>) {
    const { action, orderType } = order;
    const decimals: Partial<Record<DecimalField, Decimal>> = {};
    for (const field of SENTINEL_DECIMAL_FIELDS) {
      const value = order[field];
      if (isSetDecimal(value)) decimals[field] = value;
    }
    return {
      action,
      orderType,
      ...decimals,
      ...(order.tif && { tif: order.tif }),
      ...(order.outsideRth && { outsideRth: true }),
      ...(order.parentId && { parentId: order.parentId }),
      ...(order.ocaGroup && { ocaGroup: order.ocaGroup }),
      ...(order.goodTillDate && { goodTillDate: order.goodTillDate }),
    };
  },
};
