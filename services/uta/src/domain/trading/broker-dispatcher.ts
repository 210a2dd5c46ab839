// Turns each staged operation of a push into one call to the broker. Nothing that may have arrived is ever sent a second time.
import type { Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import type { IBroker, OpenOrder, PlaceOrderResult, Position } from '@corvask/uta-protocol/broker.ts';
import { outcomeUnknownText, type Operation } from '@corvask/uta-protocol/ledger.ts';
import { refusedResult } from '@corvask/uta-protocol/order-sending.ts';
import { assertFitsPosition } from './feasible-operation.ts';
import type { CommitContext } from './git/operation-sending.ts';
import { neverArrivedText } from './git/operation-result.ts';
import { mayHaveUnnamedOrder } from './git/order-record.ts';
import type { Dispatch } from './guards/guard-pipeline.ts';
import { finalFill, sideOf } from './broker-order.ts';
import type { Holdings } from './holdings.ts';
import type { OrdersBeside } from './orders-beside.ts';
import { outlivingWarning, type OutlivingWarning } from './outliving-orders.ts';
import { timeLimiter, tradeProblem } from './trade-obstacles.ts';
import { isAbsent } from './unanswered-orders.ts';

const leftOutExitsText = 'This paper account keeps no exits, so they were left out: place a stop of its own once it is bought';

const untoldOrdersText = 'The broker did not tell at that moment which other orders still wait: see whether one would open a new position';

export interface BrokerDispatcherOptions {
  broker: IBroker;
  clock: Clock;
  readPositions: () => Promise<Position[]>;
  /** Hears what orders from here have filled. */
  holdings: Holdings;
  /** Hears that something has gone out. */
  ordersBeside: OrdersBeside;
  /** Gives an order that an engine has read its identity in the account. */
  stampOrder?: (order: OpenOrder) => OpenOrder;
  /** Whether the ledger knows orders for the instrument that waited when the push began. */
  mayHaveOrders: (contract: Contract) => boolean;
  /** Hears of orders that are cancelled for sure. */
  noteCancelled?: (orderId: string) => void;
  /** The last check before an operation goes out. Throws when the account may not send it, or was closed while it waited. */
  assertMaySend: (operation: Operation) => void;
}

export function brokerDispatcher(options: BrokerDispatcherOptions): Dispatch {
  const { broker, clock, holdings, ordersBeside, readPositions, assertMaySend, stampOrder = (order) => order } = options;
  const readInTime = timeLimiter(clock);
  const send = (operation: Operation): Promise<PlaceOrderResult> => {
    switch (operation.action) {
      case 'placeOrder':
        return broker.placeOrder(operation.contract, operation.order, operation.tpsl, operation.clientOrderId);
      case 'modifyOrder':
        return broker.modifyOrder(operation.orderId, operation.changes);
      case 'closePosition':
        return broker.closePosition(operation.contract, operation.quantity, operation.clientOrderId);
      case 'cancelOrder':
        return broker.cancelOrder(operation.orderId);
      default:
        throw new Error(`Unknown operation action: ${operation.action}`);
    }
  };

  /** Behind that place, an order has gone out, and may have filled by the time of its answer. */
  const noteAnswer = (operation: Operation, { order, orderId = '', legs = [] }: Partial<PlaceOrderResult>, place: number): void => {
    const isNew = 'contract' in operation || (operation.action === 'modifyOrder' && operation.orderId !== orderId);
    if (isNew && orderId) holdings.noteSent(orderId, legs, place);
    const sent = operation.action === 'placeOrder' && { ...operation, orderId, orderState: { status: 'Submitted' } };
    const told = order ? stampOrder(order) : sent;
    if (told) holdings.noteOrder(told);
  };

  /**
   * Adds what an order that ended at once has filled, and which others would go on without the position that it ends. A fill that is
   * not told in time, the next synchronisation asks for again.
   */
  const withOutcome = async (
    { order: readByEngine, ...answer }: Partial<PlaceOrderResult>,
    operation: Operation,
    commit: Pick<CommitContext, 'otherOperations' | 'orderIds' | 'termsOf'>,
  ): Promise<Partial<PlaceOrderResult>> => {
    const { success, orderId, orderState } = answer;
    const isDone = ['Filled', 'Cancelled'].includes(orderState?.status ?? '');
    if (success && isDone && operation.action === 'cancelOrder') options.noteCancelled?.(operation.orderId);
    const contract = 'contract' in operation && operation.contract;
    const isClose = operation.action === 'closePosition';
    if (success !== true || !orderId || !(isDone || contract)) return answer;
    // One that waits is what was sent.
    const waiting = !isDone && orderState && operation.action === 'placeOrder' && { ...operation, orderId, orderState };
    const isWhole = readByEngine && (!isDone || finalFill(readByEngine));
    const order = waiting || (isWhole ? readByEngine : await readInTime(broker.getOrder(orderId)));
    const outcome = { ...answer, ...(order && finalFill(order)), ...(order && isClose && sideOf(order)) };
    if (!orderState || !contract) return outcome;
    /** Undefined where the broker doesn't tell in time which orders wait. */
    const outliving =
      order &&
      (await readInTime(
        outlivingWarning({ ...options, ...commit, isClose }, contract, order).then((warning): Partial<OutlivingWarning> => warning ?? {}),
      ));
    const isClosedAmongOrders = isClose && options.mayHaveOrders(contract);
    const warnings = [
      orderState.warningText,
      broker.brokerEngine === 'mock' && operation.action === 'placeOrder' && operation.tpsl && leftOutExitsText,
      outliving ? outliving.warningText : isClosedAmongOrders && untoldOrdersText,
    ].filter(Boolean);
    return warnings.length === 0 ? outcome : { ...outcome, orderState: { ...orderState, ...outliving, warningText: warnings.join('. ') } };
  };

  /** One attempt: the last checks, the call, and what its answer says. */
  const attempt = async (
    operation: Operation,
    { lateProblem, isWayOut, ...commit }: CommitContext = {},
  ): Promise<Partial<PlaceOrderResult>> => {
    const needsPosition = operation.action === 'closePosition' ? operation.quantity : operation.action === 'placeOrder' && operation.tpsl;
    const [positions, obstacle] = await Promise.all([
      needsPosition ? readPositions() : undefined,
      operation.action === 'closePosition'
        ? tradeProblem(operation, { broker, clock, before: [], readOrdersBeside: ordersBeside.readAgain })
        : undefined,
    ]);
    if (positions) assertFitsPosition(operation, positions);
    if (obstacle) throw new Error(obstacle);
    const late = await lateProblem?.();
    if (late) throw new Error(late);
    assertMaySend(operation);
    const { place } = holdings;
    const lost = async (reason: string, retryAfterMs?: number): Promise<PlaceOrderResult> => {
      if (isWayOut && 'contract' in operation && (await isAbsent(operation, options)))
        return { ...refusedResult(neverArrivedText, retryAfterMs), mayTurnUp: true };
      if (operation.action === 'placeOrder') holdings.noteLost(operation);
      return { ...refusedResult(`${reason} (${outcomeUnknownText})`, retryAfterMs), wasLost: true };
    };
    // An engine pack's answer reaches the ledger unchecked, so it is checked here.
    let answer: Partial<PlaceOrderResult> | null | undefined;
    try {
      answer = await send(operation);
    } catch (error) {
      const { permanent, retryAfterMs } = BrokerError.from(error);
      if (permanent) throw error;
      return lost(errorMessage(error), retryAfterMs);
    } finally {
      ordersBeside.forget();
    }
    if (!isAnswer(answer)) return Object.assign(await lost('Invalid response from trading engine'), { answer });
    if (answer.wasLost) return lost(answer.error ?? '', answer.retryAfterMs);
    if (answer.success) noteAnswer(operation, answer, place);
    return withOutcome(answer, operation, commit);
  };

  return async (operation, context) => {
    const { earlier } = context ?? {};
    if (!earlier || operation.action === 'cancelOrder' || !mayHaveUnnamedOrder(earlier)) return attempt(operation, context);
    if (!('contract' in operation) || !(await isAbsent(operation, options))) return earlier.raw;
    const answer = await attempt(operation, context).catch((error: unknown) => refusedResult(errorMessage(error)));
    // The first copy may have come in between, which is why the second is refused: the ledger goes on looking for it.
    return answer.success ? answer : { ...answer, wasSentTwice: true };
  };
}

/** Whether the broker says yes or no. Anything else, such as nothing or the text of a web page, refuses no order. */
const isAnswer = (answer: Partial<PlaceOrderResult> | null | undefined): answer is Partial<PlaceOrderResult> =>
  typeof answer?.success === 'boolean' || Boolean(answer?.error);
