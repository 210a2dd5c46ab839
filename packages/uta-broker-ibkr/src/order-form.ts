// Orders as the gateway takes them, and as it tells of them.
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import type { OpenOrder, OrderChanges, Tpsl, OrderAbility } from '@corvask/uta-protocol/broker.ts';
import { isOptionInNewYork } from '@corvask/uta-protocol/market-hours.ts';
import { abilityProblem, withChanges, changeProblem, priceFieldsByType } from '@corvask/uta-protocol/order-abilities.ts';
import { refuse } from '@corvask/uta-protocol/order-sending.ts';
import { textAsNumber } from '@corvask/uta-protocol/plain-decimal.ts';
import type { Order as LibraryOrder } from '@stoqey/ib';
import { Decimal } from 'decimal.js';

/** All that can be traded by the usual orders. Funds and coins have rows of their own. */
const usualSecTypes = ['STK', 'OPT', 'FUT', 'FOP', 'CASH', 'BOND', 'CMDTY', 'WAR', 'IOPT', 'CFD'];
const byQuantity = { amounts: ['quantity'] } as const;
const usualOrders = {
  secTypes: usualSecTypes,
  orderTypes: ['MKT', 'LMT', 'STP', 'STP LMT', 'TRAIL', 'TRAIL LIMIT'],
  trails: ['auxPrice', 'trailingPercent', 'trailStopPrice'],
  forces: ['DAY', 'GTC', 'GTD'],
  ...byQuantity,
} as const;

export const orderAbilities: readonly OrderAbility[] = [
  { ...usualOrders, exits: ['takeProfit', 'stopLoss', 'stopLossLimit'] },
  { ...usualOrders, groups: true },
  // For all other types the gateway ignores the flag, also for the exits of such an order.
  { ...usualOrders, secTypes: ['STK', 'FUT', 'FOP', 'CFD'], orderTypes: ['LMT'], outsideHours: true },
  { secTypes: usualSecTypes, orderTypes: ['MKT', 'LMT'], forces: ['IOC'], ...byQuantity },
  { secTypes: usualSecTypes, orderTypes: ['LMT'], forces: ['FOK'], ...byQuantity },
  { secTypes: ['STK'], orderTypes: ['MKT', 'LMT'], forces: ['OPG'], ...byQuantity },
  { secTypes: ['FUND'], orderTypes: ['MKT'], forces: ['DAY'], ...byQuantity },
  { secTypes: ['CRYPTO'], orderTypes: ['LMT'], forces: ['DAY', 'GTC', 'IOC'], ...byQuantity },
  // Purchases at the market are by an amount of money there.
  { secTypes: ['CRYPTO'], actions: ['SELL'], orderTypes: ['MKT'], forces: ['IOC'], ...byQuantity },
];

export function assertAbilities(contract: Contract, order: Order, tpsl?: Tpsl): void {
  const problem = abilityProblem(orderAbilities, { contract, order, tpsl });
  if (problem !== undefined) refuse(problem);
}

/** For an order that `assertAbilities` has let pass: it leaves out all that it doesn't know. `timeZone` is the exchange's. */
export function toLibraryOrder(order: Order, timeZone: string): LibraryOrder {
  const { action, orderType, tif, totalQuantity, goodTillDate, ocaGroup, parentId, outsideRth } = order;
  const prices = ['lmtPrice', 'auxPrice', 'trailStopPrice', 'trailingPercent'] as const;
  const priceFields = prices.flatMap((name) => (isSetDecimal(order[name]) ? [[name, textAsNumber(order[name])] as const] : []));
  const fields: object = {
    action,
    orderType,
    totalQuantity: textAsNumber(totalQuantity),
    tif: tif || 'DAY',
    ...(tif === 'GTD' && { goodTillDate: gatewayEndTime(goodTillDate, timeZone) }),
    ...(ocaGroup && { ocaGroup, ocaType: 1 }),
    ...(parentId && { parentId }),
    outsideRth,
    ...Object.fromEntries(priceFields),
  };
  return fields as LibraryOrder;
}

const endTimePattern = /^(\d{4})-?(\d\d)-?(\d\d)(?:[T -]+(\d\d:\d\d(?::\d\d)?)(?:\.\d+)?\s*(Z|[+-]\d\d:\d\d|[A-Za-z_]+\/\w+)?)?$/;

/** How the gateway writes a time itself: in UTC, or with the name of a zone, such as "MET". */
const gatewayTimePattern = /^\d{8}(?:-\d\d:\d\d:\d\d| \d\d:\d\d:\d\d [A-Za-z][\w/]+)$/;

/** Takes "2026-12-31", which is the end of that day, and a time of it: the exchange's own, unless it names a zone. */
function gatewayEndTime(text: string, timeZone: string): string {
  if (gatewayTimePattern.test(text)) return text;
  const [, year, month, day, given = '23:59:59', zone = timeZone] = endTimePattern.exec(text.trim()) ?? [];
  // The 31st of February would become a day in March.
  if (new Date(`${year}-${month}-${day}T00:00:00Z`).getUTCDate() !== Number(day)) {
    refuse(`"${text}" is no time for an order to end: write it like 2026-12-31 or 2026-12-31T15:30:00Z`);
  }
  const time = given.length === 5 ? `${given}:00` : given;
  if (!/^[Z+-]/.test(zone)) return `${year}${month}${day} ${time} ${zone}`;
  return utcTime(Date.parse(`${year}-${month}-${day}T${time}${zone}`));
}

