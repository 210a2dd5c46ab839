import { Decimal } from 'decimal.js';
import type { Position, Quote, Tpsl } from './broker.ts';
import type { JsonForm } from './json-form.ts';
import { exitProblem, type OrderWithPrices } from './order-abilities.ts';
import { isExitPair } from './exits.ts';
import { decimalIfSet, endingSide, limitsLoss, type AnyOpenOrder, type HeldPosition } from './holding.ts';
import { marketPricesOf, type QuotedPrices } from './market-price.ts';
import { positionAtExit } from './position-at-exit.ts';

/** Without offers beside it, an older trade says nothing of the price now. */
const oldTradeMs = 5 * 60_000;

type TimedPrices = QuotedPrices & Pick<Quote | JsonForm<Quote>, 'timestamp'>;

/** What the price may be now. The last trade may have been yesterday, and the price have gone far since: then only offers tell of it. */
export function pricesNow(quote: TimedPrices, now: number): Decimal[] {
  const { bid, ask, timestamp, isDelayed } = quote;
  if (isDelayed) return [];
  const offers = [bid, ask].flatMap((price) => decimalIfSet(price) ?? []).filter((price) => price.gt(0));
  const [buying, selling] = offers;
  const isRecent = now - new Date(timestamp).getTime() <= oldTradeMs;
  const traded = selling || isRecent ? marketPricesOf(quote)?.now : undefined;
  const offered = buying && selling?.gte(buying) ? [buying.add(selling).div(2)] : offers;
  return [...(traded ? [traded] : []), ...offered];
}

interface OrderWithExits {
  order: OrderWithPrices;
  /** Of one that waits. */
  orderId?: string;
  tpsl?: Tpsl;
  /** Which price it is, where that isn't the last one. */
  watchedPrice?: string;
}

export const dependsOnPrice = ({ order, tpsl }: OrderWithExits): boolean =>
  order.orderType.startsWith('STP') || (['MKT', 'LMT'].includes(order.orderType) && tpsl !== undefined);

/** What would happen at once although the order names a price for it. One that is right at one of the prices is left to the broker. */
export function priceProblem(trade: OrderWithExits, prices: readonly Decimal[]): string | undefined {
  const problems = prices.map((price) => problemAt(price, trade));
  return problems.includes(undefined) ? undefined : problems[0];
}

/** A purchase waits for a higher price as a stop, and for a lower one where it takes a profit. */
const waitsForRise = ({ action, orderType }: OrderWithPrices): boolean => (action === 'BUY') === limitsLoss(orderType);

/** Whether a stop, or what takes a profit at the market, would not wait for its price any more. */
export function isStopReached(order: OrderWithPrices, price: Decimal): boolean {
  const stop = /^(?:STP|MIT)/.test(order.orderType) ? decimalIfSet(order.auxPrice) : undefined;
  return stop !== undefined && (waitsForRise(order) ? stop.lte(price) : stop.gte(price));
}

/** At which price the exchange closes a position by itself, where it tells that. */
export function liquidationPriceOf({ risk }: Pick<Position | HeldPosition, 'risk'>): Decimal | undefined {
  const price = risk?.['liquidationPrice'];
  const end = typeof price === 'string' ? decimalIfSet(price) : undefined;
  return end?.gt(0) ? end : undefined;
}

/** So much of its price may have come back within the minutes after a liquidation. */
const reboundShare = 0.03;

/** Whether a price is about where the exchange closes a position by itself. With much borrowed money, that is close to where it was opened, too. */
export function isAtLiquidation(price: Decimal, position: Pick<Position, 'side' | 'avgCost' | 'risk'>): boolean {
  const end = liquidationPriceOf(position);
  if (!end) return false;
  const distance = position.side === 'short' ? end.sub(price) : price.sub(end);
  const halfWay = end
    .sub(decimalIfSet(position.avgCost) ?? 0)
    .abs()
    .div(2);
  return distance.lt(Decimal.min(end.mul(reboundShare), halfWay));
}

/**
 * With borrowed money, the exchange closes a position by itself at some price. Gives that where the price gets there before it gets to the stop of the
 * position. Who also holds the opposite may be told a price on the side of his profit: it comes from both together. Where another exit ends a part of the
 * position first, the exchange closes the rest later, and nobody knows yet at which price.
 */
export function liquidationBeforeStop(
  stop: AnyOpenOrder,
  position: Pick<Position | HeldPosition, 'side' | 'quantity' | 'marketPrice' | 'risk'>,
  openOrders: readonly AnyOpenOrder[],
): Decimal | undefined {
  const { action, orderType, auxPrice } = stop.order;
  const end = liquidationPriceOf(position);
  const [price, now] = [auxPrice, position.marketPrice].map(decimalIfSet);
  if (!price || !now || !end || !orderType?.startsWith('STP') || action !== endingSide(position)) return undefined;
  const isBetween = position.side === 'short' ? end.gt(now) && end.lte(price) : end.lt(now) && end.gte(price);
  if (!isBetween) return undefined;
  const { side, quantity } = position;
  const left = positionAtExit({ ...stop, order: { ...stop.order, auxPrice: end } }, openOrders, { side, quantity }).quantity;
  return left.lt(quantity) ? undefined : end;
}

/** What an order waits for: its price, and the target of a stop that takes profit, too. */
function triggersOf({ order, orderId, tpsl }: OrderWithExits): OrderWithPrices[] {
  const target = orderId !== undefined && isExitPair({ order, tpsl }) ? tpsl?.takeProfit?.price : undefined;
  return target ? [order, { action: order.action, orderType: 'MIT', auxPrice: target }] : [order];
}

function problemAt(price: Decimal, trade: OrderWithExits): string | undefined {
  const { order, tpsl = {}, watchedPrice = 'price' } = trade;
  const buys = order.action === 'BUY';
  if (order.orderType === 'MKT') return exitProblem(order, tpsl, price);
  const limit = order.orderType === 'LMT' ? decimalIfSet(order.lmtPrice) : undefined;
  if (limit) return exitProblem(order, tpsl, buys ? Decimal.min(limit, price) : Decimal.max(limit, price));
  const reached = triggersOf(trade).find((one) => isStopReached(one, price));
  if (!reached) return undefined;
  const name = `${limitsLoss(reached.orderType) ? 'a stop' : 'an order'} at ${decimalIfSet(reached.auxPrice)?.toFixed()}`;
  return `the ${watchedPrice} is ${price.toFixed()} now, so ${name} would ${buys ? 'buy' : 'sell'} at once or be refused: it belongs ${waitsForRise(reached) ? 'above' : 'below'} the price.`;
}
