/*
 * Checks that parseForeignJson refuses JSON by the number of its values, not by its length.
 */
import { expect, test } from 'vitest';
import { parseForeignJson, TooManyValuesError } from './foreign-json.ts';

// Marks within a text don't count, even behind escaped quotes. The names are just over the limit:
// one brace and 100,000 commas make 100,001.
test.for<[what: string, json: string, fits: boolean]>([
  ['a long text', JSON.stringify({ text: ',[{\\"'.repeat(100_000), after: [1, 2] }), true],
  ['many entries', `[${'{},'.repeat(100_000)}0]`, false],
  ['many levels', '['.repeat(300_000), false],
  ['many names', `{${Array.from({ length: 100_001 }, (_, n) => `"${n}":0`).join()}}`, false],
])('%s', ([, json, fits]) => {
  if (fits) expect(parseForeignJson(json)).toEqual(JSON.parse(json));
  else expect(() => parseForeignJson(json)).toThrow(TooManyValuesError);
});
