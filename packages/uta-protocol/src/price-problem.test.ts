import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { isAtLiquidation } from './price-problem.ts';

test.for([
  ['long', '80', 79, true],
  ['long', '80', 82, true],
  ['long', '80', 90, false],
  ['short', '120', 118, true],
  ['short', '120', 101, false],
  // With fifty times its own money.
  ['long', '98.4', 98.9, true],
  ['long', '98.4', 100.2, false],
  ['short', '101.6', 99.8, false],
] as const)('a %s position from 100 that ends at %s may have been liquidated at %d: %s', ([side, liquidationPrice, price, isLikely]) => {
  const position = { side, avgCost: '100', risk: { liquidationPrice } };
  expect(isAtLiquidation(new Decimal(price), position)).toBe(isLikely);
});
