/*
 * Runs the tool call log on temporary homes: first one log through starts, completions, a flush
 * and a reopening, then single calls whose output decides their status.
 */
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { createToolCallLog } from './tool-call-log.ts';

const { logger } = recordedLogger();

const seqs = (records: { seq: number }[]) => records.map(({ seq }) => seq);

test('calls are kept with their outcome, and go on counting after a line that was cut off', async () => {
  await using home = await tempHome();
  const path = 'data/tool-calls/tool-calls.jsonl';
  // The last line breaks off inside record 8, so 7 is the highest whole one and the next call gets
  // 8.
  await using earlier = await tempHome({ [path]: `${JSON.stringify({ seq: 7, name: 'a' })}\n{"seq":8,"na` });
  let time = 1000;
  // Each reading moves the clock by 5: the first call starts at 1005 and completes at 1010, which
  // gives its `durationMs` of 5.
  const log = await createToolCallLog({ home: earlier.root, log: logger, now: () => (time += 5) });
  const heard: number[] = [];
  // Subscribed first, so it throws before the next listener has its turn.
  log.subscribe(() => {
    throw new Error('not my concern');
  });
  const stop = log.subscribe(({ seq }) => heard.push(seq));
  log.start('1', 'getQuote', { x: 1 }, 'sess');
  await log.complete('1', '{"price":1}');
  // The first completion removed the call, so this one and the next write no record and use up no
  // number.
  await log.complete('1', 'again');
  await log.complete('never started', '');
  stop();
  log.start('2', 'getQuote', {});
  await log.complete('2', 'Error: no quote');
  log.start('3', 'getQuote', {});
  // Call 3 is forgotten here, so its completion adds nothing and `lastSeq` stays 9.
  log.flushPending();
  await log.complete('3', '');
  const first = { seq: 8, id: '1', sessionId: 'sess', name: 'getQuote', input: { x: 1 }, output: '{"price":1}' };
  expect(log.recent({ afterSeq: 7, limit: 1 })).toEqual([{ ...first, status: 'ok', durationMs: 5, timestamp: 1005 }]);
  expect([heard, log.lastSeq(), seqs(log.recent({ name: 'a' }))]).toEqual([[8], 9, [7]]);
  await log.close();
  const reopened = await createToolCallLog({ home: earlier.root, log: logger });
  expect([reopened.lastSeq(), seqs(reopened.recent({ afterSeq: 8 }))]).toEqual([9, [9]]);
  // Pages run from the newest to the oldest, unlike `recent`.
  expect(reopened.query({ pageSize: 2, name: 'getQuote' })).toMatchObject({ total: 2, totalPages: 1, entries: [{ seq: 9 }, first] });
  expect((await createToolCallLog({ home: home.root, log: logger })).lastSeq()).toBe(0);
});

// "error" counts only before a colon or " -", or as a key of the outermost object, even when its
// value is null.
test.for<[output: string, status: string]>([
  ['error - x', 'error'],
  ['{"error":null}', 'error'],
  ['errors: none', 'ok'],
  ['[{"error":1}]', 'ok'],
  ['', 'ok'],
])('the output %j counts as %s', async ([output, status]) => {
  await using home = await tempHome();
  const log = await createToolCallLog({ home: home.root, log: logger });
  log.start('1', 'x', {});
  await log.complete('1', output);
  expect(log.recent()).toMatchObject([{ status }]);
});
