// Orders for shares and options in dollars wait for the exchanges in New York. An account's market clock tells their hours.
import type { JsonOperation } from './account-readings.ts';
import { isAtMarket } from './holding.ts';
import type { NumberFormats } from './number-formats.ts';

export const followsMarketClock = (operation: JsonOperation): boolean =>
  'contract' in operation && ['STK', 'OPT'].includes(operation.contract.secType) && operation.contract.currency === 'USD';

/** What becomes of an order that is at the broker before the exchanges open. Nothing where it is as it says itself. */
export function closedMarketWords(operation: JsonOperation, nextOpening: string | undefined, { time }: NumberFormats): string | undefined {
  if (nextOpening === undefined || !followsMarketClock(operation)) return undefined;
  const order = operation.action === 'placeOrder' ? operation.order : undefined;
  if (order && (order.outsideRth || !['DAY', ''].includes(order.tif))) return undefined;
  const then = !order || isAtMarket(order) ? 'It is carried out then, and you can cancel it before.' : 'The order is valid for that day.';
  return `The market is closed until ${time(Date.parse(nextOpening))}. ${then}`;
}
