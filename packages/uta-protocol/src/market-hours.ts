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

/** Whether an order waits until the exchanges open, and not as it says itself anyway. An option whose last day is over by then is never traded. */
export function waitsForOpening(operation: JsonOperation, nextOpening: string): boolean {
  if (!followsMarketClock(operation) || hasExpired(operation.contract, Date.parse(nextOpening))) return false;
  if (operation.action !== 'placeOrder') return true;
  const { order } = operation;
  return !order.outsideRth && (['DAY', ''].includes(order.tif) || (order.tif === 'GTC' && isAtMarket(order)));
}

export const closedMarketWords = (nextOpening: string, { time }: NumberFormats): string =>
  `The stock market is closed until ${time(Date.parse(nextOpening))}.`;

const newYorkTime = new Intl.DateTimeFormat('sv-SE', { timeZone: 'America/New_York', dateStyle: 'short', timeStyle: 'short' });
const digitsOf = (text: string): string => text.replaceAll(/\D/g, '');
const newYorkDay = (time: number): string => digitsOf(newYorkTime.format(time)).slice(0, 8);

/** Whether the exchanges in New York have yet to close at this time of a day. Before some holidays they close earlier. */
export const isBeforeClose = (time: number): boolean => digitsOf(newYorkTime.format(time)).slice(8) < '1600';

const isWeekend = (time: number): boolean => [0, 6].includes(new Date(newYorkTime.format(time).slice(0, 10)).getUTCDay());

/** Whether the exchanges in New York have closed for the day of an order that was sent then, before the close. What is sent at a weekend is for Monday. */
export const isDayOver = (sentAt: number, now: number): boolean =>
  isBeforeClose(sentAt) && !isWeekend(sentAt) && newYorkDay(now) > newYorkDay(sentAt);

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
