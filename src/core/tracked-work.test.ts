import { setTimeout as delay } from 'node:timers/promises';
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
  await delay(900);
  stop();
  const by = expect.arrayContaining(['POST /cli (issue_create)', 'GET /slow-vendor']) as string[];
  expect(lines).toEqual([['process.held', { heldMs: expect.any(Number) as number, cpuMs: expect.any(Number) as number, by }]]);
  expect(JSON.stringify(lines)).not.toContain('GET /version');
});
