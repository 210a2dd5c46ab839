import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { isAtLiquidation, liquidationBeforeStop } from './price-problem.ts';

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

test.for([
  ['the same margin', 'isolated', undefined],
  ['the other margin', 'cross', '60'],
] as const)('a nearer stop on %s moves the liquidation accordingly', ([, marginMode, end]) => {
  const contract = { symbol: 'SOL', secType: 'CRYPTO_PERP', nerithId: 'okx|SOL' };
  const stopAt = (auxPrice: string) => ({ contract, order: { action: 'SELL', orderType: 'STP', totalQuantity: '5', auxPrice } });
  const position = { side: 'long', quantity: '10', marketPrice: '100', risk: { liquidationPrice: '60', marginMode: 'isolated' } } as const;
  const late = { ...stopAt('50'), orderId: '1', marginMode: 'isolated' } as const;
  const nearer = { ...stopAt('70'), orderId: '2', marginMode };
  expect(liquidationBeforeStop(late, position, [late, nearer])?.toFixed()).toBe(end);
});
