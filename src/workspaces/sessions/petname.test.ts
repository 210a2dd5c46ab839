import { expect, test } from 'vitest';
import { generatePetnameId, generateResumeId, normalizeIdPrefix } from './petname.ts';

test.for([
  ['My Template!', 'my-template'],
  ['Élan', 'e-lan'],
  ['Café', 'cafe'],
  ['  --  ', 'fallback'],
  ['Trading Desk Edition Deluxe', 'trading-desk-edition-del'],
  ['abcdefghijklmnopqrstuvw xyz', 'abcdefghijklmnopqrstuvw'],
] as const)('"%s" begins ids with "%s"', ([input, prefix]) => {
  expect(normalizeIdPrefix(input, 'fallback')).toBe(prefix);
});

const randomInt = () => 0;

test('ids avoid those that are taken, and are longer once the short ones run out', () => {
  expect(generatePetnameId('claude', { randomInt })).toBe('claude-calm-amber-river');
  expect(generateResumeId({ randomInt })).toBe('resume-calm-amber-river-000000');
  expect(generateResumeId()).toMatch(/^resume(-[a-z]+){3}-[0-9a-z]{6}$/);

  const asked: string[] = [];
  const isTaken = (id: string) => asked.push(id) <= 128;
  expect(generatePetnameId('', { randomInt, isTaken })).toBe('item-calm-amber-river-0000');
  expect(() => generatePetnameId('pi', { isTaken: () => true })).toThrow('could not allocate a petname id for prefix "pi"');
  expect(() => generateResumeId({ isTaken: () => true })).toThrow('could not allocate');
  expect(() => generatePetnameId('pi', { randomSuffixLength: 2.5 })).toThrow('randomSuffixLength must be a positive integer');
});
