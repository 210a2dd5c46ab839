// What chat and agents read of weighed operations besides their words. The page lays the same out by itself.
import { plain } from '@corvask/base/plain-words.ts';
import { truncate } from '@corvask/base/truncate.ts';
import type { Decimal } from 'decimal.js';
import type { BrokerOrder } from './account-readings.ts';
import { decimalIfSet, endingSide, limitsLoss } from './holding.ts';
import type { SendingCommit, WalletStatus } from './ledger.ts';
import { shareToRead } from './limit-answer.ts';
import type { MarketPrices } from './market-price.ts';
import { plainFormats, type NumberFormats } from './number-formats.ts';
import { capitalize, inOneLine, quoted } from './one-line.ts';
import type { OrderTotal } from './order-sums.ts';
import { ordersSentence, shortOperationName } from './order-words.ts';
import type { SymbolShare } from './symbol-shares.ts';
import type { Weighed } from './weigh.ts';
import type { WeighedOperation } from './weighed-operation.ts';

/** What could not be read, and what that may lead to. */
export function failedReadingWords({ operations, failedReadings }: Weighed): string | undefined {
  if (failedReadings.length === 0) return undefined;
  const mayBeRefused = operations.some(({ verdict }) => verdict.says === 'unknown');
  return `Could not be read: ${failedReadings.join(', ')}.${mayBeRefused ? ' This account’s limit may refuse it for that.' : ''}`;
}

const LONG_AGO_MS = 4 * 60 * 60_000;

/** When a commit was prepared, where its reason may be out of date. */
export const preparedLongAgo = ({ pendingSince = '' }: Pick<WalletStatus, 'pendingSince'>): Date | undefined =>
  Date.now() - Date.parse(pendingSince) > LONG_AGO_MS ? new Date(pendingSince) : undefined;

/** A plan that was due again while its earlier order waits for the owner. */
export interface HeldUpPlan {
  workspaceId: string;
  issueId: string;
  title: string;
  /** How often it was due since, and when last. */
  count: number;
  lastAt: number;
}

/** `lastly` is the time of the last one, as it stands in a sentence. */
export const heldUpWords = ({ title, count }: HeldUpPlan, lastly: string, { runAgain }: { runAgain: string }): string =>
  `${quoted(truncate(title, 100))} was due again ${count > 1 ? `${count} times, last ` : ''}${lastly}, and could prepare nothing here while this waits. If you want that order too, ${runAgain} once you have decided.`;

/** Of a commit on its way: the owner may have to see to his position himself. */
export const stopInTheWayWords = ({ stopInTheWay }: Pick<SendingCommit, 'stopInTheWay'>): string | undefined =>
  stopInTheWay &&
  `Your stop ${stopInTheWay === 'cancelled' ? 'is' : 'may be'} cancelled for it already: look at the position in the broker’s app.`;

/** All warnings, a line each. With several operations each says which one it is about. The hours of the exchanges are the same for all. */
export const warningLines = ({ operations, closedMarket }: Weighed): string[] => [
  ...new Set(
    operations.flatMap(({ words, warnings }) =>
      warnings.map(ownersLimit).map((text) => (operations.length === 1 ? text : `${shortOperationName(words)}: ${text}`)),
    ),
  ),
  ...(closedMarket ? [closedMarket] : []),
];

/** A limit's refusal to come, in the words that it has for the owner afterwards. */
function ownersLimit(warning: string): string {
  const [, may, unless = '', reason = ''] = /^This account.s limit (will|may) refuse it(, unless [^:]*)?: (.*)\.$/s.exec(warning) ?? [];
  const [, words] = /^Your own limit stopped it(: .*)$/s.exec(plain(reason)) ?? [];
  return words ? `Your own limit ${may} stop it${unless}${words}` : warning;
}

/** All that make way for purchases, each once. */
export const ordersMakingWayIn = ({ operations }: Weighed): BrokerOrder[] => [
  ...new Map(operations.flatMap((one) => one.ordersMakingWay.map((order) => [order.orderId, order]))).values(),
];

/** What becomes of the orders that make way for purchases. Nothing where none does. */
export function makingWayWords(weighed: Weighed, formats: NumberFormats): string | undefined {
  const all = weighed.operations.some(leavesPart) ? 'all whole shares' : 'all';
  return returningWords(ordersMakingWayIn(weighed), `right afterwards, for ${all} that you hold then`, formats);
}

/** The same of what is cancelled for the owner's sale of a part. */
export function cancelledForPartWords(
  { operation, position }: WeighedOperation,
  cancelled: readonly BrokerOrder[],
  formats: NumberFormats,
): string | undefined {
  if (operation.action !== 'closePosition' || operation.quantity === undefined || !position) return undefined;
  const exits = cancelled.filter(({ order }) => order.action === endingSide(position));
  return returningWords(exits, 'right afterwards, as far as no other one guards what is left', formats);
}

