import { expect, test } from 'vitest';
import { PatternTooSlowError, withPatternLimit } from './pattern-limit.ts';

const find = (pattern: string, text: string) => withPatternLimit(() => new RegExp(pattern).exec(text)?.index);

test('a search that would never end is cut off, and the next one runs', () => {
  expect(() => find('(a+)+$', `${'a'.repeat(60)}!`)).toThrow(PatternTooSlowError);
  expect(find('b', 'ab')).toBe(1);
});

test('what the search itself throws comes through', () => expect(() => find('(', 'a')).toThrow(SyntaxError));
