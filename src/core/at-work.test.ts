/*
 * Holds the thread on purpose in one piece of work while another only waits, then checks the
 * single warning that the next beat logs.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { atWork, tellOfWork, watchForHolds } from './at-work.ts';

test('The log names who has held the process, and nobody who has merely waited', async () => {
  const lines: unknown[][] = [];
  const stop = watchForHolds({ warn: (...line) => void lines.push(line) });
  void atWork('GET /slow-vendor', () => delay(5000, undefined, { ref: false }));
  void atWork('POST /cli', async () => {
    await delay(200);
    tellOfWork('issue_create');
    // Spins from about 200 to 1700 ms, so the beat due at 500 reports about 1200 held, above the
    // limit of 1000.
    for (const end = performance.now() + 1500; performance.now() < end;);
  });
  await delay(300);
  // Begins at about 1700, too late to be a suspect.
  atWork('GET /version', () => undefined);
  await delay(900);
  stop();
  const by = expect.arrayContaining(['POST /cli (issue_create)', 'GET /slow-vendor']) as string[];
  expect(lines).toEqual([['process.held', { heldMs: expect.any(Number) as number, cpuMs: expect.any(Number) as number, by }]]);
  expect(JSON.stringify(lines)).not.toContain('GET /version');
});
