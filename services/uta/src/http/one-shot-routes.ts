import { errorMessage } from '@corvask/base/error-code.ts';
import { Decimal } from 'decimal.js';
import { Hono, type Context } from 'hono';
import * as z from 'zod';
import { HttpError, readJson } from '#src/core/http-error.ts';
import { copyOrder } from '@corvask/ibkr/order.ts';
import { decimalIfSet } from '@corvask/uta-protocol/holding.ts';
import type { PushResult } from '@corvask/uta-protocol/ledger.ts';
import { clientOrderIdSchema, closeAtOnceSchema } from '@corvask/uta-protocol/order-params.ts';
import { VALID_UNTIL_HEADER, validUntil } from '@corvask/uta-protocol/venue-writes.ts';
import { jsonFormOf } from '../domain/trading/git/commit-record.ts';
import { closeAtOnce, executeOneShotOrder, type OneShotOutcome } from '../domain/trading/one-shot-order.ts';
import { answer } from './json-exchange.ts';
import { accountOf, assertEndsAsRead, assertInTime, type UTARouteContext } from './route-context.ts';

const text = z.string().min(1);
/** What the owner has read of the positions that his order ends, and of the cover of what it writes. */
const endedPositionsText = z.string().exactOptional();
const message = z.string().min(1, 'Commit message is required');
/** What an order is for and at which prices: a change names those that become others. */
const amounts = {
  totalQuantity: text.exactOptional(),
  lmtPrice: text.exactOptional(),
  auxPrice: text.exactOptional(),
  trailStopPrice: text.exactOptional(),
  trailingPercent: text.exactOptional(),
};

export const placeOrderSchema = z
  .object({
    nerithId: text,
    symbol: z.string().exactOptional(),
    action: z.enum(['BUY', 'SELL']),
    orderType: text,
    ...amounts,
    cashQty: text.exactOptional(),
    tif: z.string().exactOptional(),
    goodTillDate: z.string().exactOptional(),
    outsideRth: z.boolean().exactOptional(),
    parentId: z.string().exactOptional(),
    ocaGroup: z.string().exactOptional(),
    takeProfit: z.object({ price: text }).exactOptional(),
    stopLoss: z.object({ price: text, limitPrice: text.exactOptional() }).exactOptional(),
    subAccountId: z.string().exactOptional(),
    clientOrderId: clientOrderIdSchema.exactOptional(),
    /** The orders that make way for a purchase. */
    cancelFirst: z.array(text).exactOptional(),
    endedPositionsText,
    message,
  })
  .refine(
    ({ totalQuantity, cashQty }) => totalQuantity !== undefined || cashQty !== undefined,
    'Either totalQuantity or cashQty is required',
  );

export const closePositionSchema = z.object({
  nerithId: text,
  symbol: z.string().exactOptional(),
  qty: text.exactOptional(),
  subAccountId: z.string().exactOptional(),
  ...closeAtOnceSchema.pick({ cancelFirst: true, reduceFirst: true, clientOrderId: true }).shape,
  endedPositionsText,
  message,
});

export const modifyOrderSchema = z.object({ orderId: text, ...amounts, takeProfit: text.exactOptional(), endedPositionsText, message });

export const cancelOrderSchema = z.object({ orderId: text, message });

const PHASE_STATUS = { stage: 400, commit: 400, push: 500 } as const;

/** The owner's own orders: staged, committed and sent in one request. */
export function oneShotRoutes(context: UTARouteContext) {
  return new Hono()
    .post('/uta/:id/wallet/place-order', async (c) => {
      const account = accountOf(context, c, 'UTA not found');
      const request = await readOrderRequest(c, placeOrderSchema);
      const { message: commitMessage, clientOrderId, endedPositionsText: read, cancelFirst = [], ...order } = request;
      const { nerithId, action, totalQuantity } = order;
      const assertAsRead = async () => {
        const terms = jsonFormOf(copyOrder({ action, totalQuantity: decimalIfSet(totalQuantity) ?? new Decimal(0) }));
        const placement = { action: 'placeOrder', contract: account.identity.resolve(nerithId), order: terms } as const;
        await assertEndsAsRead(account, [placement], read);
        assertInTime(c);
      };
      const asRead = { wasRead: true, clientOrderId };
      const stage = () => account.stagePlaceOrder(order, asRead);
      const readOrdersMakingWay = () => account.ordersMakingWay(cancelFirst, order);
      const prepareWayOut = () => account.prepareWayOut(order, clientOrderId, read);
      const options = { nerithId, clientOrderId, readOrdersMakingWay, assertAsRead, prepareWayOut, until: approvalValidUntil(c) };
      return outcomeAnswer(await executeOneShotOrder(account, commitMessage, stage, options));
    })
    .post('/uta/:id/wallet/close-position', async (c) => {
      const account = accountOf(context, c, 'UTA not found');
      const { message: commitMessage, endedPositionsText: read, ...close } = await readOrderRequest(c, closePositionSchema);
      const assertAsRead = async () => {
        const quantity = close.qty === undefined ? {} : { quantity: close.qty };
        const closing = { action: 'closePosition', contract: account.identity.resolve(close.nerithId), ...quantity } as const;
        await assertEndsAsRead(account, [closing], read);
      };
      return outcomeAnswer(await closeAtOnce(account, commitMessage, close, approvalValidUntil(c), assertAsRead));
    })
    .post('/uta/:id/wallet/modify-order', async (c) => {
      const account = accountOf(context, c, 'UTA not found');
      const { message: commitMessage, endedPositionsText: read, ...change } = await readOrderRequest(c, modifyOrderSchema);
      const { orderId, ...changes } = change;
      await assertEndsAsRead(account, [{ action: 'modifyOrder', orderId, changes }], read);
      return answerPush(account.changeAtOnce(change, commitMessage, approvalValidUntil(c)));
    })
    .post('/uta/:id/wallet/cancel-order', async (c) => {
      const account = accountOf(context, c, 'UTA not found');
      const { orderId, message: commitMessage } = await readOrderRequest(c, cancelOrderSchema);
      return answerPush(account.cancelAtOnce({ orderId }, commitMessage));
    });
}

async function answerPush(sending: Promise<PushResult>): Promise<Response> {
  try {
    return answer(await sending);
  } catch (error) {
    throw new HttpError(500, errorMessage(error), { phase: 'push' });
  }
}

/** When the owner's approval ends: a minute from now where the request doesn't say. */
const approvalValidUntil = (c: Context): number => validUntil(c.req.header(VALID_UNTIL_HEADER), Date.now());

function outcomeAnswer(outcome: OneShotOutcome): Response {
  if (!outcome.ok) throw new HttpError(PHASE_STATUS[outcome.phase], outcome.error, { phase: outcome.phase });
  return answer(outcome.result);
}

async function readOrderRequest<T>(c: Context, schema: z.ZodType<T>): Promise<T> {
  const phase = 'validate';
  const body: unknown = await readJson(c).catch((error: unknown) => {
    throw new HttpError(400, String(error), { phase });
  });
  const order = schema.safeParse(body);
  if (!order.success) throw new HttpError(400, z.prettifyError(order.error), { phase });
  return order.data;
}
