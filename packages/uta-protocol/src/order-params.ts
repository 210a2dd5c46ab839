// What callers may ask of an account's orders.
import * as z from 'zod';

const text = z.string().nullish();
/** Decimal text or a number; an empty text mostly counts as absent. */
const amount = z.union([z.string(), z.number()]).nullish();
const price = z.union([z.string().min(1), z.number()]);

export const placeOrderSchema = z.object({
  nerithId: z.string(),
  /** Means nothing to the service: an order is shown, and checked, under the symbol that its broker gives. */
  symbol: text,
  action: z.enum(['BUY', 'SELL']),
  orderType: z.string().min(1),
  totalQuantity: amount,
  cashQty: amount,
  lmtPrice: amount,
  auxPrice: amount,
  trailStopPrice: amount,
  trailingPercent: amount,
  tif: text,
  goodTillDate: text,
  outsideRth: z.boolean().nullish(),
  parentId: text,
  ocaGroup: text,
  takeProfit: z.object({ price }).nullish(),
  stopLoss: z.object({ price, limitPrice: amount }).nullish(),
  subAccountId: text,
});
export type PlaceOrderParams = z.input<typeof placeOrderSchema>;

export const modifyOrderSchema = placeOrderSchema
  .pick({ totalQuantity: true, lmtPrice: true, auxPrice: true, trailStopPrice: true, trailingPercent: true, tif: true, goodTillDate: true })
  .extend({ orderId: z.string().min(1), orderType: text, takeProfit: amount });
export type ModifyOrderParams = z.input<typeof modifyOrderSchema>;

export const closePositionSchema = placeOrderSchema.pick({ nerithId: true, symbol: true, subAccountId: true }).extend({ qty: amount });
export type ClosePositionParams = z.input<typeof closePositionSchema>;

/** 32 hexadecimal digits, made where the owner reads the order. */
export const clientOrderIdSchema = z.string().regex(/^[\da-f]{32}$/, 'clientOrderId must be 32 hexadecimal digits');

/**
 * The owner's own way out of a position: `cancelFirst` are the orders that would outlive it, or that hold its quantity. When there are others by
 * now, nothing is sent. Without a list nothing is cancelled, whatever waits. `reduceFirst` are those that go on to guard what is left of a
 * position, for no more than that.
 */
export const closeAtOnceSchema = closePositionSchema.extend({
  cancelFirst: z.array(z.string().min(1)).exactOptional(),
  reduceFirst: z.array(z.object({ orderId: z.string().min(1), totalQuantity: z.string().min(1) })).exactOptional(),
  clientOrderId: clientOrderIdSchema.exactOptional(),
});
export type CloseAtOnceParams = z.input<typeof closeAtOnceSchema>;

export const cancelOrderSchema = z.object({ orderId: z.string().min(1) });
export type CancelOrderParams = z.input<typeof cancelOrderSchema>;