/** "20240501-13:30:00", which is always UTC to the gateway. */
export const utcTime = (time: number): string => new Date(time).toISOString().slice(0, 19).replaceAll('-', '').replace('T', '-');

/** What the gateway tells of an order that it has, or had. */
export interface GatewayOrder {
  /** Stays the same for ever; the number under which it was sent can come again. */
  permId: number;
  contract: Contract;
  libraryOrder: LibraryOrder;
  status: string;
  /** Whether it is still among the open ones. */
  isOpen: boolean;
  /** Whether it is known to come from this connection; only such ones can be changed. */
  isOwn: boolean;
  filled: Decimal;
  averagePrice: Decimal | undefined;
}

const statusNames: Record<string, string> = {
  Submitted: 'Submitted',
  PendingCancel: 'Submitted',
  Filled: 'Filled',
  Cancelled: 'Cancelled',
  ApiCancelled: 'Cancelled',
};

/** Once an order that is "Inactive" is no longer open, it was rejected. */
const statusOf = ({ status, isOpen }: GatewayOrder): string => statusNames[status] ?? (isOpen ? 'PreSubmitted' : 'Inactive');

/** Of shares that have to be borrowed first, and of those that lie elsewhere, it tells by names of their own. */
const sides = new Map<string, Order['action']>([['BUY', 'BUY'], ...['SELL', 'SSHORT', 'SLONG'].map((name) => [name, 'SELL'] as const)]);

/** Each program counts from one, so the numbers of others mean nothing here: what came with one order of theirs is a group. */
function tiesOf({ isOwn, libraryOrder }: GatewayOrder): Pick<Order, 'orderId' | 'parentId' | 'ocaGroup'> {
  const { orderId = 0, parentId = 0, clientId, ocaGroup = '' } = libraryOrder;
  if (isOwn) return { orderId, parentId, ocaGroup };
  return { orderId: 0, parentId: 0, ocaGroup: ocaGroup || (parentId ? `order ${parentId} of program ${clientId}` : '') };
}

export function openOrderOf(order: GatewayOrder, orderId: string): OpenOrder {
  const { contract, libraryOrder: given, filled, averagePrice, isOpen, isOwn } = order;
  const { action = '', orderType, tif = '', totalQuantity = 0, goodTillDate = '', outsideRth = false } = given;
  const priceFieldIf = (name: 'lmtPrice' | 'auxPrice' | 'trailStopPrice' | 'trailingPercent', applies: boolean) =>
    applies && given[name] !== undefined ? { [name]: new Decimal(given[name]) } : {};
  const priceFields = priceFieldsByType.get(orderType) ?? [];
  const trails = orderType.startsWith('TRAIL');
  return {
    contract,
    order: copyOrder({
      ...tiesOf(order),
      action: sides.get(action) ?? '',
      orderType,
      tif,
      // Of a filled order, the gateway forgets how much was ordered.
      totalQuantity: Decimal.max(totalQuantity, filled),
      ...priceFieldIf('lmtPrice', priceFields.includes('lmtPrice')),
      ...priceFieldIf('auxPrice', priceFields.includes('auxPrice') && given.trailingPercent === undefined),
      ...priceFieldIf('trailStopPrice', trails),
      ...priceFieldIf('trailingPercent', trails),
      ...(filled.gt(0) && { filledQuantity: filled }),
      goodTillDate: tif === 'GTD' ? goodTillDate : '',
      outsideRth,
    }),
    orderState: { status: statusOf(order) },
    orderId,
    ...(filled.gt(0) && averagePrice?.gt(0) && { avgFillPrice: averagePrice.toFixed() }),
    ...(isOpen && !isOwn && { notCancellableHere: true }),
    // In New York, an account may have orders on one side of an option only (only remembered).
    ...(isOpen && isOptionInNewYork(contract) && { refusesOtherSide: true }),
  };
}

export function changedOrder({ contract, order }: OpenOrder, changes: OrderChanges): Order {
  if (changes.orderType !== undefined && changes.orderType !== order.orderType)
    refuse('The type of a waiting order cannot be changed: cancel it and place another');
  if (changes.takeProfit !== undefined) refuse('The take profit is an order of its own: change the limit price of that');
  const problem = changeProblem(orderAbilities, { contract, order }, changes);
  if (problem !== undefined) refuse(problem);
  return withChanges(order, changes);
}

export type ExitKind = 'takeProfit' | 'stopLoss';

/** The exits of an order, each with its kind. They go on when the order's own day is over, or a position would be left without its stop. */
export function exitOrderEntries(order: Order, { takeProfit, stopLoss }: Tpsl): [ExitKind, Order][] {
  const action = order.action === 'BUY' ? 'SELL' : 'BUY';
  const exit = { action, tif: 'GTC', totalQuantity: order.totalQuantity } as const;
  const limit =
    stopLoss?.limitPrice === undefined ? { orderType: 'STP' } : { orderType: 'STP LMT', lmtPrice: new Decimal(stopLoss.limitPrice) };
  return [
    ...(takeProfit
      ? [['takeProfit', copyOrder({ ...exit, orderType: 'LMT', lmtPrice: new Decimal(takeProfit.price) })] as [ExitKind, Order]]
      : []),
    ...(stopLoss ? [['stopLoss', copyOrder({ ...exit, ...limit, auxPrice: new Decimal(stopLoss.price) })] as [ExitKind, Order]] : []),
  ];
}
