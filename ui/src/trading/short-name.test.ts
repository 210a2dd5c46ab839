import { expect, test } from 'vitest';
import { shortName } from './short-name.ts';

test.for([
  ['Constellation Energy Corporation Common Stock', 'Constellation Energy'],
  ['Bitcoin / US Dollar', 'Bitcoin'],
  ['Apple Inc.\u202e', 'Apple'], // would turn the price after it around
] as const)('%j is called %s', ([name, short]) => {
  expect(shortName(name)).toBe(short);
});
