// What the ledger knows of one order, and what that means.
import { isRecord } from '@corvask/base/is-record.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import type { OpenOrder, OrderChanges, Position, Side } from '@corvask/uta-protocol/broker.ts';
import type { OrderEnding } from '@corvask/uta-protocol/history.ts';
import { decimalIfSet, limitsLoss, positionsEndedBy, signedSize, waitsForTrigger } from '@corvask/uta-protocol/holding.ts';
import type { GitCommit, Operation, OperationResult, OperationStatus, PendingOrderRef, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { hasExpired, isDayOver, isInNewYork } from '@corvask/uta-protocol/market-hours.ts';
import { sharesFor } from '@corvask/uta-protocol/position-change-words.ts';
import { Decimal } from 'decimal.js';
import { countedQuantity, signed, type CountedFills } from './fills.ts';

/** What an order trades and on which terms: as it was placed or found, with what was changed since. */
export type LedgerOrder = Pick<Extract<Operation<WireOrder>, { action: 'placeOrder' }>, 'contract' | 'order' | 'tpsl'> &
  Pick<OpenOrder, 'marginMode'>;

/** What a change of an order doesn't touch. */
export interface OrderOrigin {
  contract: Contract;
  /** Missing where nobody tells it of an order from elsewhere. */
  side: Side | undefined;
  isClose: boolean;
  /** What a close is for that doesn't end the whole position. */
  closedQuantity?: Decimal;
  /** It was found at the broker, and did not come from here. */
  isForeign: boolean;
  /** Of one from elsewhere whether there was a position for it to end when it was placed. Missing where that isn't known. */
  hadPosition?: boolean | undefined;
}

export interface RefusedChange {
  timestamp: string;
  commit: GitCommit<WireOrder>;
  operation: Extract<Operation<WireOrder>, { action: 'modifyOrder' | 'cancelOrder' }>;
  /** The order as it was. */
  terms: LedgerOrder | undefined;
  error: string | undefined;
}

/** One order. Where a venue changes an order by placing a new one, that one has its own record, to which `replacedBy` leads. */
export interface OrderRecord {
  /** Where it came into the ledger: after so many results. */
  readonly place: number;
  /** What the broker is asked with. The id is empty as long as no answer has named it. */
  ref: PendingOrderRef;
  /** When it was sent or found. */
  timestamp: string;
  /** The commit that it was sent or found in. Missing for the exits of another order, and where a change has made a new order of one. */
  commit: GitCommit<WireOrder> | undefined;
  /** What an order was sent under whose answer didn't name it. */
  clientOrderId?: string;
  /** Missing when only the id is known. */
  origin: OrderOrigin | undefined;
  /** Never written into: a change makes new ones. The close of a position has none until it is changed or seen waiting. */
  terms: LedgerOrder | undefined;
  /** The newest answer about it, or news. Missing for an exit that waits since it came with its order. */
  result: OperationResult | undefined;
  /** Of each of these the newest that was told. */
  told: Pick<OperationResult, 'filledQty' | 'filledPrice'> | undefined;
  /** What is counted of its fills. */
  fills: CountedFills | undefined;
  /** The place in the ledger up to which it is known to have waited: what it has filled since came after that. */
  waitedUntil: number;
  /** The commit that told of its end. */
  endedIn: GitCommit<WireOrder> | undefined;
  /** The place in the ledger by which it had ended. What is told of it later had filled by then. */
  endedAt: number | undefined;
  /** The order that has taken its place, or that goes on since the change which has made this one was refused. */
  replacedBy?: OrderRecord | undefined;
  /** The order in whose place a change has put this one. */
  changedFrom?: OrderRecord | undefined;
  /** Whether it is to end a position, or what an order that waits is to open; else it opens one itself. Missing while it may be either. */
  isExit?: boolean | undefined;
  /** There has been enough for it since it was placed: what others open later is not what it is to end. */
  isForHeld?: boolean | undefined;
  /** The exchange lets it make its position smaller, and never open another. */
  onlyReduces?: true;
  /** Its terms were changed at the broker since it was sent: in its own app, or by a split. */
  wasChangedThere?: true;
  /** For an exit: the order that it came with. */
  entry?: OrderRecord;
  /** Those that came with it, also under the ids that changes have given them. */
  exits?: OrderRecord[];
  /** The commit that tells of it after all: the broker had turned it away, or ended it before it traded that much. */
  turnedUpIn?: GitCommit<WireOrder>;
  /** The newest commit that has changed it. */
  changedBy?: GitCommit<WireOrder> | undefined;
  /** The commit with which a cancellation has gone out for it. */
  cancelledBy?: GitCommit<WireOrder> | undefined;
  /** Changes and cancellations whose answer was lost, until the broker tells more of the order. */
  unansweredChanges?: (RefusedChange & { result: OperationResult })[] | undefined;
}

export const orderSide = (order: Partial<WireOrder>): Side => (order.action?.toUpperCase() === 'SELL' ? 'SELL' : 'BUY');
export const oppositeOf = (side: Side): Side => (side === 'BUY' ? 'SELL' : 'BUY');

/** By how much an order would still change what is held, beyond what is counted of its fills. */
export const changeLeft = (record: Pick<OrderRecord, 'fills'>, { order }: LedgerOrder): Decimal =>
  signed(orderSide(order), Decimal.max(0, (decimalIfSet(order.totalQuantity) ?? new Decimal(0)).sub(countedQuantity(record))));

/** Whether a change of its position is just what an order was still to make: if the broker has forgotten it, it has most likely filled. */
export const wouldExplain = (order: OrderRecord, change: Decimal | undefined): boolean =>
  order.terms !== undefined && change?.isZero() === false && change.eq(changeLeft(order, order.terms));

/** Whether an order may have opened a position in options that was assigned or exercised since, and has changed the shares by so many. */
export function mayHaveMovedShares(order: OrderRecord, shares: Contract, change: Decimal | undefined): boolean {
  const { terms, isExit } = order;
  if (!change || shares.secType !== 'STK' || terms?.contract.secType !== 'OPT' || terms.contract.symbol !== shares.symbol) return false;
  const all = sharesFor(terms.contract, changeLeft(order, terms));
  const isWhole = change.mod(sharesFor(terms.contract, new Decimal(1))).isZero();
  return !isExit && isWhole && change.mul(all).gt(0) && change.abs().lte(all.abs());
}

/** Whether there was a position for an order to end when it went out: then it has opened none. One that only reduces never does. */
const hadPosition = ({ origin, isExit, onlyReduces, commit, terms }: OrderRecord): boolean =>
  origin?.isClose === true ||
  origin?.hadPosition === true ||
  onlyReduces === true ||
  (isExit === true && terms !== undefined && positionsEndedBy(terms, commit?.stateAfter.positions ?? []).length > 0);

/**
 * Whether what the ledger counts of a position was never held, since the last order for it has ended more than it had seen: that had come without an order
 * shortly before.
 */
export const wasNeverHeld = (
  counted: Decimal,
  { lastOrder, told }: { lastOrder: OrderRecord | undefined; told: Position | undefined },
): boolean =>
  lastOrder !== undefined &&
  signed(lastOrder.origin?.side, lastOrder.told?.filledQty ?? '0')
    .mul(counted)
    .gt(0) &&
  hadPosition(lastOrder) &&
  !signedSize(told).mul(counted).gt(0);

/** Whether an order is as a change was to make it. */
export function showsChanges(one: Pick<LedgerOrder, 'order' | 'tpsl'> | undefined, changes: OrderChanges): boolean {
  const terms = { ...one?.order, takeProfit: one?.tpsl?.takeProfit?.price };
  return Object.entries(changes).every(([name, value]) => {
    const now = terms[name as keyof OrderChanges];
    return Decimal.isDecimal(value) ? decimalIfSet(now)?.eq(value) : now === value;
  });
}

const kindOfTrigger = (orderType: string) => waitsForTrigger(orderType) && (limitsLoss(orderType) ? 'stop' : 'profit');
/** Whether an exchange tells by now of an order from its app that it takes a profit, or stops a loss, where the ledger has another kind or none. */
export function isOtherKind({ origin, terms }: OrderRecord, { order }: Pick<OpenOrder, 'order'>): boolean {
  const kind = kindOfTrigger(order.orderType);
  return origin?.isForeign === true && terms !== undefined && kind !== false && kind !== kindOfTrigger(terms.order.orderType);
}

/** The order that goes on in the place of this one, or this one itself. */
export function newestOf(order: OrderRecord): OrderRecord {
  let newest = order;
  while (newest.replacedBy) newest = newest.replacedBy;
  return newest;
}

/** What an order from here was sent under. */
export function clientOrderIdOf(order: OrderRecord | undefined): string | undefined {
  const { operations = [], results = [] } = order?.commit ?? {};
  const operation = operations[results.findIndex(({ orderId }) => orderId === order?.ref.orderId)];
  return operation && 'clientOrderId' in operation ? operation.clientOrderId : undefined;
}

/** Whether an order has ended since another one was seen waiting last: the two may have ended together. */
export const hasEndedSinceSeen = ({ endedAt = 0 }: OrderRecord, { waitedUntil }: OrderRecord): boolean => endedAt > waitedUntil;

export const statusOf = ({ result }: OrderRecord): OperationStatus => result?.status ?? 'submitted';

/** The history and the words of the log have it from here. */
export const endingOf = (order: OrderRecord): OrderEnding => ({
  ...reasonOfEnd(order),
  ...(order.result?.isLikely && { isLikely: true }),
});

function reasonOfEnd(order: OrderRecord): OrderEnding {
  const { result, terms, timestamp, endedIn, cancelledBy, replacedBy } = order;
  if (replacedBy) return { isReplaced: true };
  if (result?.status === 'unknown' && terms && endedIn && hasExpired(terms.contract, Date.parse(endedIn.timestamp)))
    return { isExpired: true };
  if (result?.status !== 'cancelled' || cancelledBy) return {};
  const { tif = '', goodTillDate = '' } = terms?.order ?? {};
  if (tif === 'IOC' || tif === 'FOK') return { isMissed: true };
  // The broker has ended an order on its last day, or since. Whether that day was over is known only of New York.
  const endedAt = endedIn?.timestamp ?? timestamp;
  const isForDay = tif === 'DAY' && terms && isInNewYork(terms.contract);
  if (isForDay && !isDayOver(terms.order, Date.parse(timestamp), Date.parse(endedAt))) return {};
  const hadLastDay = tif === 'DAY' || (tif === 'GTD' && dayOf(goodTillDate) <= dayOf(endedAt));
  return hadLastDay && wasEndedAtBroker(order) ? { isExpired: true } : {};
}

/** Whether an order has ended on the last day of its option, or since: it could not outlive that. */
export function endedWithOption({ terms, endedIn }: OrderRecord): boolean {
  const { lastTradeDateOrContractMonth: lastDay = '' } = terms?.contract ?? {};
  return lastDay.length === 8 && lastDay <= dayOf(endedIn?.timestamp ?? '');
}

/** "20300131", of a time as we or a gateway write it. */
const dayOf = (time: string): string => time.replaceAll('-', '').slice(0, 8);

/** The commit with which an order was cancelled from here. Many brokers end the exits of an entry together, and a cancellation names only one. */
export const cancellationOf = (order: OrderRecord): GitCommit<WireOrder> | undefined =>
  order.cancelledBy ?? order.entry?.exits?.find((other) => other.cancelledBy && hasEndedSinceSeen(other, order))?.cancelledBy;

/** Whether an order was cancelled, and not from here: a broker ends also those without an end of their own, such as after 90 days or a split. */
export const wasEndedAtBroker = (order: OrderRecord): boolean =>
  order.result?.status === 'cancelled' && order.result.action === 'syncOrders' && !order.replacedBy && !cancellationOf(order);

/** Whether news takes back what an order has filled. It stays so: a paper account knows nothing of orders from before its start. */
export const forgetsFill = (known: OperationResult | undefined, news: Pick<OperationResult, 'status' | 'filledQty'>): boolean =>
  (known?.status === 'filled' || Number(known?.filledQty) > 0) &&
  (news.status === 'cancelled' || news.status === 'rejected') &&
  !(Number(news.filledQty) > 0);

/** A cancelled order may have filled a part before, or more than was told at first. */
export const mayChangeLater = ({ status, filledQty, filledPrice }: OperationResult): boolean =>
  status === 'cancelled' || status === 'unknown' || (status === 'filled' && (!filledQty || !filledPrice));

/** Whether the broker may have an order that its answer doesn't name. True also of a refusal after which the order may still turn up. */
export const mayHaveUnnamedOrder = ({ action, success, status, orderId, raw }: OperationResult): boolean =>
  orderId === undefined &&
  action !== 'reconcileBalance' &&
  (success || status === 'unknown' || (isRecord(raw) && (raw['mayTurnUp'] === true || raw['wasSentTwice'] === true)));

/** Whether an order has filled, and it isn't known how much or at which price. */
export const lacksPrice = ({ status, filledQty, filledPrice }: Pick<OperationResult, 'status' | 'filledQty' | 'filledPrice'>): boolean =>
  (status === 'filled' || (status === 'cancelled' && Number(filledQty) > 0)) && !(filledQty && filledPrice);

/** Whether it isn't known what an order that has ended has filled, and at which price. A synchronisation has asked for it. */
export const isUnpriced = (result: OperationResult): boolean =>
  lacksPrice(result) || (result.status === 'cancelled' && result.action !== 'syncOrders' && !result.filledQty);
