// The steps in which a broker takes orders.
import { Decimal } from 'decimal.js';
import type { Amount } from './holding.ts';
import type { NumberFormats } from './number-formats.ts';

/** The usual 20 digits would round a large amount with a small step. */
const Exact = Decimal.clone({ precision: 80 });

/** The largest multiple of the step that is not above the value. */
export const floorToStep = (value: Amount, step: Amount): Decimal => new Decimal(new Exact(value).div(step).floor().mul(step));

/** What of a position can be closed with one order. */
export const closableQuantity = (size: Decimal, step: Amount = '0'): Decimal => (new Decimal(step).gt(0) ? floorToStep(size, step) : size);

const onlyAtBrokerText = (step: Amount = '0') =>
  `orders here are for multiples of ${new Decimal(step).toFixed()}, so it can be closed at the broker only`;

/** Why no order can close any of a position. */
export const closeProblem = (size: Decimal, step?: Amount): string | undefined =>
  closableQuantity(size, step).isZero() ? `The position is ${size.toFixed()}: ${onlyAtBrokerText(step)}` : undefined;

/** What a close of a whole position leaves. */
export function unclosableRestNote(size: Decimal, step?: Amount): string | undefined {
  const rest = size.sub(closableQuantity(size, step));
  return rest.isZero() ? undefined : `A rest of ${rest.toFixed()} stays: ${onlyAtBrokerText(step)}`;
}

export const withSharesOfReader = (limitAnswer: string, { share }: Pick<NumberFormats, 'share'>): string =>
  limitAnswer.replaceAll(/([\d.]+)%/g, (_, percent) => share(Number(percent) / 100));

/**
 * The refusal of a limit, one for money that is missing, and one for an amount that is no multiple, too small or too large, as its reader writes
 * numbers: he types them as he reads them.
 */
export const withNumbersOfReader = (refusal: string, formats: Pick<NumberFormats, 'number' | 'money' | 'share'>): string =>
  refusal
    .replace(/\bThe [a-z ]+ [\d.]+ is (?:no multiple|below the smallest|above the largest) .*$/is, (sentence) =>
      sentence.replaceAll(/\d+(?:\.\d+)?/g, formats.number),
    )
    .replace(/\bThere is not enough money in the account for it: .*$/s, (sentence) => sentence.replaceAll(/\d+(?:\.\d+)?/g, formats.money))
    .replace(/\bYour own limit stopped it: .*$/s, (sentence) => withSharesOfReader(sentence, formats));

/** Why an amount can't be had exactly, with the nearest ones. */
export function stepProblem(name: string, value: Decimal, step: Amount | undefined): string | undefined {
  if (step === undefined || new Decimal(step).lte(0)) return undefined;
  const below = floorToStep(value, step);
  if (below.eq(value)) return undefined;
  const nearest = [below, new Decimal(new Exact(below).add(step))].filter((allowed) => !allowed.isZero());
  const allowed = nearest.map((amount) => amount.toFixed()).join(' or ');
  return `The ${name} ${value.toFixed()} is no multiple of ${new Decimal(step).toFixed()}: the nearest is ${allowed}`;
}
