/*
 * Runs three passes on one `CatchUp`, with nine hours going by inside the second; the third shows
 * that a pass without a sleep clears the backlog.
 */
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { CatchUp } from './catch-up.ts';

test('a pass during which the computer sleeps has caught up with nothing, whatever it has read', () => {
  const clock = manualClock();
  const catchUp = new CatchUp(clock);
  const pass = (sleepsMs: number) => {
    catchUp.beginPass();
    clock.set(sleepsMs);
    catchUp.endPass(true);
    return catchUp.isBehind;
  };
  expect([0, 9 * 60 * 60_000, 0].map(pass)).toEqual([false, true, false]);
});
