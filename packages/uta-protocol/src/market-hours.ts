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

export const isOptionInNewYork = ({ secType, currency }: Partial<JsonForm<Contract>>): boolean => secType === 'OPT' && currency === 'USD';

export const isInNewYork = (contract: Partial<JsonForm<Contract>>): boolean => {
  const { secType, currency, exchange = '', primaryExchange } = contract;
  return isOptionInNewYork(contract) || (secType === 'STK' && currency === 'USD' && exchangesInNewYork.test(primaryExchange || exchange));
};
export const followsMarketClock = (operation: JsonOperation): operation is Extract<JsonOperation, { contract: unknown }> =>
  'contract' in operation && isInNewYork(operation.contract);

/** Whether an order waits until the exchanges open. An option whose last day is over by then is never traded. */
export function waitsForOpening(operation: JsonOperation, nextOpening: string): boolean {
  if (!followsMarketClock(operation) || hasExpired(operation.contract, Date.parse(nextOpening))) return false;
  return operation.action !== 'placeOrder' || !operation.order.outsideRth;
}

/** Whether an order says itself that it may wait for days. */
export const saysThatItWaits = (operation: JsonOperation): boolean =>
  operation.action === 'placeOrder' && !['DAY', ''].includes(operation.order.tif) && !isAtMarket(operation.order);

export const closedMarketWords = (nextOpening: string, { time }: NumberFormats): string =>
  `The stock market is closed until ${time(Date.parse(nextOpening))}.`;

const newYorkTime = new Intl.DateTimeFormat('sv-SE', { timeZone: 'America/New_York', dateStyle: 'short', timeStyle: 'short' });
const digitsOf = (text: string): string => text.replaceAll(/\D/g, '');

const hourMs = 3_600_000;

/** Back to the last day before today on which shares may have been traded, at the same time of day. What has happened since then is news. */
export function lastTradingDay(now: number): number {
  const day = new Date(now);
  const daysAgo = { 0: 2, 1: 3 }[day.getDay()] ?? 1; // holidays count as days
  return day.setDate(day.getDate() - daysAgo);
}

/**
 * The day for which an order is that is sent to New York then: from the close on, and at weekends, it is for the next one. Holidays count as days, and
 * before some the exchanges close earlier.
 */
function dayOfOrder(time: number, { outsideRth }: { outsideRth?: boolean }): number {
  const hoursToMidnight = outsideRth ? 4 : 8;
  const day = new Date(newYorkTime.format(time + hoursToMidnight * hourMs).slice(0, 10));
  const daysUntilOpen = { 6: 2, 0: 1 }[day.getUTCDay()] ?? 0;
  return day.setUTCDate(day.getUTCDate() + daysUntilOpen);
}

/** Whether the exchanges in New York have closed for the day of an order that was sent then. */
export const isDayOver = (order: { outsideRth?: boolean }, sentAt: number, now: number): boolean =>
  dayOfOrder(now, order) > dayOfOrder(sentAt, order);

/**
 * Whether the last day of an option or a future is over: of American options once their exchange has closed, else everywhere. Of some only the month is
 * known.
 */
export function hasExpired(contract: Partial<JsonForm<Contract>>, now: number): boolean {
  const { lastTradeDateOrContractMonth: date = '' } = contract;
  const day = digitsOf(new Date(now).toISOString().slice(0, 10)); // in New York it's never later
  if (date.length !== 8 || day < date) return false;
  return isOptionInNewYork(contract) ? digitsOf(newYorkTime.format(now)) > `${date}1615` : day > date;
}
