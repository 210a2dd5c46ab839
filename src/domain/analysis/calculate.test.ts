import { runInNewContext } from 'node:vm';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { calculate } from './calculate.ts';

test.for([
  ['(1000 * 0.1) / 2', 50],
  ['100 / 50000', 0.002],
  ['100 / 95000', 0.001053],
  ['4 / 95000', 0.00004211],
  ['1/3', 0.3333],
  ['2/3', 0.6667],
  ['2 - 3 - 4', -5],
  ['-2 * -(3 + +.5) / 5.', 1.4],
  ['0.1 + 0.2 - 0.3', 0],
  ['1.00005', 1.0001],
  ['123456789012345.67 * 1', 123456789012345.67],
  [`${'('.repeat(100_000)}7${')'.repeat(100_000)}`, 7],
] as const)('%s = %d', ([expression, result]) => expect(calculate(expression)).toBe(result));

const notAllowed = 'Invalid expression: only numbers and basic operators allowed';
test.for([
  ['', notAllowed],
  ['2^3', notAllowed],
  ['abs(2)', notAllowed],
  ['1/0', 'Invalid calculation result'],
  ['   ', 'Invalid calculation result'],
  ['1 2', 'Missing operator before "2"'],
  ['1.2.3', 'Missing operator before ".3"'],
  ['2(3)', 'Missing operator before "("'],
  ['2 ** 3', 'Missing number before "*"'],
  ['()', 'Missing number before ")"'],
  ['1 +', 'Missing number at the end'],
  ['(1', 'Missing closing parenthesis'],
  ['1)', 'Missing opening parenthesis'],
  ['1 + .', 'A point without digits'],
] as const)('"%s" fails', ([expression, message]) =>
  expect(() => calculate(expression)).toThrow(new Error(`Calculation error: ${message}`)),
);

test('any expression has the value that JavaScript gives it', async () => {
  const { expression } = fc.letrec((tie) => ({
    expression: fc.oneof(
      { maxDepth: 5 },
      fc.integer({ min: 0, max: 99 }).map(String),
      fc.tuple(tie('expression'), fc.constantFrom(' + ', '-', '*', '/ '), tie('expression')).map((parts) => parts.join('')),
      tie('expression').map((inner) => `(${inner as string})`),
      tie('expression').map((inner) => `-(${inner as string})`),
    ),
  }));
  await fc.assert(
    fc.property(expression, (text) => {
      const value = Number(runInNewContext(text.replaceAll('--', '- -')));
      if (Number.isFinite(value)) expect(Math.abs(calculate(text) - value)).toBeLessThanOrEqual(0.0001 * Math.max(1, Math.abs(value)));
      else expect(() => calculate(text)).toThrow('Invalid calculation result');
    }),
  );
});
