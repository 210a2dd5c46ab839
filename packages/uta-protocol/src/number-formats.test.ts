/*
 * Pins rounding and signs, and that a warning's text without its numbers doesn't depend on the
 * amount.
 */
import { expect, test } from 'vitest';
import { formatsOf, withoutNumbers } from './number-formats.ts';

test.for(['en', 'fr', 'de-CH', 'fa', 'ar-EG'])('a warning is the same while its amount moves with the price: %s', (locale) => {
  // Grouping differs as well as digits: either way the whole run of non-letters becomes one space.
  const costing = (amount: string) => withoutNumbers(`This costs ${formatsOf(locale).money(amount)} USD more than your cash.`);
  expect(costing('999.5')).toBe(costing('1234.56'));
});

test('what is rounded to nothing has no sign', () => {
  const { share, money } = formatsOf('en');
  expect([share(-0.0001), money('-0.001'), money('-0.01')]).toEqual(['0.0%', '0.00', '-0.01']);
});
