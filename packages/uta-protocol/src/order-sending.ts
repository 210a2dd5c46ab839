// What every broker engine needs to send orders with the owner's money:
//
//   const problem = orderProblem(order, tpsl, { priceStep: '0.01', quantityStep: '1', minQuantity: '1' });
//   if (problem !== undefined) return refusedResult(problem);
//   return sendOrder({
//     clock,
//     send: (clientId) => ...,     // asks the broker once; nothing when its answer names no order
//     find: (clientId) => ...,     // the order of that client id; nothing when the broker doesn't know it
//     isRefused: (error) => ...,   // the broker itself has said no to this order, so it isn't there
//     retryAfterMs: (error) => ..., // how long the broker wants no requests, where it has had too many
//     isTurnedAway: (error) => ..., // something has said no without looking at the order, so an earlier copy of it may be there
//   });
//
// An id that an engine gives out is all that it gets back after a restart, so `orderIdOf` puts what else the broker wants to
// know into it. A change goes through `changeOrder`, a cancellation through `cancelOrder`. All that asks something before goes through
// `sendAfterQuestions`, which learns by `noteChange` that a request for a change goes out, and by an `UnsentError` that it didn't.
import { AsyncLocalStorage } from 'node:async_hooks';
import { randomUUID } from 'node:crypto';
import { pause, type Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import type { Order } from '@corvask/ibkr/order.ts';
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import { Decimal } from 'decimal.js';
import { BrokerError, isTransportFailure } from './broker-error.ts';
import type { OpenOrder, OrderChanges, PlaceOrderResult, Tpsl } from './broker.ts';
import { isWorking, type Amount } from './holding.ts';
import { closableQuantity, closeProblem, unclosableRestNote, stepProblem } from './order-steps.ts';

/** What a broker cannot do exactly as it was approved. */
export class OrderRefused extends Error {
  override name = 'OrderRefused';
}
export const refuse = (reason: string): never => {
  throw new OrderRefused(reason);
};

/** For `requestProblem`: why `prepare` refuses an order before it is sent. What else fails, is thrown, and says nothing of the order. */
export const refusalOf = (prepare: () => Promise<unknown>): Promise<string | undefined> =>
  prepare().then(
    () => undefined,
    (error: unknown) => {
      if (error instanceof OrderRefused) return error.message;
      throw error;
    },
  );

export const refusedResult = (error: string, retryAfterMs?: number): PlaceOrderResult => ({
  success: false,
  error,
  ...(retryAfterMs !== undefined && { retryAfterMs }),
});

export type AcceptedResult = PlaceOrderResult & Pick<OpenOrder, 'orderState'>;
/** The answer of an order that the broker has. */
export const acceptedResult = ({ orderId, orderState }: Pick<OpenOrder, 'orderId' | 'orderState'>): AcceptedResult => ({
  success: true,
  orderId,
  orderState,
});
/** The same of an order that was read, so that nobody has to ask for it again. */
export const readResult = (order: OpenOrder): AcceptedResult => ({ ...acceptedResult(order), order });

// Ids

/** What an order id holds: the broker's own, the native key, and the kind of an order that is kept in a list of its own. */
export interface OrderIdParts {
  id: string;
  key: string;
  kind?: string | undefined;
}

/** "1001@BTC/USDT", or "1001!trigger@BTC/USDT" with a kind. */
export const orderIdOf = ({ id, key, kind }: OrderIdParts): string => `${id}${kind ? `!${kind}` : ''}@${key}`;

export function parseOrderId(orderId: string): OrderIdParts | undefined {
  const [, id, kind, key] = /^([^!@]+)(?:!([^@]+))?@(.+)$/s.exec(orderId) ?? [];
  return id === undefined || key === undefined ? undefined : { id, key, ...(kind !== undefined && { kind }) };
}

// Questions before an order

/** A silent broker is asked once more, one that breaks off several times. */
const retryWithinMs = 20_000;
const firstPauseMs = 500;

/** The requests for changes of one `sendAfterQuestions`. Others may send theirs beside it. */
const changesOfAct = new AsyncLocalStorage<{ count: number }>();
export function noteChange(): void {
  const changes = changesOfAct.getStore();
  if (changes) changes.count += 1;
}
export const hasSentChange = (): boolean => (changesOfAct.getStore()?.count ?? 0) > 0;

/** A request for a change has found no way to the broker. It goes out anew, as after a lost question. */
export class UnsentError extends BrokerError {
  constructor(message: string) {
    super('NETWORK', message);
  }
}

/**
 * Runs `act`, which asks first and sends then, and begins anew when a question was lost on its way: the stop of a position may just have been
 * cancelled for its sale, which must not fail over one broken connection. Once something has been sent, nothing is repeated. Where a question
 * fails for good, no order was sent, and the answer says so.
 */
export async function sendAfterQuestions({
  clock,
  broker,
  act,
  reasonOf = errorMessage,
}: {
  clock: Clock;
  /** As the owner knows it. */
  broker: string;
  act: () => Promise<PlaceOrderResult>;
  reasonOf?: (error: unknown) => string;
}): Promise<PlaceOrderResult> {
  const started = clock.elapsed();
  const changes = { count: 0 };
  for (let pauseMs = firstPauseMs; ; pauseMs *= 2) {
    try {
      return await changesOfAct.run(changes, act);
    } catch (error) {
      if (error instanceof OrderRefused) return refusedResult(error.message);
      if (error instanceof UnsentError) changes.count = Math.max(0, changes.count - 1); // it was noted before it turned out
      if (changes.count > 0) throw error;
      const { code, retryAfterMs } = BrokerError.from(error);
      if (code !== 'NETWORK' || clock.elapsed() - started + pauseMs > retryWithinMs) {
        const reason = error instanceof UnsentError ? error.message : reasonOf(error);
        // Words such as "gateway timeout" would read as if the order had been lost on its way.
        const words = isTransportFailure(new Error(reason)) ? `${broker} did not answer a question before it` : reason;
        return refusedResult(`Nothing was sent: ${words}`, retryAfterMs ?? (code === 'NETWORK' ? 0 : undefined));
      }
      await pause(pauseMs, clock);
    }
  }
}

// Lost answers

const maxLookMs = 10_000;
const lookPauseMs = 1000;
/** So many answers that there is no such order are believed. A broker that lags, or comes back from maintenance, may give one or two. */
export const MIN_ABSENCES = 3;

interface AnswerRules {
  clock: Clock;
  /** Whether the broker itself said no, for a reason that lies in the order or the account. */
  isRefused: (error: unknown) => boolean;
  /**
   * Whether the request was turned away before the broker looked at the order, such as by a limit, a wrong clock or a proxy. A proxy that
   * sends a request twice causes this as well: the first copy is carried out, the second one turned away.
   */
  isTurnedAway?: (error: unknown) => boolean;
  /** How long the broker takes no requests, where this one was too many. */
  retryAfterMs?: (error: unknown) => number | undefined;
  /** What to say of an error; its message where nothing is given. */
  reasonOf?: (error: unknown) => string;
}

export interface OrderSending extends AnswerRules {
  /** A caller gives one to find the order by it later. Without it, a new one is made. */
  clientId?: string | undefined;
  /** Sends the order, once. An answer that names no order is nothing. */
  send: (clientId: string) => Promise<PlaceOrderResult | undefined>;
  /** The order as it is now, or nothing when the broker does not know the id. */
  find: (clientId: string) => Promise<PlaceOrderResult | undefined>;
}

/** 32 hexadecimal digits. */
export const newClientId = (): string => randomUUID().replaceAll('-', '');

/**
 * Sends an order once, under a client id of its own. Unless the broker itself answers, the order is looked up. One that was turned away
 * and isn't there is refused. One whose answer was lost may still be on its way, so that is a failure "NETWORK", as is a failed look.
 */
export async function sendOrder({
  clock,
  isRefused,
  isTurnedAway = () => false,
  retryAfterMs = () => undefined,
  reasonOf = errorMessage,
  clientId = newClientId(),
  send,
  find,
}: OrderSending): Promise<PlaceOrderResult> {
  let failure: unknown;
  try {
    const answer = await send(clientId);
    if (answer !== undefined) return answer;
  } catch (error) {
    if (error instanceof UnsentError) throw error;
    if (isRefused(error)) return refusedResult(reasonOf(error));
    failure = error;
  }
  let absences = 0;
  const look = async () => {
    const order = await find(clientId);
    absences += 1;
    return order;
  };
  const sentOrder = await readUntil(clock, look, (order) => order !== undefined);
  if (sentOrder !== undefined) return sentOrder;
  const reason = failure === undefined ? 'it named no order' : reasonOf(failure);
  if (absences >= MIN_ABSENCES && isTurnedAway(failure)) return { ...refusedResult(reason, retryAfterMs(failure)), mayTurnUp: true };
  throw new BrokerError('NETWORK', `The broker's answer to the order was lost: ${reason}`, { retryAfterMs: retryAfterMs(failure) });
}

/**
 * The answer to an order with what has become of it: a limit may be reached already, and what cannot wait has ended within moments. `read`
 * gives it as it is now.
 */
export async function resultWithOutcome(
  result: PlaceOrderResult,
  { orderType, tif }: Order,
  clock: Clock,
  read: (orderId: string) => Promise<AcceptedResult | undefined>,
): Promise<PlaceOrderResult> {
  const { orderId } = result;
  if (!orderId) return result;
  const endsAtOnce = orderType === 'MKT' || (orderType === 'LMT' && ['IOC', 'FOK'].includes(tif));
  const now = await readUntil(
    clock,
    () => read(orderId),
    (found) => found !== undefined && hasEnded(found),
    { forMs: endsAtOnce ? 2000 : 0, everyMs: 200, growth: 2 },
  );
  return { ...result, ...now };
}

export interface OrderChange extends AnswerRules {
  /** Asks for the change, once. */
  send: () => Promise<unknown>;
  read: () => Promise<OpenOrder | undefined>;
  /** Whether the order shows the change. */
  isDone: (order: OpenOrder) => boolean;
}

/**
 * Changes an order. Some brokers cancel it for that, and may refuse the one that is to take its place: it was not changed then, whatever they have
 * answered.
 */
export async function changeOrder(change: OrderChange): Promise<PlaceOrderResult> {
  const result = await changeOrCancel(change);
  return result.orderState?.status === 'Cancelled' ? refusedResult('The order was not changed: it is cancelled') : result;
}

/**
 * Where a new order takes the place of a changed one, it would trade once more what that one has filled on the way. So it is made smaller, or
 * cancelled. `before` is the old order as it has ended.
 */
export async function tradeTheRest(
  changed: PlaceOrderResult,
  before: Pick<OpenOrder, 'order'> | undefined,
  { modify, cancel }: Record<'modify' | 'cancel', (orderId: string, changes: OrderChanges) => Promise<PlaceOrderResult>>,
): Promise<PlaceOrderResult> {
  const { order: { order, orderState } = {}, orderId = '' } = changed;
  const filled = before?.order.filledQuantity;
  if (!isSetDecimal(filled) || order === undefined || orderState === undefined) return changed;
  if (isSetDecimal(order.filledQuantity)) {
    const warningText = `${filled.toFixed()} had filled just before the change, and the changed order is for ${order.totalQuantity.toFixed()} more`;
    return { ...changed, orderState: { ...orderState, warningText } };
  }
  const totalQuantity = order.totalQuantity.sub(filled);
  const smaller = totalQuantity.gt(0) ? await modify(orderId, { totalQuantity }).catch(() => undefined) : undefined;
  if (smaller?.success) return smaller;
  await cancel(orderId, {});
  return refusedResult(`${filled.toFixed()} had filled just before the change, and the rest was cancelled: place another for it`);
}

/** Whatever became of the answer, what counts is the order. */
async function changeOrCancel({
  clock,
  isRefused,
  isTurnedAway = () => false,
  reasonOf = errorMessage,
  send,
  read,
  isDone,
}: OrderChange): Promise<PlaceOrderResult> {
  let failure: unknown;
  try {
    await send();
  } catch (error) {
    if (error instanceof UnsentError) throw error;
    if (isRefused(error)) return refusedResult(reasonOf(error));
    failure = error;
  }
  const order = await readUntil(clock, read, (found) => found !== undefined && isDone(found));
  if (order === undefined) {
    throw new BrokerError(
      'NETWORK',
      `The order could not be read after the change${failure === undefined ? '' : `: ${reasonOf(failure)}`}`,
    );
  }
  if (failure === undefined || isDone(order)) return readResult(order);
  if (isTurnedAway(failure)) return refusedResult(reasonOf(failure));
  const reason = `The order is as it was (${order.orderState.status}), and the broker's answer was lost: ${reasonOf(failure)}`;
  return { ...refusedResult(reason), wasLost: true };
}

/** Whether nothing of an order can fill any more. */
export const hasEnded = (order: Pick<OpenOrder, 'orderState'>): boolean => !isWorking(order);

/**
 * Cancels an order. One that was cancelled before, such as together with another exit, is just that. A request that was lost goes out again
 * and again, since it may arrive twice: a stop that stays by mistake would open a position once its own is closed.
 */
export async function cancelOrder({ send, read, ...request }: Omit<OrderChange, 'isDone'>): Promise<PlaceOrderResult> {
  const { clock, isRefused } = request;
  const started = clock.elapsed();
  let failure: unknown;
  const sendUntilHeard = async () => {
    for (let pauseMs = firstPauseMs; ; pauseMs *= 2) {
      try {
        return await send();
      } catch (error) {
        failure ??= error; // the refusal of another copy says nothing of the first
        if (isRefused(error) || error instanceof UnsentError || clock.elapsed() - started + pauseMs > retryWithinMs) throw failure;
      }
      await pause(pauseMs, clock);
    }
  };
  const { wasLost: _, ...result } = await changeOrCancel({ ...request, send: sendUntilHeard, read, isDone: hasEnded });
  if (result.success) return result;
  const order = await read().catch(() => undefined);
  if (order?.orderState.status === 'Cancelled') return acceptedResult(order);
  return isRefused(failure) ? result : { ...result, retryAfterMs: 0 };
}

/**
 * Reads again and again until `isEnough` holds for the answer, but only for a while. Gives the last answer; a failed read is none. Each pause is
 * `growth` times as long as the one before it.
 */
export async function readUntil<T>(
  clock: Clock,
  read: () => Promise<T | undefined>,
  isEnough: (found: T | undefined) => boolean,
  { forMs = maxLookMs, everyMs = lookPauseMs, growth = 1 }: { forMs?: number; everyMs?: number; growth?: number } = {},
): Promise<T | undefined> {
  const started = clock.elapsed();
  let last: T | undefined;
  for (let pauseMs = everyMs; ; pauseMs *= growth) {
    last = (await read().catch(() => undefined)) ?? last;
    if (isEnough(last) || clock.elapsed() - started + pauseMs > forMs) return last;
    await pause(pauseMs, clock);
  }
}

// Exact amounts

export interface OrderSteps {
  /** Where it depends on the price, a function of that. */
  priceStep?: Amount | ((price: Decimal) => Amount) | undefined;
  quantityStep?: Amount | undefined;
  minQuantity?: Amount | undefined;
  maxQuantity?: Amount | undefined;
}

/**
 * What a broker would refuse, or silently round, in the amounts of an order: the owner approved these and no others. Names the
 * nearest amounts that are allowed.
 */
export function orderProblem(order: Partial<Order>, tpsl: Tpsl | undefined, steps: OrderSteps): string | undefined {
  const { takeProfit, stopLoss } = tpsl ?? {};
  const prices: [string, Amount | undefined][] = [
    ['limit price', order.lmtPrice],
    ['stop price', order.auxPrice],
    ['take-profit price', takeProfit?.price],
    ['stop-loss price', stopLoss?.price],
    ['stop-loss limit price', stopLoss?.limitPrice],
  ];
  for (const [name, given] of prices) {
    const price = given === undefined ? undefined : new Decimal(given);
    if (!isSetDecimal(price)) continue;
    const step = typeof steps.priceStep === 'function' ? steps.priceStep(price) : steps.priceStep;
    const problem = stepProblem(name, price, step);
    if (problem !== undefined) return problem;
  }
  if (!isSetDecimal(order.totalQuantity)) return undefined;
  const quantity = new Decimal(order.totalQuantity);
  const { quantityStep, minQuantity, maxQuantity } = steps;
  if (minQuantity !== undefined && quantity.lt(minQuantity)) {
    return `The quantity ${quantity.toFixed()} is below the smallest order of ${new Decimal(minQuantity).toFixed()}`;
  }
  if (maxQuantity !== undefined && quantity.gt(maxQuantity)) {
    return `The quantity ${quantity.toFixed()} is above the largest order of ${new Decimal(maxQuantity).toFixed()}`;
  }
  return stepProblem('quantity', quantity, quantityStep);
}

/** Closes a whole position as far as the broker's steps allow. Dividends and splits leave fractions that no order can have. */
export async function closeWholePosition({
  size,
  step,
  send,
}: {
  size: Decimal;
  step?: Amount | undefined;
  send: (quantity: Decimal) => Promise<PlaceOrderResult>;
}): Promise<PlaceOrderResult> {
  const problem = closeProblem(size, step);
  if (problem !== undefined) return refusedResult(problem);
  const result = await send(closableQuantity(size, step));
  const rest = unclosableRestNote(size, step);
  if (!result.success || rest === undefined) return result;
  const remarks = [result.orderState?.warningText, rest].filter(Boolean);
  return { ...result, orderState: { status: 'Submitted', ...result.orderState, warningText: remarks.join('. ') } };
}
