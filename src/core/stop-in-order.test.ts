/*
 * Runs steps that end late, throw, reject or hang in one list, and checks that the last is still
 * stopped.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { stopInOrder } from './stop-in-order.ts';

test('a step that fails or hangs keeps no other from being stopped', async () => {
  const stopped: string[] = [];
  const warnings: string[] = [];
  await stopInOrder(
    [
      ['slow', () => delay(10).then(() => void stopped.push('slow'))],
      [
        'thrower',
        () => {
          throw new Error('thrown');
        },
      ],
      ['failing', () => Promise.reject(new Error('rejected'))],
      ['hanging', () => new Promise(() => undefined)],
      ['last', () => delay(10).then(() => void stopped.push('last'))],
    ],
    50,
    (line) => void warnings.push(line),
  );
  // "hanging" uses up the 50 ms budget, yet "last" gets the minimum of 100 ms, enough for its 10.
  expect(stopped).toEqual(['slow', 'last']);
  expect(warnings).toEqual(['stop: thrower: thrown', 'stop: failing: rejected', expect.stringMatching(/^stop: hanging: still not/)]);
});
