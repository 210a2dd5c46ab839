// Turns each staged operation of a push into one call to the broker. Nothing that may have arrived is ever sent a second time.
import type { Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import type { IBroker, PlaceOrderResult, Position } from '@corvask/uta-protocol/broker.ts';
import { holdingKey } from '@corvask/uta-protocol/holding.ts';
import { outcomeUnknownText, type Operation } from '@corvask/uta-protocol/ledger.ts';
import { readUntil, refusedResult, MIN_ABSENCES } from '@corvask/uta-protocol/order-sending.ts';
import { assertFitsPosition } from './feasible-operation.ts';
import type { LedgerReader } from './git/ledger-reader.ts';
import type { CommitContext } from './git/operation-sending.ts';
import { mayHaveUnnamedOrder } from './git/order-record.ts';
import type { Dispatch } from './guards/guard-pipeline.ts';
import { finalFill, sideOf } from './broker-order.ts';
import { outlivingWarning, type OutlivingContext } from './outliving-orders.ts';
import { timeLimiter, tradeProblem } from './trade-obstacles.ts';

const leftOutExitsText = 'This paper account keeps no exits, so they were left out: place a stop of its own once it is bought';

const untoldOrdersText =
  'The broker does not tell now which other orders still wait: see whether there are some, since they would open a new position';

export interface BrokerDispatcherOptions {
  broker: IBroker;
  clock: Clock;
  readPositions: () => Promise<Position[]>;
  lastPositions: () => readonly Position[] | undefined;
  /** Whether the ledger knows an order as one that came with another, to end its position. */
  isExit: (orderId: string) => boolean;
  isListBehind: LedgerReader['isListBehind'];
  /** Whether the ledger knows orders for the instrument that waited when the push began. */
  mayHaveOrders: (contract: Contract) => boolean;
  /** Hears of orders that are cancelled for sure. */
  noteCancelled?: (orderId: string) => void;
  /** The last check before an operation goes out. Throws when the account may not send it, or was closed while it waited. */
  assertMaySend: (operation: Operation) => void;
}

export function brokerDispatcher(options: BrokerDispatcherOptions): Dispatch {
  const { broker, clock, readPositions, assertMaySend } = options;
  const readInTime = timeLimiter(clock);
  /** What was traded here since positions were told last: of that it isn't known how much was held before the next order. */
  let traded: { since?: readonly Position[] | undefined; holdings: Set<string> } = { holdings: new Set() };
  const positionsBefore = (contract: Contract): readonly Position[] | undefined => {
    const since = options.lastPositions();
    if (since !== traded.since) traded = { since, holdings: new Set() };
    const wasTraded = traded.holdings.has(holdingKey(contract));
    traded.holdings.add(holdingKey(contract));
    return wasTraded ? undefined : since;
  };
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

  /**
   * Adds what an order that ended at once has filled, and which others would go on without the position that it ends. A fill that is
   * not told in time, the next synchronisation asks for again.
   */
  const withOutcome = async (
    { order: readByEngine, ...answer }: Partial<PlaceOrderResult>,
    operation: Operation,
    context: Pick<OutlivingContext, 'operations' | 'filledOrders' | 'heldBefore'>,
  ): Promise<Partial<PlaceOrderResult>> => {
    const { success, orderId, orderState } = answer;
    const isDone = ['Filled', 'Cancelled'].includes(orderState?.status ?? '');
    if (success && isDone && operation.action === 'cancelOrder') options.noteCancelled?.(operation.orderId);
    const contract = 'contract' in operation && operation.contract;
    if (success !== true || !orderId || !(isDone || contract)) return answer;
    // One that waits is what was sent.
    const waiting = !isDone && orderState && operation.action === 'placeOrder' && { ...operation, orderId, orderState };
    const isWhole = readByEngine && (!isDone || finalFill(readByEngine));
    const order = waiting || (isWhole ? readByEngine : await readInTime(broker.getOrder(orderId)));
    const outcome = { ...answer, ...(order && finalFill(order)), ...(order && operation.action === 'closePosition' && sideOf(order)) };
    if (!orderState || !contract) return outcome;
    /** Undefined where the broker doesn't tell in time which orders wait. */
    const outlivingText =
      order &&
      (await readInTime(
        outlivingWarning({ ...options, ...context }, contract, { ...order, legs: answer.legs }).then((warning) => warning ?? ''),
      ));
    const isClosedAmongOrders = operation.action === 'closePosition' && options.mayHaveOrders(contract);
    const warnings = [
      orderState.warningText,
      broker.brokerEngine === 'mock' && operation.action === 'placeOrder' && operation.tpsl && leftOutExitsText,
      outlivingText ?? (isClosedAmongOrders && untoldOrdersText),
    ].filter(Boolean);
    return warnings.length === 0 ? outcome : { ...outcome, orderState: { ...orderState, warningText: warnings.join('. ') } };
  };

  /** One attempt: the last checks, the call, and what its answer says. */
  const attempt = async (
    operation: Operation,
    { otherOperations: operations = [], filledOrders = [], lateProblem }: CommitContext = {},
  ): Promise<Partial<PlaceOrderResult>> => {
    const needsPosition = operation.action === 'closePosition' ? operation.quantity : operation.action === 'placeOrder' && operation.tpsl;
    const [positions, obstacle] = await Promise.all([
      needsPosition ? readPositions() : undefined,
      operation.action === 'closePosition' ? tradeProblem(operation, { broker, clock, before: [] }) : undefined,
    ]);
    if (positions) assertFitsPosition(operation, positions);
    if (obstacle) throw new Error(obstacle);
    const late = await lateProblem?.();
    if (late) throw new Error(late);
    assertMaySend(operation);
    const heldBefore = 'contract' in operation ? positionsBefore(operation.contract) : undefined;
    // An engine pack's answer reaches the ledger unchecked, so it is checked here.
    let answer: Partial<PlaceOrderResult> | null | undefined;
    try {
      answer = await send(operation);
    } catch (error) {
      const { permanent, retryAfterMs } = BrokerError.from(error);
      if (permanent) throw error;
      return lostResult(errorMessage(error), retryAfterMs);
    }
    if (!isAnswer(answer)) {
      return Object.assign(lostResult('Invalid response from trading engine'), { answer });
    }
    if (answer.wasLost) return { ...answer, ...lostResult(answer.error ?? '') };
    return withOutcome(answer, operation, { operations, filledOrders, heldBefore });
  };

  /** Whether the broker says for sure that it doesn't have the order: a proxy may have sent a copy. */
  const isAbsent = async (operation: Operation): Promise<boolean> => {
    if (!broker.findSentOrder || !('contract' in operation) || !operation.clientOrderId) return false;
    const { clientOrderId, contract } = operation;
    const order = 'order' in operation ? operation.order : undefined;
    let absences = 0;
    const look = async () => {
      const [orderId] = await broker.findSentOrder!(clientOrderId, contract, order);
      if (orderId === undefined) absences += 1;
      return orderId;
    };
    const orderId = await readUntil(clock, look, (sent) => sent !== undefined || absences === MIN_ABSENCES);
    return orderId === undefined && absences === MIN_ABSENCES;
  };

  return async (operation, context) => {
    const { earlier } = context ?? {};
    if (!earlier || operation.action === 'cancelOrder' || !mayHaveUnnamedOrder(earlier)) return attempt(operation, context);
    if (!(await isAbsent(operation))) return earlier.raw;
    const answer = await attempt(operation, context).catch((error: unknown) => refusedResult(errorMessage(error)));
    // The first copy may have come in between, which is why the second is refused: the ledger goes on looking for it.
    return answer.success ? answer : { ...answer, wasSentTwice: true };
  };
}

const lostResult = (reason: string, retryAfterMs?: number): PlaceOrderResult => ({
  ...refusedResult(`${reason} (${outcomeUnknownText})`, retryAfterMs),
  wasLost: true,
});

/** Whether the broker says yes or no. Anything else, such as nothing or the text of a web page, refuses no order. */
const isAnswer = (answer: Partial<PlaceOrderResult> | null | undefined): answer is Partial<PlaceOrderResult> =>
  typeof answer?.success === 'boolean' || Boolean(answer?.error);
