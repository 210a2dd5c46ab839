// What callers ask for, turned into orders. Nothing weak gets past here: the owner approves what is staged.
import { copyOrder, Order } from '@corvask/ibkr/order.ts';
import type { IBroker, OpenOrder, OrderChanges, Tpsl } from '@corvask/uta-protocol/broker.ts';
import {
  abilityProblem,
  withChanges,
  changeProblem,
  fieldProblem,
  stagedTimeInForce,
  type RequestedOrder,
} from '@corvask/uta-protocol/order-abilities.ts';
import { placeOrderSchema, modifyOrderSchema, closePositionSchema, cancelOrderSchema } from '@corvask/uta-protocol/order-params.ts';
import { parsePlainDecimal } from '@corvask/uta-protocol/plain-decimal.ts';
import type { Decimal } from 'decimal.js';
import * as z from 'zod';
import type { LedgerOrder } from './git/order-record.ts';

type Amounts = Partial<
  Record<'totalQuantity' | 'cashQty' | 'lmtPrice' | 'auxPrice' | 'trailStopPrice' | 'trailingPercent', string | number | null | undefined>
>;

export function readPlaceOrder(input: unknown) {
  const params = parseParams('placeOrder', placeOrderSchema, input);
  const { nerithId, subAccountId, action, orderType, tif, goodTillDate, outsideRth, parentId, ocaGroup } = params;
  const refuse = (problem: string): never => {
    throw new Error(`placeOrder (${orderType}): ${problem}`);
  };
  const amounts = readAmounts(params, refuse);
  const problem = validatePlaceOrderParams(orderType, amounts);
  if (problem !== undefined) refuse(problem);
  if (parentId && !/^\d{1,15}$/.test(parentId)) refuse('parentId must be a whole number.');
  const order = Object.assign(new Order(), amounts, {
    action,
    orderType,
    tif: tif || 'DAY',
    goodTillDate: goodTillDate ?? '',
    outsideRth: outsideRth === true,
    parentId: Number(parentId ?? 0),
    ocaGroup: ocaGroup ?? '',
  });
  const tpsl = readExits(params);
  const useless = fieldProblem(order, tpsl);
  if (useless !== undefined) refuse(useless);
  return { nerithId, subAccountId, namesTimeInForce: Boolean(tif), order, ...(tpsl && { tpsl }) };
}

type Abilities = Pick<IBroker, 'orderAbilities' | 'getCapabilities'>;

/** The order as the broker will carry it out, which is what the owner reads. Refuses what the broker cannot do. */
export function orderToStage(
  broker: Abilities,
  { contract, order, tpsl }: RequestedOrder & Pick<OpenOrder, 'contract'>,
  keepsTimeInForce = false,
): Order {
  const abilities = broker.orderAbilities?.(contract);
  if (abilities === undefined) {
    const { supportedOrderTypes: types } = broker.getCapabilities();
    if (!types.includes(order.orderType)) throw new Error(`placeOrder (${order.orderType}): this account takes only ${types.join(', ')}.`);
    return order;
  }
  const endsAtOnce = order.orderType === 'MKT' && tpsl === undefined; // then the time in force says nothing
  const tif = keepsTimeInForce && !endsAtOnce ? order.tif : stagedTimeInForce(abilities, { contract, order, tpsl });
  const staged = withChanges(order, { tif });
  const problem = abilityProblem(abilities, { contract, order: staged, tpsl });
  if (problem !== undefined) throw new Error(`placeOrder (${order.orderType}): ${problem}`);
  return staged;
}

/** `waiting` is the order to be changed, as far as the ledger knows it. */
export function assertChangeable(broker: Abilities, waiting: LedgerOrder | undefined, changes: OrderChanges): void {
  const problem =
    waiting && changeProblem(broker.orderAbilities?.(waiting.contract), { ...waiting, order: copyOrder(waiting.order) }, changes);
  if (problem !== undefined) refuseChange(problem);
}