function returningWords(orders: readonly BrokerOrder[], when: string, formats: NumberFormats): string | undefined {
  const [stops, others] = [true, false].map((isStop) => orders.filter(({ order }) => limitsLoss(order.orderType) === isStop));
  if (stops!.length === 0) return undefined;
  const isTrailing = stops!.some(({ order }) => order.orderType.startsWith('TRAIL'));
  const start = stops!.find(({ trailsFrom }) => trailsFrom)?.trailsFrom;
  const [comes, follows] = stops!.length === 1 ? ['The stop comes', 'follows'] : ['The stops come', 'follow'];
  // From here none is placed that begins to trail at a price.
  const way = start ? `at once, not only after it has been at ${formats.price(start)}` : 'anew from there';
  return [
    `${comes} back ${when}${isTrailing ? `, and ${follows} the price ${way}` : ''}.`,
    others!.length > 0 && `This ends with it, and does not come back: ${ordersSentence(others!, formats)}.`,
  ]
    .filter(Boolean)
    .join(' ');
}

/** Whether a part of a share will be held, which a stop for whole ones can't guard. */
function leavesPart({ operation, position, ordersMakingWay }: WeighedOperation): boolean {
  const bought = operation.action === 'placeOrder' ? decimalIfSet(operation.order.totalQuantity) : undefined;
  const isWhole = ordersMakingWay.some(
    ({ contract, order }) => contract.secType === 'STK' && decimalIfSet(order.totalQuantity)?.isInteger(),
  );
  return isWhole && bought?.add(position?.quantity ?? 0).isInteger() !== true;
}

/** "500.00 USD", or "500.00 to 9500.00 USD" where the offers lie far apart. */
export function amountWords(
  { amount, amountAtBest, currency }: { amount: Decimal; amountAtBest?: Decimal | undefined; currency: string },
  { money }: NumberFormats,
): string {
  const ends = amountAtBest ? [amount, amountAtBest].toSorted((a, b) => a.cmp(b)) : [amount];
  return `${ends.map((end) => money(end.toFixed())).join(' to ')} ${currency}`.trim();
}

/** "about 500.00 USD" */
export const totalWords = (total: OrderTotal, formats: NumberFormats): string =>
  `${total.amountAtBest ? '' : `${total.bound} `}${amountWords(total, formats)}`;

/** What that price is, beside a stop that may watch another. */
export const marketPriceName = ({ isDelayed }: MarketPrices, { watchedPrice }: Pick<BrokerOrder, 'watchedPrice'> = {}): string =>
  isDelayed ? 'Price a while ago' : watchedPrice ? 'Last price' : 'Price now';

/** What one costs now: "11.80 USD", or "0.50 to 0.55 USD" where what a purchase pays and a sale brings matters. */
export function marketPriceWords({ now, BUY, SELL, isWide, isOption }: MarketPrices, unit: string, { price }: NumberFormats): string {
  const ends = isWide || isOption ? [SELL, BUY] : [now];
  return `${ends.map((end) => price(end.toFixed())).join(' to ')} ${unit}`.trim();
}

/** How much of the account the position is, "0.0% → 12.5%" or "AAPL 12.5%", and what that counts. */
export function shareWords(
  { symbol, before, after, limit, includesOpenOrders, countsWritten }: SymbolShare,
  { share: part }: NumberFormats,
): { size: string; terms: string[]; isOverLimit: boolean } {
  const isOverLimit = limit !== undefined && after.gt(limit) && after.gt(before);
  const terms = [includesOpenOrders ? 'at worst, with orders that wait' : symbol ? 'after these orders' : 'after this order'];
  if (countsWritten) terms.push('written options counted at what they may cost');
  if (limit) terms.push(`${isOverLimit ? 'over your limit of' : 'your limit'} ${part(limit.toNumber())}`);
  const toRead = limit ? shareToRead(after, limit) : after;
  const sizes = [...(before.gt(0.0005) ? [before] : []), toRead].map((one) => part(one.toNumber()));
  return { size: `${symbol ? `${inOneLine(symbol)} ` : ''}${sizes.join(' → ')}`, terms, isOverLimit };
}

/** The money of a commit, a line each. The page shows the same. */
export function moneyWords({ total, cash, shares, pricesUsed }: Weighed, formats: NumberFormats = plainFormats): string[] {
  const { money } = formats;
  const age = pricesUsed === 'older' ? ', by prices of a while ago' : '';
  const lines = [
    total && capitalize(totalWords(total, formats)) + age,
    cash && `Cash after it ${money(cash.after.toFixed())} ${cash.currency}, now ${money(cash.now.toFixed())}${total ? '' : age}`,
    ...shares.map((one) => {
      const { size, terms } = shareWords(one, formats);
      return `Position compared to this account: ${size} ${terms.join(', ')}`;
    }),
  ];
  return lines.filter((line) => line !== undefined);
}
