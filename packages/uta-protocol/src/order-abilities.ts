// What a broker engine carries out. The owner approves an order as he reads it, so whatever no row of its engine's table holds is
// refused: first when it is staged, and by the engine once more right before it is sent.
import type { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import { Decimal } from 'decimal.js';
import type { OrderAbility, OrderChanges, Tpsl } from './broker.ts';
import { decimalIfSet, endingSide, type Amount, type AnyOpenOrder, type PositionSize } from './holding.ts';
import type { JsonForm } from './json-form.ts';

export interface RequestedOrder {
  /** Its kind may be empty: then it is not known yet, and every row counts. */
  contract: Pick<Contract, 'secType'>;
  order: Order;
  tpsl?: Tpsl | undefined;
}

type PriceField = 'lmtPrice' | 'auxPrice' | 'trailStopPrice' | 'trailingPercent';
export const priceFieldsByType: ReadonlyMap<string, readonly PriceField[]> = new Map([
  ['MKT', []],
  ['LMT', ['lmtPrice']],
  ['STP', ['auxPrice']],
  ['STP LMT', ['auxPrice', 'lmtPrice']],
  ['MIT', ['auxPrice']],
  ['LIT', ['auxPrice', 'lmtPrice']],
  ['TRAIL', ['auxPrice', 'trailingPercent', 'trailStopPrice']],
  ['TRAIL LIMIT', ['auxPrice', 'trailingPercent', 'trailStopPrice', 'lmtPrice']],
]);

export interface OrderWithPrices {
  action: string;
  orderType: string;
  lmtPrice?: Amount;
  auxPrice?: Amount;
}

/** Exits that would end the position the moment it is there. `entry` is the price at which the order is carried out. */
export function exitProblem(
  { action, orderType, lmtPrice, auxPrice }: OrderWithPrices,
  tpsl: Tpsl,
  entry = decimalIfSet({ LMT: lmtPrice, 'STP LMT': lmtPrice, STP: auxPrice }[orderType]),
): string | undefined {
  const buys = action === 'BUY';
  const [profit, loss] = [tpsl.takeProfit, tpsl.stopLoss].map((exit) => exit && new Decimal(exit.price));
  for (const [name, price, isAbove] of [['stop loss', loss, !buys] as const, ['take profit', profit, buys] as const]) {
    if (!price || !entry || (isAbove ? price.gt(entry) : price.lt(entry))) continue;
    const deed = buys ? 'sell at once what was bought' : 'buy back at once what was sold';
    return `a ${name} at ${price.toFixed()} would ${deed} at ${entry.toFixed()}: it belongs ${isAbove ? 'above' : 'below'} that price.`;
  }
  if (!profit || !loss || (buys ? profit.gt(loss) : profit.lt(loss))) return undefined;
  return `the take profit belongs ${buys ? 'above' : 'below'} the stop loss.`;
}

/**
 * What an order of this type has no use for: a broker would leave it out, and buy at any price where a limit was approved. Then what
 * contradicts itself.
 */
export function fieldProblem(order: Order, tpsl: Tpsl = {}): string | undefined {
  const { orderType, tif, goodTillDate, ...amounts } = order;
  const priceFields = priceFieldsByType.get(orderType);
  const isUseless = (name: PriceField) => priceFields?.includes(name) === false && isSetDecimal(amounts[name]);
  if (isUseless('lmtPrice')) return `an order of type ${orderType} has no limit price (lmtPrice).`;
  if (isUseless('auxPrice')) return `an order of type ${orderType} has no stop price (auxPrice).`;
  if (isUseless('trailingPercent') || isUseless('trailStopPrice')) {
    return `an order of type ${orderType} does not trail (trailingPercent, trailStopPrice).`;
  }
  if (goodTillDate !== '' && tif !== 'GTD') return 'only an order with the time in force "GTD" ends at a goodTillDate.';
  if (goodTillDate === '' && tif === 'GTD') return 'the time in force "GTD" requires a goodTillDate.';
  return exitProblem(order, tpsl);
}

/** One side of an order that a row of the table has to allow. */
interface OrderAspect {
  name: string;
  requestedValues: readonly string[];
  supportedValues: (row: OrderAbility) => readonly string[];
  /** What to do where no row holds anything of the kind. */
  advice: string;
}

const valuesIf = (isOn: boolean | undefined, name: string) => (isOn ? [name] : []);

function aspectsOf({ contract: { secType }, order, tpsl: { takeProfit, stopLoss } = {} }: RequestedOrder): OrderAspect[] {
  const { parentId, ocaGroup, outsideRth, orderType } = order;
  const trails = (['auxPrice', 'trailingPercent', 'trailStopPrice'] as const).filter((name) => isSetDecimal(order[name]));
  const stop = stopLoss?.limitPrice === undefined ? 'stopLoss' : 'stopLossLimit';
  const leaveOut = 'leave it out';
  const isPart = isSetDecimal(order.totalQuantity) && !order.totalQuantity.isInteger();
  return [
    {
      name: 'kind of instrument',
      requestedValues: valuesIf(secType !== '', secType),
      supportedValues: (row) => row.secTypes,
      advice: 'none is traded',
    },
    { name: 'order type', requestedValues: [orderType], supportedValues: (row) => row.orderTypes, advice: 'none is taken' },
    {
      name: 'action',
      requestedValues: [order.action],
      supportedValues: (row) => row.actions ?? ['BUY', 'SELL'],
      advice: 'none is taken',
    },
    {
      name: 'amount',
      requestedValues: [isSetDecimal(order.cashQty) ? 'cashQty' : 'totalQuantity'],
      supportedValues: (row) => row.amounts.map((amount) => ({ quantity: 'totalQuantity', cash: 'cashQty' })[amount]),
      advice: 'none is taken',
    },
    {
      name: 'trailing field',
      requestedValues: orderType.startsWith('TRAIL') ? trails : [],
      supportedValues: (row) => row.trails ?? [],
      advice: leaveOut,
    },
    {
      name: 'exit',
      requestedValues: [...valuesIf(takeProfit !== undefined, 'takeProfit'), ...valuesIf(stopLoss !== undefined, stop)],
      supportedValues: (row) => row.exits ?? [],
      advice: 'place it as an order of its own once this one is filled',
    },
    {
      name: 'tie to other orders',
      requestedValues: [...valuesIf(parentId !== 0, 'parentId'), ...valuesIf(ocaGroup !== '', 'ocaGroup')],
      supportedValues: (row) => (row.groups ? ['parentId', 'ocaGroup'] : []),
      advice: leaveOut,
    },
    {
      name: 'flag',
      requestedValues: valuesIf(outsideRth, 'outsideRth'),
      supportedValues: (row) => valuesIf(row.outsideHours, 'outsideRth'),
      advice: leaveOut,
    },
    {
      name: 'quantity',
      requestedValues: valuesIf(isPart, order.totalQuantity.toFixed()),
      supportedValues: (row) => valuesIf(!row.inWhole, order.totalQuantity.toFixed()),
      advice: `use a whole number${order.totalQuantity.gt(1) ? `, such as ${order.totalQuantity.floor().toFixed()}` : ''}`,
    },
    { name: 'time in force', requestedValues: [order.tif || 'DAY'], supportedValues: (row) => row.forces, advice: 'none is taken' },
  ];
}

/** Why no order at all is carried out, where the table is empty. */
export const tradingProblem = (abilities: readonly OrderAbility[] | undefined): string | undefined =>
  abilities?.length === 0 ? "Its prices and worth can be read; orders aren't offered there yet." : undefined;

/** Why the order would not be carried out as it reads, and what to ask for instead; nothing when it would. */
export function abilityProblem(abilities: readonly OrderAbility[], requested: RequestedOrder): string | undefined {
  const generalProblem = tradingProblem(abilities) ?? fieldProblem(requested.order, requested.tpsl);
  if (generalProblem !== undefined) return generalProblem;
  let rows = abilities;
  const fittingTerms: string[] = [];
  for (const { name, requestedValues, supportedValues, advice } of aspectsOf(requested)) {
    const fitting = rows.filter((row) => requestedValues.every((value) => supportedValues(row).includes(value)));
    if (fitting.length === 0) {
      const instead = [...new Set(rows.flatMap(supportedValues))];
      const subject = fittingTerms.length === 0 ? '' : ` for ${fittingTerms.join(' ')}`;
      return `the ${name} ${requestedValues.join(' with ')} is not possible here${subject}: ${instead.length > 0 ? `use ${instead.join(', ')}` : advice}.`;
    }
    rows = fitting;
    if (['kind of instrument', 'order type'].includes(name)) fittingTerms.push(...requestedValues);
    if (name === 'exit' && requestedValues.length > 0) fittingTerms.push(`with ${requestedValues.join(' and ')}`);
    if (name === 'quantity' && requestedValues.length > 0) fittingTerms.push('in fractions');
  }
  return undefined;
}

/**
 * "DAY" is also what an order gets that names no time. Where the broker knows no days, or has to keep a market order's exits for
 * longer, it becomes "GTC" before the owner reads it.
 */
export function stagedTimeInForce(abilities: readonly OrderAbility[], { contract, order, tpsl }: RequestedOrder): string {
  const isPossible = (tif: string) => abilityProblem(abilities, { contract, order: withChanges(order, { tif }), tpsl }) === undefined;
  if (order.tif !== 'DAY' || isPossible('DAY') || !isPossible('GTC')) return order.tif;
  const knowsDays = abilities.some(
    ({ secTypes, forces }) => (contract.secType === '' || secTypes.includes(contract.secType)) && forces.includes('DAY'),
  );
  return knowsDays && order.orderType !== 'MKT' ? order.tif : 'GTC';
}

/** An order that waits, with its target, as a change makes it: it trails the price in one way, and ends at a date only where that is its time in force. */
export function changedOpenOrder<One extends { order: object; tpsl?: Tpsl | undefined }>(
  one: One,
  { takeProfit: price, ...terms }: OrderChanges | JsonForm<OrderChanges>,
): One {
  const order: { [Name in keyof typeof terms]?: unknown } = { ...one.order, ...terms };
  if (decimalIfSet(terms.auxPrice)) delete order.trailingPercent;
  if (decimalIfSet(terms.trailingPercent)) delete order.auxPrice;
  if (order.goodTillDate && order.tif !== 'GTD' && !terms.goodTillDate) order.goodTillDate = '';
  return { ...one, order, ...(price && { tpsl: { ...one.tpsl, takeProfit: { price } } }) };
}

export const withChanges = (order: Order, changes: OrderChanges): Order => copyOrder(changedOpenOrder({ order }, changes).order);

/** What is filled stays so. Some brokers would end an order that becomes smaller than that, others refuse. */
export function filledPartProblem(order: Pick<AnyOpenOrder['order'], 'totalQuantity' | 'filledQuantity'>): string | undefined {
  const [whole, filled] = [order.totalQuantity, order.filledQuantity].map(decimalIfSet);
  if (!whole || !filled?.gt(0) || whole.gt(filled)) return undefined;
  return `${filled.toFixed()} of it are filled already. To end the order there, cancel it: what is filled stays.`;
}

/** Exits are for the whole order: where a part of it ends a position, they would later open one that the owner never approved. */
export function outlivedPositionProblem(
  { order, tpsl }: Pick<AnyOpenOrder, 'order' | 'tpsl'>,
  position: Pick<PositionSize, 'side'> | null | undefined,
): string | undefined {
  if (!tpsl || !position || order.action !== endingSide(position)) return undefined;
  return `the order would first end a ${position.side} position, which its exits would outlive. Close that one, then place it.`;
}

/** Whether a change leaves the problem that was there before it, be it with other amounts. */
export const isSameProblem = (before: string | undefined, after: string | undefined): boolean => {
  const [kind, other] = [before, after].map((problem) => problem?.replaceAll(/\d+(\.\d+)?/g, '#'));
  return kind === other;
};

/** The problem that a change brings. What the waiting order was before is no matter: it may have come from elsewhere. */
export function changeProblem(
  abilities: readonly OrderAbility[] | undefined,
  { order, ...rest }: RequestedOrder,
  changes: OrderChanges,
): string | undefined {
  if (order.action === '' || order.orderType === '') return 'nobody tells what kind of order this is: cancel it, and place another.';
  const problemOf = (asked: Order) =>
    filledPartProblem(asked) ?? (abilities ? abilityProblem(abilities, { order: asked, ...rest }) : fieldProblem(asked, rest.tpsl));
  const problem = problemOf(withChanges(order, changes));
  return isSameProblem(problemOf(order), problem) ? undefined : problem;
}
