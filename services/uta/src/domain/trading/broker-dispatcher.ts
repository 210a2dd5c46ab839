// Turns each staged operation of a push into one call to the broker. Nothing is ever sent a second time.
import type { Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import { isSetDecimal } from '@corvask/ibkr/unset.ts';
import { isTransportFailure } from '@corvask/uta-protocol/broker-error.ts';
import type { IBroker, PlaceOrderResult, Position } from '@corvask/uta-protocol/broker.ts';
import type { Operation } from '@corvask/uta-protocol/ledger.ts';
import type { Decimal } from 'decimal.js';
import { toDecimal } from './position.ts';
import { endsWithin } from './time-limit.ts';

/** The order has gone out: asking for its price must not hold the push. */
const fillReadMs = 3000;

export interface BrokerDispatcherOptions {
  broker: IBroker;
  clock: Clock;
  readPositions: () => Promise<Position[]>;
  /** The broker may have taken an order although the call failed. */
  onOutcomeUnknown: () => void;
}

export function brokerDispatcher({ broker, clock, readPositions, onOutcomeUnknown }: BrokerDispatcherOptions) {
  const send = (operation: Operation): Promise<PlaceOrderResult> => {
    switch (operation.action) {
      case 'placeOrder':
        return broker.placeOrder(operation.contract, operation.order, operation.tpsl);
      case 'modifyOrder':
        return broker.modifyOrder(operation.orderId, operation.changes);
      case 'closePosition':
        return broker.closePosition(operation.contract, operation.quantity);
      case 'cancelOrder':
        return broker.cancelOrder(operation.orderId);
      default:
        throw new Error(`Unknown operation action: ${operation.action}`);
    }
  };

  /** What a settled order did. Nobody asks later: it is not followed any more. */
  const readFill = async (orderId: string) => {
    try {
      const found = await broker.getOrder(orderId);
      const quantity = found?.order.filledQuantity;
      return isSetDecimal(quantity) && quantity.gt(0) ? { filledQty: quantity.toFixed(), filledPrice: found?.avgFillPrice } : undefined;
    } catch {
      return undefined; // the order itself has gone well
    }
  };
  const withFill = async (answer: PlaceOrderResult): Promise<PlaceOrderResult> => {
    // What a pack answers is checked by nobody before the ledger.
    const { success, orderId, orderState } = (answer ?? {}) as Partial<PlaceOrderResult>;
    if (success !== true || !orderId || !['Filled', 'Cancelled'].includes(orderState?.status ?? '')) return answer;
    const reading = readFill(orderId);
    return (await endsWithin(reading, fillReadMs, clock)) ? { ...answer, ...(await reading) } : answer;
  };

  return async (operation: Operation): Promise<unknown> => {
    if (operation.action === 'closePosition' && operation.quantity !== undefined) {
      assertCloseQuantity(broker, operation.contract, operation.quantity, await readPositions());
    }
    let answer: PlaceOrderResult;
    try {
      answer = await send(operation);
    } catch (error) {
      if (!isTransportFailure(error)) throw error;
      onOutcomeUnknown();
      const advice = 'outcome unknown: check open orders before placing this again';
      throw new Error(`${errorMessage(error)} (${advice})`, { cause: error });
    }
    return withFill(answer);
  };
}

/** A close that is larger than its position would open one in the other direction. */
function assertCloseQuantity(broker: IBroker, contract: Contract, quantity: Decimal, positions: Position[]): void {
  const key = broker.getNativeKey(contract);
  const name = contract.symbol || contract.localSymbol || key;
  const position = positions.find((held) => broker.getNativeKey(held.contract) === key);
  if (position === undefined) {
    throw new Error(`closePosition: no open position found for ${name}. Refresh positions before retrying.`);
  }
  const size = toDecimal(position.quantity).abs();
  if (quantity.lte(size)) return;
  const advice = `Use a quantity no greater than ${size.toFixed()}, or omit qty to close the full position.`;
  throw new Error(`closePosition: quantity ${quantity.toFixed()} exceeds the open ${name} position size ${size.toFixed()}. ${advice}`);
}
