// At what price an order at the market trades. All that tells of its sum, warns of its prices or limits its size goes by this. The last
// trade of what is seldom traded may be days old; what is offered says what it costs now.
import { Decimal } from 'decimal.js';
import type { Quote } from './broker.ts';
import { decimalIfSet } from './holding.ts';
import type { JsonForm } from './json-form.ts';

export type QuotedPrices = Pick<Quote | JsonForm<Quote>, 'last' | 'isDelayed'> & { bid?: string | undefined; ask?: string | undefined };

export interface MarketPrices {
  /** The last trade, as far as it lies between the offers. */
  now: Decimal;
  /** What a purchase pays at worst. */
  BUY: Decimal;
  /** What a sale brings at worst. */
  SELL: Decimal;
  /** The offers lie so far apart that it may trade anywhere between them. Some brokers tell such ones while the exchange is closed. */
  isWide: boolean;
  /** Of options, cents lie between what a purchase pays and what a sale brings: who names a limit has to know both. */
  isOption?: true;
  /** All of it is from a while ago. */
  isDelayed?: true | undefined;
}

/**
 * In parts of the higher offer. Where the offers lie closer than the first, the price moves further while it is read; more than the second
 * lies between them only for the cheapest options, and while nobody trades.
 */
const [narrowSpread, wideSpread] = [0.0005, 0.2];
const zero = new Decimal(0);
const optionSecTypes = new Set(['OPT', 'FOP', 'WAR', 'IOPT']);

/** Undefined without any price. An option for which nobody offers anything brings nothing. On paper all trades at the last price. */
export function marketPricesOf(
  { last, bid, ask, isDelayed }: QuotedPrices,
  { secType = '', isPaper = false }: { secType?: string | undefined; isPaper?: boolean | undefined } = {},
): MarketPrices | undefined {
  const [traded, ...offers] = (isPaper ? [last] : [last, bid, ask]).map((text) => {
    const price = decimalIfSet(text);
    return price?.gt(0) ? price : undefined;
  });
  const [buying, selling] = offers;
  const isCrossed = buying !== undefined && selling?.lt(buying) === true; // one of them is old
  const [low, high] = isCrossed ? [selling, buying] : [buying, selling];
  let now = traded ?? low ?? high;
  if (now === undefined) return undefined;
  if (low?.gt(now)) now = low;
  if (high?.lt(now)) now = high;
  const [paid, brought] = [high ?? now, low ?? (high && optionSecTypes.has(secType) ? zero : now)];
  const spread = paid.sub(brought).div(paid);
  if (spread.lt(narrowSpread)) return { now, BUY: now, SELL: now, isWide: false, isDelayed };
  const isOption = optionSecTypes.has(secType) && ({ isOption: true } as const);
  return { now, BUY: paid, SELL: brought, isWide: spread.gt(wideSpread), ...isOption, isDelayed };
}
