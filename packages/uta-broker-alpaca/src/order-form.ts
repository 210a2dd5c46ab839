// Orders as Alpaca takes them, and as it tells of them.
import { filledMembers } from '@corvask/base/filled-members.ts';
import { ownValue } from '@corvask/base/is-record.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import type { OpenOrder, OrderChanges, Tpsl, OrderAbility } from '@corvask/uta-protocol/broker.ts';
import { isWorking } from '@corvask/uta-protocol/holding.ts';
import { abilityProblem, withChanges, changeProblem } from '@corvask/uta-protocol/order-abilities.ts';
import { orderProblem, readResult, refuse, type AcceptedResult } from '@corvask/uta-protocol/order-sending.ts';
import { parsePlainDecimal } from '@corvask/uta-protocol/plain-decimal.ts';
import type { trading } from '@alpacahq/alpaca-trade-api/rest';
import type { Decimal } from 'decimal.js';
import { contractOf, stepsOf, symbolWithSlash, type Asset } from './instruments.ts';

const orderTypes = { MKT: 'market', LMT: 'limit', STP: 'stop', 'STP LMT': 'stop_limit', TRAIL: 'trailing_stop' } as const;
const timesInForce = { DAY: 'day', GTC: 'gtc', IOC: 'ioc', FOK: 'fok' } as const;

const forShares = { secTypes: ['STK'], amounts: ['quantity'] } as const;
const forCoins = { secTypes: ['CRYPTO'], amounts: ['quantity'] } as const;

export const orderAbilities: readonly OrderAbility[] = [
  { ...forShares, inWhole: true, orderTypes: Object.keys(orderTypes), trails: ['auxPrice', 'trailingPercent'], forces: ['DAY', 'GTC'] },
  { ...forShares, inWhole: true, orderTypes: ['MKT', 'LMT'], forces: ['IOC', 'FOK'] },
  // Parts of a share are traded during one day only.
  { ...forShares, orderTypes: ['MKT', 'LMT', 'STP', 'STP LMT'], forces: ['DAY'] },
  { ...forShares, orderTypes: ['MKT'], amounts: ['cash'], forces: ['DAY'] },
  { ...forShares, orderTypes: ['LMT'], forces: ['DAY'], outsideHours: true },
  { ...forShares, inWhole: true, orderTypes: ['LMT'], forces: ['GTC'], outsideHours: true },
  // The exits end when their order would, and "DAY" would leave the position alone overnight.
  { ...forShares, inWhole: true, orderTypes: ['MKT', 'LMT'], forces: ['GTC'], exits: ['takeProfit', 'stopLoss', 'stopLossLimit'] },
  { ...forCoins, orderTypes: ['MKT', 'LMT'], forces: ['GTC', 'IOC'] },
  { ...forCoins, orderTypes: ['STP LMT'], forces: ['GTC'] },
  { ...forCoins, orderTypes: ['MKT'], amounts: ['cash'], forces: ['GTC', 'IOC'] },
];

const amountText = (amount: Decimal): string | undefined => (isSetDecimal(amount) ? amount.toFixed() : undefined);

export function orderRequest(asset: Asset, order: Order, tpsl: Tpsl = {}): trading.CreateOrderRequest {
  const { orderType, lmtPrice, auxPrice, trailingPercent, totalQuantity, cashQty, outsideRth } = order;
  const { takeProfit, stopLoss } = tpsl;
  const problem =
    abilityProblem(orderAbilities, { contract: contractOf(asset.symbol), order, tpsl }) ?? orderProblem(order, tpsl, stepsOf(asset));
  if (problem !== undefined) refuse(problem);
  const hasExits = takeProfit !== undefined || stopLoss !== undefined;
  return filledMembers({
    symbol: asset.symbol,
    side: order.action === 'BUY' ? ('buy' as const) : ('sell' as const),
    type: ownValue(orderTypes, orderType),
    timeInForce: ownValue(timesInForce, order.tif || 'DAY'),
    qty: amountText(totalQuantity),
    notional: amountText(cashQty),
    limitPrice: amountText(lmtPrice),
    stopPrice: orderType === 'TRAIL' ? undefined : amountText(auxPrice),
    trailPrice: orderType === 'TRAIL' ? amountText(auxPrice) : undefined,
    trailPercent: amountText(trailingPercent),
    extendedHours: outsideRth || undefined,
    orderClass: hasExits ? (takeProfit && stopLoss ? ('bracket' as const) : ('oto' as const)) : undefined,
    takeProfit: takeProfit && { limitPrice: takeProfit.price },
    stopLoss: stopLoss && filledMembers({ stopPrice: stopLoss.price, limitPrice: stopLoss.limitPrice }),
  }) as trading.CreateOrderRequest;
}

type AlpacaOrder = trading.Order | trading.OrderLeg;

const decimalOf = (value: string | null | undefined): Decimal | undefined => (value ? parsePlainDecimal(value) : undefined);

const endedStatusNames: Record<string, string> = {
  filled: 'Filled',
  canceled: 'Cancelled',
  expired: 'Cancelled',
  replaced: 'Cancelled',
  rejected: 'Inactive',
};

/** Whether another order has taken its place. One that a split or a dividend has changed reads as replaced, too, and goes on. */
export const isReplaced = ({ status, replacedBy }: AlpacaOrder): boolean => status === 'replaced' && Boolean(replacedBy);

