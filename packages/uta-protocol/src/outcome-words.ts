// What became of operations, in the words of the page and the chats alike.
import { filledMembers } from '@corvask/base/filled-members.ts';
import { plain, type RemediesHere } from '@corvask/base/plain-words.ts';
import type { BrokerOrder, JsonOperation, OperationReadings } from './account-readings.ts';
import type { OpenOrder } from './broker.ts';
import { withNumbersOfReader } from './order-steps.ts';
import { findOrderHistoryEntry, type OrderEnding, type OrderHistoryEntry } from './history.ts';
import { decimalIfSet, isWorking, limitsLoss } from './holding.ts';
import { instrumentWords, priceIn, type PricedInstrument } from './instrument-words.ts';
import type { JsonForm } from './json-form.ts';
import type { OperationResult } from './ledger.ts';
import { closedMarketWords, saysThatItWaits, waitsForOpening } from './market-hours.ts';
import { averagePrice, plainFormats, type NumberFormats } from './number-formats.ts';
import { capitalize, inOneLine, withFullStop } from './one-line.ts';
import { changedOpenOrder } from './order-abilities.ts';
import { amountOf } from './order-money.ts';
import { operationWords, orderSentence, sentenceOf, shortOperationName } from './order-words.ts';

/** Whether an operation was refused by the ledger itself, so that it never went out. */
const isRefusedByLedger = (error: string): boolean => error.startsWith('Not sent');
/** Whether an operation never went out, since a person, an agent, the ledger or a limit has kept it back. */
export const wasKeptBack = ({ status, error = '' }: Pick<OperationResult, 'status' | 'error'>): boolean =>
  status === 'user-rejected' || status === 'withdrawn' || isRefusedByLedger(error) || error.startsWith('[guard:');

/** Why something was refused, without the mark of the rule that did it. */
export const reasonWords = (error: string): string => inOneLine(error).replace(/^\[guard:[\w-]+\] /, '');

type Outcome = Pick<
  JsonForm<OperationResult>,
  'action' | 'success' | 'status' | 'error' | 'filledQty' | 'filledPrice' | 'orderState' | 'isLikely'
>;

/** A broker may have taken a cancellation although the order goes on, or was filled first. */
export function whyNotCancelled({ action, success, status, orderState }: Omit<Outcome, 'error'>): string | undefined {
  if (action !== 'cancelOrder' || !success) return undefined;
  if (status === 'filled') return 'too late: the order was filled before it could be cancelled';
  return status === 'submitted' && orderState ? 'not cancelled yet: the order still waits at the broker' : undefined;
}

/** What became of an operation; `contract` is what it traded. */
export function outcomeWords(
  result: Outcome & OrderEnding,
  formats: NumberFormats = plainFormats,
  contract: PricedInstrument = {},
): string {
  const { status, error, filledQty, filledPrice } = result;
  const goesOn = whyNotCancelled(result);
  if (goesOn !== undefined) return goesOn;
  const price = filledPrice && `at ${priceIn(contract, averagePrice(filledPrice, formats))}`;
  const fill = Number(filledQty) > 0 && [formats.number(filledQty ?? ''), price].filter(Boolean).join(' ');
  switch (status) {
    case 'submitted':
      return fill ? `filled ${fill}, and the rest waits at the broker` : 'waits at the broker';
    case 'filled':
      if (fill && result.isLikely) return `most likely filled: ${fill}. The broker no longer tells, and what is held has changed as much`;
      return fill ? `filled: ${fill}` : 'filled';
    case 'cancelled':
      if (result.isReplaced) return `goes on as the changed order${fill ? `, after it had filled ${fill}` : ''}`;
      if (result.isLikely)
        return `most likely ended ${fill ? `after it had filled ${fill}` : 'unfilled'}. The broker no longer tells, and what is held shows no ${fill ? 'other ' : ''}fill`;
      if (result.isExpired || result.isMissed) {
        const reason = result.isMissed ? 'it was valid for that moment only' : 'the time for which it was valid is over';
        return `ended ${fill ? `after it had filled ${fill}` : 'unfilled'} at the broker: ${reason}`;
      }
      return fill ? `cancelled after it had filled ${fill}` : 'cancelled';
    case 'rejected':
      if (error && isRefusedByLedger(error)) return reasonWords(error).replace(/^N/, 'n');
      if (result.isReplaced) return 'refused: this change was not made, and the order stayed as it was';
      return error ? `refused: ${reasonWords(error)}` : 'refused';
    case 'user-rejected':
      return 'rejected before it was sent';
    case 'withdrawn':
      return 'withdrawn by the agent before it was sent';
    case 'unknown':
      // Nobody can place it again.
      if (result.isExpired)
        return `${fill ? `filled ${fill}, and the rest` : 'it'} has ended with its option, unless it was carried out before`;
      break;
  }
  const unknown = fill ? `filled ${fill}, and the outcome of the rest is unknown` : 'outcome unknown';
  if (result.isLikely)
    return `${unknown}: as much is held as before, so nothing was traded, or it was traded back, as by a stop. Look at the broker before it is placed again`;
  return `${unknown}: it may have been carried out, so look at the broker before it is placed again`;
}

