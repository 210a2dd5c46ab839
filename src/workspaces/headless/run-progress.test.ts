/*
 * Checks the bounded view of a run's output and the publisher that sends it on. Small builders
 * make outputs and payloads whose sizes can be worked out by hand. The publisher tests offer
 * functions that make payloads, then move the clock or call `flush`, and compare what went out and
 * in which order.
 */
import { setImmediate as later } from 'node:timers/promises';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { clipUtf8, createProgressPublisher, progressChanged, projectTurnProgress, type HeadlessTurnProgress } from './run-progress.ts';
import type { HeadlessStructuredOutput } from './structured-output.ts';

type Blocks = HeadlessStructuredOutput['blocks'];
const output = (blocks: Blocks, assistantText: string | null = null): HeadlessStructuredOutput => ({
  schemaVersion: 1,
  assistantText,
  blocks,
  metrics: { textBlocks: 0, toolCalls: 0, toolFailures: 0 },
  truncated: false,
});
const tool = (n: number) => ({ type: 'tool', id: `t${n}`, name: 'x'.repeat(300), status: 'running', input: 'secret' }) as const;
const progressOf = (text: string) => projectTurnProgress(output([], text), 1);

// The mark takes 3 bytes, so a limit of 9 leaves 6 digits. With a limit of 2 the mark stands alone
// and exceeds it. In `a€€€` the cut at byte 3 falls inside the first €, so it moves back to byte
// 1.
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
  // Of t0 to t49 the newest 40 stay, starting with t10. The name keeps 253 bytes, which with the
  // mark makes 256.
  expect(many.blocks[0]).toEqual({ type: 'tool', id: 't10', name: `${'x'.repeat(253)}…`, status: 'running' });

  const large = projectTurnProgress(output(Array.from({ length: 40 }, (_, n) => ({ type: 'text', text: `${n} ${'ü'.repeat(4000)}` }))), 1);
  expect(Buffer.byteLength(JSON.stringify(large))).toBeLessThanOrEqual(32_768);
  // A clipped text block takes 4121 bytes as JSON and one for the comma. Seven come to 28,854,
  // while eight would need 32,976 and exceed the limit.
  expect(large.blocks).toHaveLength(7);
  expect(large.blocks.at(-1)).toMatchObject({ text: expect.stringMatching(/^39 /) });

  const failed = projectTurnProgress(output([{ type: 'error', message: 'Incorrect API key provided: sk-abcdefghijklmnop' }]));
  expect(failed.blocks).toEqual([{ type: 'error', message: 'Incorrect API key provided: [REDACTED]' }]);
  expect([
    progressChanged(progressOf('a'), { ...progressOf('a'), updatedAt: 2 }),
    progressChanged(progressOf('a'), progressOf('b')),
  ]).toEqual([false, true]);
});

test('the first progress goes out at once, later ones together with the newest', async () => {
  const published: (string | null)[] = [];
  const clock = manualClock();
  const publisher = createProgressPublisher({ publish: async ({ assistantText }) => published.push(assistantText), clock });
  // `1` goes out at once and `2` starts the timer. `3` replaces `2` without restarting it, so `2`
  // is never published.
  for (const text of ['1', '2', '3']) publisher.offer(() => progressOf(text));
  await clock.advance(999);
  expect(published).toEqual(['1']);
  await clock.advance(1);
  expect(published).toEqual(['1', '3']);
  // Differs from the last payload only in its time, so the flush sends nothing.
  publisher.offer(() => ({ ...progressOf('3'), updatedAt: 9 }));
  await publisher.flush();
  publisher.offer(() => progressOf('4'));
  await publisher.flush();
  expect([published, clock.waiting()]).toEqual([['1', '3', '4'], []]);
});

test('publishes never overlap, and one that failed may be repeated', async () => {
  let [running, fail] = [0, true];
  const published: (string | null)[] = [];
  const publish = async ({ assistantText }: HeadlessTurnProgress) => {
    running += 1;
    // Gives way to other work, so that a second publish started too early would find `running` at
    // 2.
    await later();
    published.push(running === 1 ? assistantText : 'overlap');
    running -= 1;
    if (fail) throw new Error('no');
  };
  const publisher = createProgressPublisher({ publish });
  for (const text of ['1', '2']) publisher.offer(() => progressOf(text));
  await publisher.flush();
  fail = false;
  // The failure of `2` cleared its fingerprint, so it is sent again. The next flush finds it
  // published and sends nothing.
  await publisher.flush();
  await publisher.flush();
  expect(published).toEqual(['1', '2', '2']);
});
