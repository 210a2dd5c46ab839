import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import { type WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { wireOrderOf, SENTINEL_DECIMAL_FIELDS } from '@corvask/uta-protocol/wire-order.ts';
import type { Decimal } from 'decimal.js';

type DecimalField = (typeof SENTINEL_DECIMAL_FIELDS)[number];

export const OrderHelper = {
  toWire: wireOrderOf,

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