/** What the owner reads of an operation that was decided on, on his page and in his chats. */
export interface OutcomeReport {
  kind: 'done' | 'waits' | 'notCancelled' | 'ended' | 'refused' | 'unknown';
  title: string;
  text: string;
  /** What the broker warns of. */
  warning?: string;
  /** The order, for as long as it waits at the broker. */
  waitingOrderId?: string;
}

type NamedOrder = BrokerOrder & Pick<OpenOrder, 'avgFillPrice'>;

interface OutcomeReadings {
  /** What the ledger was told at once. */
  result: JsonForm<OperationResult> | undefined;
  /** The account's order history, which knows what has become of the order since. */
  history: readonly OrderHistoryEntry[];
  /** The orders at the broker that wait, or that operations name; after them those of the ledger, while the broker hasn't told. */
  orders: readonly NamedOrder[];
  isPaper: boolean;
  nextOpening?: OperationReadings['nextOpening'];
  formats: NumberFormats;
  /** Where it isn't read on the page. */
  here?: RemediesHere;
}

/** Stays in the answer to an order once the exchange is open, or the order has ended. While it is closed, `closedMarketWords` says so. */
const openingRemark = /^Order Message:\s.*?\sWarning: your order will not be placed at the exchange until [^.]*[. ]*/is;

export function outcomeReport(operation: JsonOperation, readings: OutcomeReadings): OutcomeReport {
  const { result, history } = readings;
  // After a lost answer only the history has the order's id.
  const entry = 'contract' in operation ? findOrderHistoryEntry(history, operation, result) : undefined;
  const fate = {
    success: false,
    status: 'unknown' as const,
    ...result,
    ...entry,
    ...(entry?.avgFillPrice && { filledPrice: entry.avgFillPrice }),
    action: operation.action,
    error: reasonWords(entry?.error ?? result?.error ?? ''),
  };
  const warning = fate.orderState?.warningText?.replace(openingRemark, '');
  return { ...fateReport(withTermsNow(operation, entry), fate, readings), ...(warning && { warning: plain(warning, readings.here) }) };
}

/** A change may have given an order another price or quantity since it was sent. */
function withTermsNow(operation: JsonOperation, entry: OrderHistoryEntry | undefined): JsonOperation {
  if (operation.action !== 'placeOrder' || entry === undefined) return operation;
  const { totalQuantity, lmtPrice, auxPrice, trailingPercent, ...order } = operation.order;
  // It may trail the price at a distance now in place of a share of it, or the other way round.
  const { stopPrice, trailingPercent: percentNow } = entry;
  const terms = {
    ...(totalQuantity && { totalQuantity: entry.quantity ?? totalQuantity }),
    ...(lmtPrice && { lmtPrice: entry.limitPrice ?? lmtPrice }),
    ...filledMembers(stopPrice || percentNow ? { auxPrice: stopPrice, trailingPercent: percentNow } : { auxPrice, trailingPercent }),
  };
  return { ...operation, order: { ...order, ...terms } };
}

const exitNames: Record<string, string> = { stopLoss: 'stop loss', takeProfit: 'take profit' };
/** An exchange may keep both exits as one order, which doesn't tell which they are: they are those that were sent. */
function exitWords(operation: JsonOperation, legs: Fate['legs'] = []): string {
  if (legs.length === 0) return '';
  const sent = Object.keys((operation.action === 'placeOrder' && operation.tpsl) || {});
  const [exit = '', ...others] = legs.flatMap(({ kind = '' }) => (exitNames[kind] ? kind : sent));
  return others.length > 0 ? ' Its exits were placed with it.' : ` Its ${exitNames[exit] ?? 'exit'} was placed with it.`;
}

