// What has changed in an account without an order, in words for the owner: what is known, and then what it probably was.
import type { Contract } from '@corvask/ibkr/contract.ts';
import { Decimal } from 'decimal.js';
import { instrumentWords } from './instrument-words.ts';
import { capitalize } from './one-line.ts';
import { neutralFormats, type NumberFormats } from './number-formats.ts';

/** The sizes are below zero for short positions. */
export interface PositionChange {
  contract: Contract;
  before: Decimal;
  after: Decimal;
  /** What each had cost on average, and has cost now. */
  costBefore: Decimal;
  costAfter: Decimal;
  /** An order that would have done it has ended, and the broker doesn't tell how. */
  isByUntoldOrder?: true;
}

const { number } = neutralFormats;
const zero = new Decimal(0);
const isOne = (size: Decimal): boolean => size.abs().eq(1);
const maxNamed = 6;

/** `today` as in the expiry of a contract, such as "20300118". */
export function positionChangeWords(changes: readonly PositionChange[], today: string): string {
  const parts = changes.flatMap(partsOf);
  const named = parts.slice(0, maxNamed);
  const others = parts.length - maxNamed;
  if (others > 0) named.push(others === 1 ? 'another position has changed' : `${others} other positions have changed`);
  const last = named.pop() ?? '';
  const sentence = named.length === 0 ? last : `${named.join(', ')}, and ${last}`;
  const changesByReason = Map.groupBy(changes, (change) => reasonOf(change, changes, today));
  changesByReason.delete(undefined);
  const namesOf = (some: readonly PositionChange[]) =>
    some.length > maxNamed ? `${some.length} of them` : some.map(({ contract }) => instrumentWords(contract).name).join(', ');
  const reasons = [...changesByReason].map(([reason, some]) => (changesByReason.size > 1 ? `${reason} (${namesOf(some)})` : reason));
  return `${capitalize(sentence)} → ${reasons.join('. ') || 'No order from here has done that'}`;
}

/** The same as a reader writes numbers: the ledger keeps these words. How much has gone or come stands first in each part. */
export const withNumbersOf = (words: string, formats: NumberFormats): string =>
  words.replace(/(?<=^(?:Your )?|, (?:and )?(?:your )?)\d+(?:\.\d+)?(?= )/g, formats.number);

/** What has gone, and what has come: a position that has become one of the other side has both. */
function partsOf({ contract, before, after }: PositionChange): string[] {
  const { name } = instrumentWords(contract);
  const sizeWords = (size: Decimal) => `${number(size.abs().toFixed())} ${size.lt(0) ? 'short ' : ''}${name}`;
  const turns = before.mul(after).lt(0);
  const change = after.sub(before);
  const gone = turns ? before : after.abs().lt(before.abs()) ? change.neg() : zero;
  const come = turns ? after : after.abs().gt(before.abs()) ? change : zero;
  return [
    ...(gone.isZero() ? [] : [`your ${sizeWords(gone)} ${isOne(gone) ? 'is' : 'are'} gone`]),
    ...(come.isZero() ? [] : [`${sizeWords(come)} ${isOne(come) ? 'has' : 'have'} come`]),
  ];
}

const isShare = ({ contract }: PositionChange): boolean => contract.secType === 'STK';
const isOption = ({ contract }: PositionChange): boolean => contract.secType === 'OPT';
const hasShrunk = ({ before, after }: PositionChange): boolean => after.abs().lt(before.abs());

/** How many shares come when the options that are gone were exercised, by their owner or by whoever has bought them. */
const sharesFor = ({ contract, before, after }: PositionChange): Decimal =>
  before
    .sub(after)
    .mul(contract.multiplier || 100)
    .mul(/^P/i.test(contract.right) ? -1 : 1);

/**
 * Which of the options that are gone have moved so many shares. The others have expired: the best strikes are exercised first, and of calls and puts that
 * move shares the same way only one kind.
 */
function exercisedAmong(options: readonly PositionChange[], movedShares: Decimal): readonly PositionChange[] {
  const isPut = ({ contract }: PositionChange) => /^P/i.test(contract.right);
  for (const ofKind of [options.filter((one) => !isPut(one)), options.filter(isPut)]) {
    let left = movedShares;
    const exercised = ofKind
      .toSorted((a, b) => (a.contract.strike - b.contract.strike) * (isPut(a) ? -1 : 1))
      .filter((one) => {
        const isMoved = !left.isZero();
        if (isMoved) left = left.sub(sharesFor(one));
        return isMoved;
      });
    if (left.isZero()) return exercised;
  }
  return [];
}

const wasSplit = 'Probably split, merged or renamed';

function reasonOf(change: PositionChange, changes: readonly PositionChange[], today: string): string | undefined {
  const { contract, before, costBefore, costAfter } = change;
  const date = contract.lastTradeDateOrContractMonth;
  if (change.isByUntoldOrder) return 'Probably the work of your own order, whose outcome the broker does not tell';
  const shares = changes.find((one) => isShare(one) && one.contract.symbol === contract.symbol);
  const hasNewOptions = changes.some((one) => isOption(one) && !hasShrunk(one) && one.contract.symbol === contract.symbol);
  // Who has exercised an option, or was assigned, gets no other in its place.
  if (isOption(change) && hasNewOptions && shares && costAllTheSame([shares])) return wasSplit;
  if (isOption(change) && hasShrunk(change)) {
    const sameWay = changes.filter(
      (one) => isOption(one) && hasShrunk(one) && one.contract.symbol === contract.symbol && sharesFor(one).mul(sharesFor(change)).gt(0),
    );
    const isExercise = shares && exercisedAmong(sameWay, shares.after.sub(shares.before)).includes(change);
    if (isExercise) return before.lt(0) ? 'Probably assigned by the broker' : 'Probably exercised';
  }
  if (date === today && hasShrunk(change)) return 'Probably expired, or closed elsewhere: today is the last day';
  if (date && date < today && hasShrunk(change)) return 'Probably expired, or settled in money: the last day is over';
  if (contract.secType === 'CRYPTO_PERP' && hasShrunk(change)) return 'Probably liquidated by the exchange, or closed elsewhere';
  // Shares that are told with the options for which they came, or went.
  const isWithOptions =
    isShare(change) && changes.some((one) => isOption(one) && hasShrunk(one) && one.contract.symbol === contract.symbol);
  const isAsBefore = before.isZero() && costBefore.gt(0) && costBefore.eq(costAfter);
  if (isAsBefore && !isWithOptions) return 'Probably there all the time: the broker had left it out';
  if (isShare(change) && costAllTheSame(changes.filter(isShare))) return wasSplit;
  if (isWithOptions) return undefined;
  return 'No order from here has done that';
}

/** A split changes how many there are and not what they have cost together. */
function costAllTheSame(changes: readonly PositionChange[]): boolean {
  const before = Decimal.sum(...changes.map((one) => one.before.mul(one.costBefore)));
  const after = Decimal.sum(...changes.map((one) => one.after.mul(one.costAfter)));
  return !before.isZero() && after.sub(before).abs().lte(before.abs().mul('0.005'));
}
