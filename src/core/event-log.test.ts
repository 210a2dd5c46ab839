/*
 * Runs the event log on real files in a temporary home, to pin down which numbers it hands out:
 * after a start on a damaged file, and after a write that failed.
 */
import { mkdir, readFile, rm } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { createEventLog } from './event-log.ts';

const storedLines = (...numbers: number[]) =>
  numbers.map((seq) => `${JSON.stringify({ seq, ts: seq, type: 'a', payload: {} })}\n`).join('');

test('numbers go on from the highest one, below what a crash or a stranger left', async () => {
  // 7 is the highest number in a whole line, though 3 comes later. The line cut short at 8 doesn't
  // parse and isn't counted here, so 8 is handed out next.
  await using home = await tempHome({ 'log/e.jsonl': `${storedLines(1, 2, 7, 3)}null\n{"type":"odd"}\n\n{"seq":8,"ts":1,"ty` });
  const log = await createEventLog({ logPath: home.path('log/e.jsonl') });
  const entries = await Promise.all([log.append('b', { text: 'ü\n' }), log.append('b', 2)]);
  expect(entries).toEqual([
    { seq: 8, ts: expect.any(Number), type: 'b', payload: { text: 'ü\n' } },
    { seq: 9, ts: expect.any(Number), type: 'b', payload: 2 },
  ]);
  const lines = (await readFile(home.path('log/e.jsonl'), 'utf8')).trim().split('\n').slice(-2);
  expect(lines.map((line) => JSON.parse(line) as unknown)).toEqual(entries);
});

test('an append that fails reaches its caller, and its number is not used again', async () => {
  await using home = await tempHome();
  const path = home.path('e.jsonl');
  const log = await createEventLog({ logPath: path });
  // A folder at the log's path makes the write fail with EISDIR. It is made after the opening,
  // which looks for earlier numbers at the same path.
  await mkdir(path);
  await expect(log.append('a', 1)).rejects.toThrow('EISDIR');
  await rm(path, { recursive: true });
  expect((await log.append('a', 1)).seq).toBe(2);
  expect(await readFile(path, 'utf8')).toMatch(/^\{"seq":2,"ts":\d+,"type":"a","payload":1\}\n$/);
});
