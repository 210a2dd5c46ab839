/*
 * Checks parseDuration against a table of texts; null stands for what it refuses, a zero length
 * included.
 */
import { expect, test } from 'vitest';
import { parseDuration } from './duration.ts';

test.for([
  ['15m', 900_000],
  [' 2h15m ', 8_100_000],
  ['90m', 5_400_000],
  ['0m', null],
  ['', null],
  ['1.5h', null],
  ['15M', null],
  ['1m30', null],
] as const)('"%s" lasts %s ms', ([text, ms]) => expect(parseDuration(text)).toBe(ms));
