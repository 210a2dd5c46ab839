import { expect, test } from 'vitest';
import { truncate } from './truncate.ts';

test.for([
  ['Buy 2 at 64,200.50 USD', 14, 'Buy 2 at…'],
  ['Buy 2 at 64,200.50 USD', 19, 'Buy 2 at 64,200.50…'],
  ['价格是64200美元', 6, '价格是…'],
  ['x'.repeat(100), 50, `${'x'.repeat(49)}…`],
  ['😀😀😀', 4, '😀…'],
  ['Buy 2', 5, 'Buy 2'],
  ['Buy 2', 0, '…'],
] as const)('%o within %i is %o', ([text, max, short]) => {
  expect(truncate(text, max)).toBe(short);
});
