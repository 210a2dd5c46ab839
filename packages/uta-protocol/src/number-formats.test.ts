import { expect, test } from 'vitest';
import { formatsOf, withoutNumbers } from './number-formats.ts';

test.for(['en', 'fr', 'de-CH', 'fa', 'ar-EG'])('a warning is the same while its amount moves with the price: %s', (locale) => {
  const costing = (amount: string) => withoutNumbers(`This costs ${formatsOf(locale).money(amount)} USD more than your cash.`);
  expect(costing('999.5')).toBe(costing('1234.56'));
});