const statusOf = (order: AlpacaOrder): string =>
  order.status === 'replaced' && !isReplaced(order) ? 'Submitted' : (ownValue(endedStatusNames, order.status ?? '') ?? 'Submitted');

export function openOrderOf(alpacaOrder: AlpacaOrder): OpenOrder {
  const { id = '', symbol = '', assetClass, type, side, timeInForce, extendedHours } = alpacaOrder;
  const filled = decimalOf(alpacaOrder.filledQty);
  const average = decimalOf(alpacaOrder.filledAvgPrice);
  const orderType = Object.keys(orderTypes).find((name) => ownValue(orderTypes, name) === type) ?? type;
  const amounts = {
    totalQuantity: decimalOf(alpacaOrder.qty),
    cashQty: decimalOf(alpacaOrder.notional),
    lmtPrice: decimalOf(alpacaOrder.limitPrice),
    auxPrice: decimalOf(orderType === 'TRAIL' ? alpacaOrder.trailPrice : alpacaOrder.stopPrice),
    trailingPercent: decimalOf(alpacaOrder.trailPercent),
    filledQuantity: filled?.gt(0) ? filled : undefined,
  };
  const status = statusOf(alpacaOrder);
  const isHeld = alpacaOrder.status === 'held';
  return {
    contract: contractOf(symbolWithSlash(symbol, assetClass)),
    order: copyOrder({
      action: side === 'sell' ? 'SELL' : side === 'buy' ? 'BUY' : '',
      orderType,
      tif: timeInForce.toUpperCase(),
      outsideRth: extendedHours === true,
      ...filledMembers(amounts),
    }),
    orderState: { status },
    orderId: id,
    ...(filled?.gt(0) && average && { avgFillPrice: average.toFixed() }),
    ...(alpacaOrder.filledAt && { filledAt: alpacaOrder.filledAt.getTime() }),
    ...(isHeld && { endsWithPosition: true }),
    // The others that belong to it would stay as large as they are.
    ...(alpacaOrder.orderClass && alpacaOrder.orderClass !== 'simple' && { keepsQuantity: true }),
    ...(!isHeld && isWorking({ orderState: { status } }) && { refusesOtherSide: true, ...(side === 'sell' && { reservesPosition: true }) }),
  };
}

/** Nothing when the answer names no order. */
export function resultOf(alpacaOrder: trading.Order | null | undefined): AcceptedResult | undefined {
  if (!alpacaOrder?.id) return undefined;
  const legs = (alpacaOrder.legs ?? []).flatMap(({ id, type }) =>
    id ? [{ orderId: id, kind: type === 'limit' ? 'takeProfit' : 'stopLoss' }] : [],
  );
  return { ...readResult(openOrderOf(alpacaOrder)), ...(legs.length > 0 && { legs }) };
}

/** What is to be asked for. Refuses what Alpaca doesn't change in an order that waits. */
export function changeRequest(asset: Asset, alpacaOrder: trading.Order, changes: OrderChanges): trading.PatchOrderRequest {
  const { contract, order, keepsQuantity } = openOrderOf(alpacaOrder);
  const isTrailing = order.orderType === 'TRAIL';
  const allowed = new Set(['totalQuantity', 'tif']);
  if (order.orderType.endsWith('LMT')) allowed.add('lmtPrice');
  if (order.orderType.startsWith('STP') || (isTrailing && isSetDecimal(order.auxPrice))) allowed.add('auxPrice');
  if (isTrailing && isSetDecimal(order.trailingPercent)) allowed.add('trailingPercent');
  for (const [name, value] of Object.entries(changes)) {
    if (value === undefined || allowed.has(name) || String(value) === String(order[name as keyof Order])) continue;
    refuse(`The ${name} of this order cannot be changed: cancel it and place another`);
  }
  const changedTo = withChanges(order, changes);
  const changesQuantity = !changedTo.totalQuantity.eq(order.totalQuantity);
  if (keepsQuantity && changesQuantity) {
    refuse('The quantity of an order with exits cannot be changed: cancel it and place another');
  }
  if (changesQuantity && ![order, changedTo].every(({ totalQuantity }) => totalQuantity.isInteger())) {
    refuse('Alpaca changes only whole quantities, into whole ones: cancel the order and place another');
  }
  // Alpaca's documents do not say whether the quantity of the new order would hold what the old one has filled.
  if (isSetDecimal(order.filledQuantity)) {
    refuse(`The order has filled ${order.filledQuantity.toFixed()} already: cancel it and place another for the rest`);
  }
  const problem = changeProblem(orderAbilities, { contract, order }, changes) ?? orderProblem(changedTo, undefined, stepsOf(asset));
  if (problem !== undefined) refuse(problem);
  return filledMembers({
    qty: changesQuantity ? amountText(changedTo.totalQuantity) : undefined,
    timeInForce: changedTo.tif === order.tif ? undefined : ownValue(timesInForce, changedTo.tif),
    limitPrice: amountText(changedTo.lmtPrice),
    stopPrice: isTrailing ? undefined : amountText(changedTo.auxPrice),
    trail: isTrailing ? (amountText(changedTo.trailingPercent) ?? amountText(changedTo.auxPrice)) : undefined,
  });
}
