import { expect, test } from 'vitest';
import { percentAbove, roundPrice, roundTo } from './rounding.ts';

test.for([
  [123.456789, 123.4568],
  [0.01, 0.01],
  [0.0099996, 0.01],
  [0.010549, 0.01055],
  [0.099996, 0.1],
  [0.00000851234, 0.000008512],
  [-0.00000851264, -0.000008513],
  [1e-12, 1e-12],
  [0, 0],
  [1e22, 1e22],
  [NaN, NaN],
  [-Infinity, -Infinity],
] as const)('the price %d is shown as %d', ([value, shown]) => expect(roundPrice(value)).toBe(shown));

test.for([
  [2.5, 0, 3],
  [-2.5, 0, -3],
  [1.005, 2, 1], // the number itself lies below 1.005
  [0.125, 2, 0.13],
  [-0.001, 2, 0],
] as const)('%d with %d decimals is %d', ([value, places, rounded]) => expect(roundTo(value, places)).toBe(rounded));

test('the gain of a cheap coin comes from its full prices', () => expect(percentAbove(0.000009, 0.00000851)).toBe(5.76));