export function readModifyOrder(input: unknown): { orderId: string; changes: OrderChanges } {
  const params = parseParams('modifyOrder', modifyOrderSchema, input);
  const { orderId, orderType, tif, goodTillDate, totalQuantity, takeProfit } = params;
  if (isEmpty(totalQuantity)) refuseChange('totalQuantity must be greater than 0.');
  const amounts = readAmounts(params, refuseChange);
  const changes = {
    ...amounts,
    ...(isGiven(takeProfit) && { takeProfit: decimalText(takeProfit) }),
    ...(orderType && { orderType }),
    ...(tif && { tif }),
    ...(goodTillDate && { goodTillDate }),
  };
  return { orderId, changes };
}

function refuseChange(problem: string): never {
  throw new Error(`modifyOrder: ${problem}`);
}

export function readClosePosition(input: unknown) {
  const { nerithId, subAccountId, qty } = parseParams('closePosition', closePositionSchema, input);
  if (qty === undefined) return { nerithId, subAccountId };
  let quantity: Decimal | undefined;
  try {
    if (!isEmpty(qty)) quantity = parsePlainDecimal(qty);
  } catch {
    // Refused below.
  }
  if (!quantity?.gt(0)) throw new Error('closePosition: qty must be a positive finite number.');
  return { nerithId, subAccountId, quantity };
}

export const readCancelOrder = (input: unknown): { orderId: string } => parseParams('cancelOrder', cancelOrderSchema, input);

function parseParams<T>(name: string, schema: z.ZodType<T>, input: unknown): T {
  const params = schema.safeParse(input);
  if (!params.success) throw new Error(`${name}: ${z.prettifyError(params.error)}`);
  return params.data;
}

/** Where no quantity means all, an empty one must not: it is what is left of a number that went wrong on its way. */
const isEmpty = (value: string | number | null | undefined): value is '' | null => value === null || value === '';

const isGiven = (value: string | number | null | undefined): value is string | number => value !== undefined && !isEmpty(value);

/** Prices may be 0 or below, quantities may not. */
function readAmounts(params: Amounts, refuse: (problem: string) => void) {
  const amounts: Partial<Record<keyof Amounts, Decimal>> = {};
  for (const field of ['totalQuantity', 'cashQty', 'lmtPrice', 'auxPrice', 'trailStopPrice', 'trailingPercent'] as const) {
    const value = params[field];
    if (isGiven(value)) amounts[field] = parsePlainDecimal(value);
  }
  for (const field of ['totalQuantity', 'cashQty'] as const) {
    if (amounts[field]?.lte(0)) refuse(`${field} must be greater than 0.`);
  }
  return amounts;
}

/** The first rule that an order of this type breaks. Unknown types only need a quantity. */
function validatePlaceOrderParams(orderType: string, given: Partial<Record<keyof Amounts, Decimal>>): string | undefined {
  const { totalQuantity, cashQty, lmtPrice, auxPrice, trailingPercent } = given;
  if (totalQuantity && cashQty) return 'totalQuantity and cashQty are mutually exclusive — provide exactly one.';
  if (orderType === 'MKT') return totalQuantity || cashQty ? undefined : 'requires totalQuantity (shares) or cashQty (notional).';
  if (cashQty) return 'cashQty (notional) is only supported for MKT orders — use totalQuantity.';
  if (!totalQuantity) return 'requires totalQuantity.';
  if ((orderType === 'STP' || orderType === 'STP LMT') && !auxPrice) return 'requires auxPrice (stop trigger price).';
  if (orderType === 'TRAIL' || orderType === 'TRAIL LIMIT') {
    if (auxPrice && trailingPercent) return 'auxPrice and trailingPercent are mutually exclusive — provide exactly one.';
    if (!auxPrice && !trailingPercent) return 'requires auxPrice (trailing offset) or trailingPercent.';
  }
  return ['LMT', 'STP LMT', 'TRAIL LIMIT'].includes(orderType) && !lmtPrice ? 'requires lmtPrice.' : undefined;
}

const decimalText = (value: string | number): string => parsePlainDecimal(value).toFixed();

function readExits({ takeProfit, stopLoss }: z.output<typeof placeOrderSchema>): Tpsl | undefined {
  if (!takeProfit && !stopLoss) return undefined;
  return {
    ...(takeProfit && { takeProfit: { price: decimalText(takeProfit.price) } }),
    ...(stopLoss && {
      stopLoss: {
        price: decimalText(stopLoss.price),
        ...(isGiven(stopLoss.limitPrice) && { limitPrice: decimalText(stopLoss.limitPrice) }),
      },
    }),
  };
}
