/*
 * Checks how the output of a running turn is cut down to a small progress message, and how such
 * messages are paced. The first tests call plain functions on hand-built output; the later ones
 * offer the same kind of progress to a publisher and move fake time by hand, so that they can tell
 * the moment of a publish to the millisecond.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  clipUtf8,
  createProgressPublisher,
  progressChanged,
  projectTurnProgress,
  type HeadlessStructuredOutput,
} from './headless-progress.ts';

type Blocks = HeadlessStructuredOutput['blocks'];
const output = (blocks: Blocks, assistantText: string | null = null): HeadlessStructuredOutput => ({
  assistantText,
  blocks,
  metrics: { textBlocks: 0, toolCalls: 0, toolFailures: 0 },
});
const tool = (n: number) => ({ type: 'tool', id: `t${n}`, name: 'x'.repeat(300), status: 'running', input: 'secret' }) as const;
const said = (text: string) => projectTurnProgress(output([], text), 1);

// The ellipsis takes 3 of the allowed bytes, so 9 leave room for six digits, and it stays whole
// even where only 2 are allowed. Characters are not split: 6 bytes leave 3 for text, enough for
// "aü" but not for "a€", which needs 4.
test.for([
  ['0123456789', 10, '0123456789'],
  ['0123456789', 9, '012345…'],
  ['0123456789', 2, '…'],
  ['aüüü', 6, 'aü…'],
  ['a€€€', 6, 'a…'],
] as const)('%s in %i bytes', ([text, max, clipped]) => expect(clipUtf8(text, max)).toBe(clipped));

test('progress is bounded, and carries neither what tools were given nor keys', () => {
  const many = projectTurnProgress(output(Array.from({ length: 50 }, (_, n) => tool(n))), 1);
  expect(many.blocks).toHaveLength(40);
  // The oldest ten of 50 are dropped, and 253 letters with the ellipsis make 256 bytes.
  expect(many.blocks[0]).toEqual({ type: 'tool', id: 't10', name: `${'x'.repeat(253)}…`, status: 'running' });

  // Each text has over 8000 bytes, so seven fit into 32,768 only because texts are shortened too;
  // the newest, number 39, must survive.
  const large = projectTurnProgress(output(Array.from({ length: 40 }, (_, n) => ({ type: 'text', text: `${n} ${'ü'.repeat(4000)}` }))), 1);
  expect(Buffer.byteLength(JSON.stringify(large))).toBeLessThanOrEqual(32_768);
  expect(large.blocks).toHaveLength(7);
  expect(large.blocks.at(-1)).toMatchObject({ text: expect.stringMatching(/^39 /) });

  const failed = projectTurnProgress(output([{ type: 'error', message: 'Incorrect API key provided: sk-abcdefghijklmnop' }]));
  expect(failed.blocks).toEqual([{ type: 'error', message: 'Incorrect API key provided: [REDACTED]' }]);
  expect([progressChanged(said('a'), { ...said('a'), updatedAt: 2 }), progressChanged(said('a'), said('b'))]).toEqual([false, true]);
});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('the first progress goes out at once, later ones at most once a second with the newest', async () => {
  const published: (string | null)[] = [];
  const publisher = createProgressPublisher({ publish: async ({ assistantText }) => published.push(assistantText) });
  publisher.offer(said('1'));
  await vi.advanceTimersByTimeAsync(500);
  publisher.offer(said('2'));
  await vi.advanceTimersByTimeAsync(300);
  publisher.offer(said('3'));
  // This reaches 1499 ms. The wait runs for a second from the offer of "2" at 500, and "3"
  // replaces "2" without extending it.
  await vi.advanceTimersByTimeAsync(699);
  expect(published).toEqual(['1']);
  await vi.advanceTimersByTimeAsync(1);
  expect(published).toEqual(['1', '3']);
  // A new time alone is no change, so this flush publishes nothing.
  publisher.offer({ ...said('3'), updatedAt: 9 });
  await publisher.flush();
  publisher.offer(said('4'));
  await publisher.flush();
  await vi.advanceTimersByTimeAsync(5000);
  expect(published).toEqual(['1', '3', '4']);
});

test('publishes never overlap, and a failed one may be repeated', async () => {
  const ends: (() => void)[] = [];
  // The first publish fails when its end is called, later ones succeed; until then each stays
  // pending.
  const publish = vi.fn(() => new Promise<void>((done, fail) => ends.push(ends.length === 0 ? () => fail(new Error('no')) : done)));
  const publisher = createProgressPublisher({ publish });
  publisher.offer(said('1'));
  publisher.offer(said('2'));
  await vi.advanceTimersByTimeAsync(1000);
  expect(publish).toHaveBeenCalledTimes(1);
  ends[0]?.();
  await vi.advanceTimersByTimeAsync(0);
  expect(publish).toHaveBeenCalledTimes(2);
  ends[1]?.();
  publisher.offer(said('1'));
  const flushed = publisher.flush();
  await vi.advanceTimersByTimeAsync(0);
  expect(publish).toHaveBeenCalledTimes(3);
  ends[2]?.();
  await flushed;
});
