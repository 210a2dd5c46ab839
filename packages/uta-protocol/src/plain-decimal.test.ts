/*
 * Checks which notations parsePlainDecimal accepts, and that refusals share one message tag.
 */
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { parsePlainDecimal } from './plain-decimal.ts';

test.for([
  ['10.50', '10.5'],
  [0.1, '0.1'],
  ['-5', '-5'],
  ['1e-8', '1e-8'],
  [new Decimal('2.5'), '2.5'],
] as const)('%s is read as %s', ([value, text]) => expect(parsePlainDecimal(value).toString()).toBe(text));

// The last three match the pattern but have exponents beyond 30 either way.
test.for([
  '0x1F',
  '0b1',
  '1_0',
  'NaN',
  'Infinity',
  '',
  ' 1',
  '1,5',
  'abc',
  '1e999999999',
  '1e-999999999',
  '170141183460469231731687303715884105727',
])('"%s" is refused', (value) => expect(() => parsePlainDecimal(value)).toThrow('[DecimalError]'));
