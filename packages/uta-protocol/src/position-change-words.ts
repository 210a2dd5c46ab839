// What has changed in an account without an order, in words for the owner: what is known, and then what it probably was.
import type { Contract } from '@corvask/ibkr/contract.ts';
import { Decimal } from 'decimal.js';
import type { Side } from './broker.ts';
import { instrumentWords } from './instrument-words.ts';
import { hasExpired, isInNewYork } from './market-hours.ts';
import { capitalize } from './one-line.ts';
import { neutralFormats, type NumberFormats } from './number-formats.ts';

/** The sizes are below zero for short positions. */
export interface PositionChange {
  contract: Contract;
  before: Decimal;
  after: Decimal;
  /** What is there now, where more was bought or sold here since. */
  held?: Decimal;
  /** What each had cost on average, and has cost now. */
  costBefore: Decimal;
  costAfter: Decimal;
  /** An order that would have done it has ended, and the broker doesn't tell how. */
  isByUntoldOrder?: true;
  /** The same of one for an option that moves as many shares when it is assigned or exercised. */
  untoldOption?: { contract: Contract; side: Side | undefined };
  /** The price is about where the exchange would have closed it by itself. */
  isAtLiquidation?: true;
}

const { number } = neutralFormats;
const zero = new Decimal(0);
const isOne = (size: Decimal): boolean => size.abs().eq(1);
const maxNamed = 6;
const dayMs = 24 * 60 * 60_000;

export function positionChangeWords(changes: readonly PositionChange[], now: number): string {
  // On a Friday many options expire together. What has to be known first is what it has done to the shares.
  const parts = changes.toSorted((one, other) => Number(isOption(one)) - Number(isOption(other))).flatMap(partsOf);
  const named = parts.slice(0, maxNamed);
  const others = parts.length - maxNamed;
  if (others > 0) named.push(others === 1 ? 'another position has changed' : `${others} other positions have changed`);
  const last = named.pop() ?? '';
  const sentence = named.length === 0 ? last : `${named.join(', ')}, and ${last}`;
  const changesByReason = Map.groupBy(changes, (change) => reasonOf(change, changes, now));
  changesByReason.delete(undefined);
  const namesOf = (some: readonly PositionChange[]) =>
    some.length > maxNamed ? `${some.length} of them` : some.map(({ contract }) => instrumentWords(contract).name).join(', ');
  const reasons = [...changesByReason].map(([reason, some]) => (changesByReason.size > 1 ? `${reason} (${namesOf(some)})` : reason));
  return `${capitalize(sentence)} → ${reasons.join('. ') || 'No order from here has done that'}`;
}

/**
 * The same as a reader writes numbers: the ledger keeps these words. How much has gone or come stands first in each part, and the strike of an
 * option before its last day.
 */
