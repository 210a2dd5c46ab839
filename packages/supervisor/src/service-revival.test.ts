/*
 * Drives the revival of a service by a clock that the test moves on, so that pauses of minutes
 * take no time. The helper records when the service was started and what the owner was told, and
 * the tests report deaths, starts and readiness in the order in which a supervisor would.
 */
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test, vi } from 'vitest';
import { ServiceRevival } from './service-revival.ts';

const MINUTE = 60_000;

/**
 * With `Infinity` the number of deaths never equals the limit, so the trying goes on.
 */
function revived(maxDeaths = Infinity) {
  const clock = manualClock();
  const [starts, notices]: [number[], string[]] = [[], []];
  const onReached = vi.fn<() => void>();
  const revival: ServiceRevival = new ServiceRevival({
    title: 'The trading service',
    start: () => {
      starts.push(clock.elapsed());
      // A start has to be reported back, since the length of a run is measured from it.
      revival.onStart();
    },
    log: () => undefined,
    tellOwner: (text) => notices.push(text),
    limit: { deaths: maxDeaths, onReached },
    clock,
  });
  return { clock, revival, starts, notices, onReached };
}

test('a service that keeps dying is started after 5 s and then ever later, and after a steady run soon again', async () => {
  const { clock, revival, starts, notices } = revived();
  revival.onStart();
  const pauses: number[] = [];
  for (let death = 0; death < 9; death += 1) {
    revival.onDeath();
    pauses.push(...clock.waiting().map((ms) => ms / 1000));
    // The pause is part of these 300 s: after the first death the service runs for 295 s, just too
    // short to count as steady, so the pause goes on doubling.
    await clock.advance(5 * MINUTE);
  }
  // The seventh would be 320 s, but is cut to 300.
  expect(pauses).toEqual([5, 10, 20, 40, 80, 160, 300, 300, 300]);
  expect(starts).toHaveLength(9);
  expect(notices).toEqual([expect.stringMatching(/^The trading service ended unexpectedly on \d+ \w+ 20\d\d at .*Brivora goes on trying/)]);
  revival.onReady();
  expect(notices.at(-1)).toContain('was started again');
  // The ninth start came at the end of the last 300 s, so this run lasts the full 300 s, and the
  // pause falls back to 5 s.
  await clock.advance(5 * MINUTE);
  revival.onDeath();
  expect(clock.waiting()).toEqual([5000]);
});

test('the trying ends where a service has died too often within an hour, and not where its deaths lie further apart', async () => {
  const { clock, revival, starts, notices, onReached } = revived(3);
  // Deaths at 0, 40 and 80 minutes: at 80 the first is more than an hour old, so two count. The
  // next one, at 90, makes three with those at 40 and 80.
  for (const pause of [40, 40, 10]) {
    revival.onDeath();
    await clock.advance(pause * MINUTE);
    revival.onReady();
  }
  expect([starts.length, onReached.mock.calls.length]).toEqual([3, 0]);
  revival.onDeath();
  await clock.advance(20 * MINUTE);
  expect([starts.length, onReached.mock.calls.length]).toEqual([3, 1]);
  expect(notices.at(-1)).toMatch(/^The trading service ended unexpectedly 3 times within an hour, .* and was not started again\.$/);
});

test('what the owner does meanwhile takes the place of the start that waits', async () => {
  const { clock, revival, starts, notices } = revived();
  revival.onDeath();
  revival.onStart();
  revival.onReady();
  await clock.advance(MINUTE);
  // The owner's start has cancelled the waiting one, yet the death is still told once the service
  // is ready.
  expect([starts, notices.length]).toEqual([[], 1]);
  revival.onDeath();
  revival.stop(); // he has switched it off
  await clock.advance(10 * MINUTE);
  // Stopping has forgotten the death, so there is no second notice.
  revival.onReady();
  expect([starts, notices.length]).toEqual([[], 1]);
});
