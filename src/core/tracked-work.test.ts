import { setTimeout as delay } from 'node:timers/promises';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { trackWork, addWorkDetail, logBlockedProcess } from './tracked-work.ts';

test('The log names the work that has blocked the process, and not the work that has waited for it', async () => {
  const lines: unknown[][] = [];
  const stop = logBlockedProcess({ warn: (...line) => void lines.push(line) });
  void trackWork('GET /slow-vendor', () => delay(5000, undefined, { ref: false }));
  void trackWork('POST /cli', async () => {
    await delay(200);
    addWorkDetail('issue_create');
    for (const end = performance.now() + 1500; performance.now() < end;);
  });
  await delay(300);
  trackWork('GET /version', () => undefined);
  const by = expect.arrayContaining(['POST /cli (issue_create)', 'GET /slow-vendor']) as string[];
  const line = ['process.held', { heldMs: expect.any(Number) as number, cpuMs: expect.any(Number) as number, by }];
  // A busy machine may have blocked it at other times, too.
  await eventually(() => expect(lines).toContainEqual(line));
  stop();
  expect(JSON.stringify(lines)).not.toContain('GET /version');
});