type Fate = Outcome & OrderEnding & Pick<JsonForm<OperationResult>, 'orderId' | 'side' | 'legs'> & { error: string };

const pastTense: Record<string, string> = { Buy: 'Bought', Sell: 'Sold', Close: 'Closed', Cancel: 'Cancelled', Change: 'Changed' };

/** An order may have been read before it was changed or cancelled. */
function orderAfter(operation: JsonOperation, order: NamedOrder): NamedOrder {
  if (operation.action === 'modifyOrder') return changedOpenOrder(order, operation.changes);
  const { exitsAwaitRest: _rest, ...ended } = order; // the rest won't be filled
  const { filledQuantity: _filled, ...terms } = order.order; // the title says it
  return { ...ended, order: terms };
}

const stopMissingTitle = 'The stop that was cancelled did not come back';

function fateReport(
  operation: JsonOperation,
  fate: Fate,
  { orders, isPaper, nextOpening, formats, here }: Omit<OutcomeReadings, 'result' | 'history'>,
): OutcomeReport {
  const { status, success, side, orderId, filledQty: quantity, filledPrice: paid, error } = fate;
  const orderOf = (id: string | undefined) => orders.find((one) => one.orderId === id);
  const isTrade = 'contract' in operation;
  const isStop = operation.action === 'placeOrder' && limitsLoss(operation.order.orderType);
  const isStopBack = isStop && operation.comesBack === true;
  const order = 'orderId' in operation ? orderOf(operation.orderId) : undefined;
  const words = operationWords(operation, { order, closedBy: side, formats, isPaper });
  const whole = `${sentenceOf(words)}.`;
  const placeAnew = `See what waits at the broker, and place it anew if it is missing: ${whole}`; // the ledger may have done so by itself
  const [verb = ''] = words.deed.split(' ');
  const titleNow = capitalize(outcomeWords(fate, formats, isTrade ? operation.contract : order?.contract));
  const whyStillOpen = whyNotCancelled(fate);
  if (whyStillOpen !== undefined) {
    const text = `It is ${whyStillOpen}. ${order ? `${orderSentence(order, formats)}.` : whole}`;
    return { kind: 'notCancelled', title: 'The order was not cancelled', text };
  }
  if (!isTrade && success) {
    const newest = orderOf(orderId) ?? order; // a change may have put another one in its place
    const text = newest ? orderSentence(orderAfter(operation, newest), formats) : capitalize(words.order ?? sentenceOf(words));
    const isFilled = operation.action === 'modifyOrder' && newest && endOf(newest) === 'filled';
    const hasFilled = operation.action === 'cancelOrder' && Number(newest?.order.filledQuantity) > 0;
    return {
      kind: 'done',
      title: newest && hasFilled ? endWords(newest, 'cancelled', formats) : (pastTense[verb] ?? 'Done'),
      text: isFilled ? `${text}. ${endWords(newest, 'filled', formats)}.` : `${text}.`,
    };
  }
  switch (status) {
    case 'filled': {
      if (fate.isLikely) return { kind: 'done', title: titleNow, text: whole };
      if (!isTrade || !quantity || !paid) return { kind: 'done', title: `Done: ${words.deed}`, text: whole };
      const { contract } = operation;
      const deed = side === 'SELL' ? 'Sold' : side === 'BUY' ? 'Bought' : (pastTense[verb] ?? 'Traded');
      const price = priceIn(contract, averagePrice(paid, formats));
      const title = `${deed} ${formats.number(quantity)} ${instrumentWords(contract, formats).name} at ${price}`;
      const value = amountOf(contract, decimalIfSet(quantity), decimalIfSet(paid));
      const sum = value && `${`${formats.money(value.toFixed())} ${contract.currency}`.trim()}.`;
      const exits = exitWords(operation, fate.legs);
      return { kind: 'done', title, text: `${sum ?? whole}${exits}` };
    }
    case 'submitted': {
      if (isStopBack) return { kind: 'waits', title: 'The stop waits again', text: whole };
      const open = orderOf(orderId);
      // A single press would leave the position without its stop. The list of working orders shows it beside the others.
      const mayCancel = !isStop || open?.opensPosition === true;
      const waiting = {
        kind: 'waits',
        title: 'The order waits at the broker',
        ...(orderId && mayCancel && { waitingOrderId: orderId }),
      } as const;
      // An order that has just filled whole is listed no more, and for some seconds the ledger has its first part.
      if (Number(open ? open.order.filledQuantity : quantity) > 0) {
        const text = open ? `${orderSentence(open, formats)}.` : whole;
        return { ...waiting, title: 'Partly filled, and the rest waits at the broker', text };
      }
      if (nextOpening && waitsForOpening(operation, nextOpening) && !saysThatItWaits(operation))
        return { ...waiting, text: `${whole} ${closedMarketWords(nextOpening, formats)}` };
      if (!isAtMarket(operation)) {
        const note = isPaper ? ' It is filled once you set a price that reaches it, on the account’s page.' : '';
        return { ...waiting, text: whole + note };
      }
      const untold = 'The broker hasn’t told yet that it was carried out.';
      if (isTrade && operation.contract.secType.startsWith('CRYPTO')) {
        return { ...waiting, title: 'The broker has taken the order', text: `${whole} ${untold}` };
      }
      return { ...waiting, text: `${whole} ${untold} If the market is closed, that happens when it opens. You can cancel it until then.` };
    }
    case 'cancelled':
      return { kind: 'ended', title: titleNow, text: whole };
    case 'user-rejected':
      return { kind: 'ended', title: 'You rejected it', text: `Nothing was sent. ${whole}` };
    case 'withdrawn':
      return { kind: 'ended', title: 'The agent has withdrawn it', text: `Nothing was sent. ${whole}` };
    case 'rejected': {
      if (isRefusedByLedger(error)) {
        const text = capitalize(plain(error, here).replace(/^Not sent: /, ''));
        if (isStopBack) return { kind: 'refused', title: stopMissingTitle, text };
        return { kind: 'refused', title: `Not sent: ${shortOperationName(words)}`, text };
      }
      const why = error && withFullStop(capitalize(withNumbersOfReader(plain(reasonWords(error), here), formats)));
      if (isStopBack) return { kind: 'refused', title: stopMissingTitle, text: [why, placeAnew].filter(Boolean).join(' ') };
      const end = order && endOf(order); // perhaps since then only
      const isSaid = /^Nothing was |order is as it was/.test(why);
      const orderNow = end
        ? `${orderSentence(order, formats)}. ${endWords(order, end, formats)}.`
        : `${isSaid ? 'The order' : 'Nothing was changed'}: ${words.order ?? sentenceOf(words)}.`;
      const consequence = !isTrade ? orderNow : !isSaid && 'Nothing of it was bought or sold.';
      return {
        kind: 'refused',
        // A stop would read as a sale.
        title: `Not carried out: ${isStop ? shortOperationName(words) : words.deed}`,
        text: [why, consequence].filter(Boolean).join(' '),
      };
    }
    case 'unknown':
      break;
  }
  if (isTrade && orderId !== undefined) {
    return { kind: 'unknown', title: 'The order has ended, and the broker doesn’t tell how', text: `${titleNow}. ${whole}` };
  }
  if (isStopBack) {
    return { kind: 'unknown', title: 'Nobody knows yet whether the stop is back', text: `The broker’s answer was lost. ${placeAnew}` };
  }
  const next = isTrade
    ? 'The broker’s answer was lost. We look for the order for a day, and send nothing twice. Look at the broker before you place it again.'
    : 'The broker has not confirmed it. The order will tell within minutes whether it arrived.'; // it may have said that it will try
  return { kind: 'unknown', title: 'Nobody knows yet whether it was sent', text: `${next} ${whole}` };
}

function endOf({ orderState }: NamedOrder): 'filled' | 'cancelled' | undefined {
  if (!orderState || isWorking({ orderState })) return undefined;
  return orderState.status === 'Filled' ? 'filled' : 'cancelled';
}

/** What an order has come to that waits no more. */
function endWords(order: NamedOrder, status: 'filled' | 'cancelled', formats: NumberFormats): string {
  const fill = { filledQty: order.order.filledQuantity ?? '', filledPrice: order.avgFillPrice ?? '' };
  return capitalize(outcomeWords({ action: 'placeOrder', success: true, status, ...fill }, formats, order.contract));
}

const isAtMarket = (operation: JsonOperation): boolean =>
  operation.action === 'closePosition' || (operation.action === 'placeOrder' && operation.order.orderType === 'MKT');
