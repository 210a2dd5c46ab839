import { expect, test } from 'vitest';
import { figureOf, fractionOf } from './figure.ts';

test.for<[written: unknown, figure: number | undefined]>([
  [2.5, 2.5],
  ['2.5', 2.5],
  [' -1,234,567.5 ', -1_234_567.5],
  ['−3', -3],
  ['.5', 0.5],
  ['1.2e3', 1200],
  ['0', 0],
  ...['', ' ', '.', '-', '*', 'N/A', '2,5', '12,34,567', '1 234', '0x10', '4.3%', 'Infinity', NaN, null, true, [7]].map(
    (written) => [written, undefined] as [unknown, undefined],
  ),
])('%j is read as %j', ([written, figure]) => expect(figureOf(written)).toBe(figure));

test('a percentage becomes a fraction, whether the sign comes with it or not', () => {
  expect([7, '7', '7.00 %', '-', undefined].map(fractionOf)).toEqual([0.07, 0.07, 0.07, undefined, undefined]);
});
