// Orders for shares and options in dollars wait for the exchanges in New York. An account's market clock tells their hours.
import type { Contract } from '@corvask/ibkr/contract.ts';
import type { JsonOperation } from './account-readings.ts';
import type { MarketClock } from './broker.ts';
import { isAtMarket } from './holding.ts';
import type { JsonForm } from './json-form.ts';
import type { NumberFormats } from './number-formats.ts';

/** When they open, while they are closed. */
export const nextOpeningOf = (market: JsonForm<MarketClock> | undefined, now: number): string | undefined =>
  market?.isOpen === false && market.nextOpen && Date.parse(market.nextOpen) > now ? market.nextOpen : undefined;

/** As brokers name them. Others have shares in dollars, too, such as London most funds. "SMART" leaves it to the broker where it trades. */
const exchangesInNewYork = /^(?:NYSE|NASDAQ|ISLAND|ARCA|AMEX|BATS|IEX|OTC|PINK|SMART$|$)/;

export const isInNewYork = ({ secType, currency, exchange = '', primaryExchange }: Partial<JsonForm<Contract>>): boolean =>
  currency === 'USD' && (secType === 'OPT' || (secType === 'STK' && exchangesInNewYork.test(primaryExchange || exchange)));
export const followsMarketClock = (operation: JsonOperation): boolean => 'contract' in operation && isInNewYork(operation.contract);

/** Whether an order waits for the exchanges to open, and not as it says itself anyway. */
export function waitsForOpening(operation: JsonOperation): boolean {
  if (!followsMarketClock(operation)) return false;
  if (operation.action !== 'placeOrder') return true;
  const { order } = operation;
  return !order.outsideRth && (['DAY', ''].includes(order.tif) || (order.tif === 'GTC' && isAtMarket(order)));
}

export const closedMarketWords = (nextOpening: string, { time }: NumberFormats): string =>
  `The stock market is closed until ${time(Date.parse(nextOpening))}.`;
