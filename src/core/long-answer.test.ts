/*
 * Compares the streamed text with JSON.stringify of the same value, covering undefined members and
 * list entries, nesting, and answers longer than one piece.
 */
import { expect, test } from 'vitest';
import { longAnswer } from './long-answer.ts';

test.for<[value: object]>([
  [{}],
  [{ ok: true, left: undefined, snapshot: { messages: [], text: '"ü', none: null } }],
  [{ snapshot: { messages: Array.from({ length: 5000 }, (_, n) => ({ n, text: 'é'.repeat(n % 100), deep: [[{}]] })) } }],
  [[undefined, [1, [2]], 'x'.repeat(200_000)]],
])('is the JSON of %j', async ([value]) => {
  expect(await longAnswer(value).text()).toBe(JSON.stringify(value));
});