export const withNumbersOf = (words: string, formats: NumberFormats): string =>
  words
    .replace(/(?<=^(?:Your )?|, (?:and )?(?:your )?| of your | \(you hold )\d+(?:\.\d+)?(?= )/g, formats.number)
    .replace(/(?<= (?:call|put) )\d+(?:\.\d+)?(?= \d{4}-)/g, formats.price);

/** What has gone of a position, and what has come: one that has become a position of the other side has both. Each is below zero for a short one. */
export function goneAndCome({ before, after }: Pick<PositionChange, 'before' | 'after'>): { gone: Decimal; come: Decimal } {
  if (before.mul(after).lt(0)) return { gone: before, come: after };
  const change = after.sub(before);
  return after.abs().lt(before.abs()) ? { gone: change.neg(), come: zero } : { gone: zero, come: change };
}

function partsOf(positionChange: PositionChange): string[] {
  const { contract, before, after, held = after } = positionChange;
  const { name } = instrumentWords(contract);
  const sizeWords = (size: Decimal) => `${number(size.abs().toFixed())} ${size.lt(0) ? 'short ' : ''}${name}`;
  const { gone, come } = goneAndCome(positionChange);
  const part = gone.eq(before) ? '' : `${number(gone.abs().toFixed())} of `;
  const now = held.eq(after) || held.isZero() ? '' : ` (you hold ${number(held.abs().toFixed())}${held.lt(0) ? ' short' : ''} now)`;
  return [
    ...(gone.isZero() ? [] : [`${part}your ${sizeWords(before)} ${isOne(gone) ? 'is' : 'are'} gone${now}`]),
    ...(come.isZero() ? [] : [`${sizeWords(come)} ${isOne(come) ? 'has' : 'have'} come`]),
  ];
}

const isShare = ({ contract }: PositionChange): boolean => contract.secType === 'STK';
const isOption = ({ contract }: PositionChange): boolean => contract.secType === 'OPT';
const isPut = ({ right }: Contract): boolean => /^P/i.test(right);
const hasShrunk = ({ before, after }: PositionChange): boolean => after.abs().lt(before.abs());

/** How many shares come when so many options are exercised, by their owner or by whoever has bought them. */
export const sharesFor = (option: Contract, size: Decimal): Decimal => size.mul(option.multiplier || 100).mul(isPut(option) ? -1 : 1);
const sharesForGone = ({ contract, before, after }: PositionChange): Decimal => sharesFor(contract, before.sub(after));

/**
 * Which of the options that are gone have moved so many shares: at one price of the share, calls are exercised up to it, and puts above it. Undefined where
 * that comes out at no price or at several: the price was at a strike, where only some are exercised, or a put does the same as a call.
 */
function exercisedAmong(options: readonly PositionChange[], movedShares: Decimal): readonly PositionChange[] | undefined {
  const prices = new Set([0, ...options.map(({ contract }) => contract.strike)]);
  const [exercised, other] = [...prices]
    .map((price) => options.filter((one) => (isPut(one.contract) ? one.contract.strike > price : one.contract.strike <= price)))
    .filter((some) => Decimal.sum(0, ...some.map(sharesForGone)).eq(movedShares));
  return other ? undefined : exercised;
}

const wasSplit = 'Probably split, merged or renamed';

function reasonOf(change: PositionChange, changes: readonly PositionChange[], now: number): string | undefined {
  const { contract, before, costBefore, costAfter, isByUntoldOrder, untoldOption } = change;
  const ofSymbol = changes.filter((one) => one.contract.symbol === contract.symbol);
  const shares = ofSymbol.find(isShare);
  // Once the last day is over, the orders for an option have ended with it. Before, they and those for the shares are the likelier cause than an exercise.
  // Others than American options may end at any hour of it.
  const isOver = (one: PositionChange) => hasExpired(one.contract, isInNewYork(one.contract) ? now : now + dayMs);
  const isByOrders = (one: PositionChange) => one.isByUntoldOrder && shares?.isByUntoldOrder && !isOver(one);
  const gone = ofSymbol.filter((one) => isOption(one) && hasShrunk(one) && !isByOrders(one));
  const movedShares = shares?.after.sub(shares.before) ?? zero;
  // Where the others have moved all the shares, an option with an order of its own was closed by that.
  const others = gone.filter((one) => !one.isByUntoldOrder);
  const goneOptions = exercisedAmong(others, movedShares) ? others : gone;
  const hasNewOptions = ofSymbol.some((one) => isOption(one) && !hasShrunk(one));
  // Who has exercised an option, or was assigned, gets no other in its place.
  if (isOption(change) && hasNewOptions && shares && costAllTheSame([shares])) return wasSplit;
  // The shares may have gone by their own order, and the options that are over then have expired.
  const exercised = shares?.isByUntoldOrder && goneOptions.every(isOver) ? undefined : exercisedAmong(goneOptions, movedShares);
  if (shares && goneOptions.includes(change)) {
    const words = before.lt(0) ? 'Probably assigned by the broker' : 'Probably exercised';
    const mayHaveMoved = sharesForGone(change).mul(movedShares).gt(0);
    // Until its last day is over, its owner may as well have closed it in the broker's app, and traded the shares.
    if (exercised && mayHaveMoved && !goneOptions.every(isOver)) return `${words}, or closed elsewhere`;
    if (exercised?.includes(change)) return words;
    if (!exercised && mayHaveMoved && isOver(change)) return `${words}, or expired`;
  }
  if (isOver(change) && hasShrunk(change)) {
    const isLastDay = contract.lastTradeDateOrContractMonth === new Date(now).toISOString().slice(0, 10).replaceAll('-', '');
    // Both sides of a spread may have moved shares that came to nothing together.
    const settled = contract.isCashSettled && ', or settled in money';
    const ended = exercised || goneOptions.length === 1 ? settled : ', or exercised against each other if the price was past their strikes';
    // He may have closed it in the broker's app while nobody looked, as before a night with the computer off.
    const otherwise = isByUntoldOrder ? ', or closed by your own order' : `${(!isLastDay && ended) || ''}, or closed elsewhere`;
    return `Probably expired${otherwise}: ${isLastDay ? 'it was the last day' : 'the last day is over'}`;
  }
  // The shares that an exercise has moved are told with its options.
  const isWithOptions = isShare(change) && goneOptions.length > 0;
  if (isByUntoldOrder && !(isShare(change) && exercised)) {
    return `${isWithOptions ? 'Perhaps' : 'Probably'} the work of your own order, whose outcome the broker does not tell`;
  }
  if (contract.secType === 'CRYPTO_PERP' && goneAndCome(change).come.isZero())
    return change.isAtLiquidation
      ? 'Probably liquidated by the exchange'
      : 'Closed elsewhere, as by a stop of the exchange’s app, or liquidated';
  const isAsBefore = before.isZero() && costBefore.gt(0) && costBefore.eq(costAfter);
  if (isAsBefore && !isWithOptions) return 'Probably there all the time: the broker had left it out';
  if (isShare(change) && costAllTheSame(changes.filter(isShare))) return wasSplit;
  if (untoldOption && !exercised) {
    const [moved, traded] = untoldOption.side === 'SELL' ? ['assigned', 'written'] : ['exercised', 'bought'];
    const { name } = instrumentWords(untoldOption.contract);
    return `Perhaps ${moved}: your order may have ${traded} ${name} before`;
  }
  return isWithOptions ? undefined : 'No order from here has done that';
}

/** A split changes how many there are and not what they have cost together. */
function costAllTheSame(changes: readonly PositionChange[]): boolean {
  const before = Decimal.sum(...changes.map((one) => one.before.mul(one.costBefore)));
  const after = Decimal.sum(...changes.map((one) => one.after.mul(one.costAfter)));
  return !before.isZero() && after.sub(before).abs().lte(before.abs().mul('0.005'));
}
