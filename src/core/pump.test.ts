/*
 * Drives pumps on a clock moved by hand, whose `waiting()` shows the pauses of the armed timers,
 * so long intervals cost no real time. Shared variables steer the ticks from outside: a flag that
 * makes them throw, or a promise that the test settles. Only the last test uses the system clock.
 */
import { expect, test } from 'vitest';
import { systemClock } from '@corvask/base/clock.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { createPump } from './pump.ts';

const SECOND = 1000;

test('waits longer after each failure and returns to its interval after a success', async () => {
  const clock = manualClock();
  const errors: string[] = [];
  let failing = true;
  const onTick = () => {
    if (failing) throw new Error('no');
  };
  const pump = createPump({ name: 'p', every: '15m', onTick, clock, logger: { error: (line: string) => errors.push(line) } });
  pump.start();
  const pauses: number[] = [];
  for (const lastFailure of [false, false, false, false, false, false, true, false]) {
    const [pause = 0] = clock.waiting();
    pauses.push(pause / SECOND);
    // Rounds one to six fail, as fewer than six errors are logged when each begins, and the
    // seventh succeeds. Each pause is read before its tick and so reflects the round before: the
    // sixth failure repeats the last backoff, 3600, and the eighth round is back at 900.
    failing = !lastFailure && errors.length < 6;
    await clock.advance(pause);
  }
  expect(pauses).toEqual([900, 30, 60, 300, 900, 3600, 3600, 900]);
  expect(errors.at(-1)).toBe('pump[p]: onTick error (consecutive=6):');
});

test('never runs two ticks at once, and stop waits for the one that runs', async () => {
  const clock = manualClock();
  let ticks = 0;
  let work = Promise.withResolvers<void>();
  const onTick = () => {
    ticks += 1;
    work = Promise.withResolvers();
    return work.promise;
  };
  const pump = createPump({ name: 'p', every: 10 * SECOND, onTick, clock });
  pump.start();
  await clock.advance(35 * SECOND);
  const asked = pump.runNow();
  pump.setEnabled(false);
  pump.setEnabled(true);
  // Enabling again arms no timer while a tick runs, and `runNow` has joined that tick, so the
  // count stays at 1.
  await clock.advance(35 * SECOND);
  expect(ticks).toBe(1);

  work.resolve();
  await asked;
  expect(clock.waiting()).toEqual([10 * SECOND]);
  await clock.advance(10 * SECOND);

  let stopped = false;
  const stop = pump.stop().then(() => (stopped = true));
  await clock.advance(60 * SECOND);
  expect([ticks, stopped]).toEqual([2, false]);
  work.resolve();
  await stop;
  expect(clock.waiting()).toEqual([]);
});

test('a disabled pump ticks only when asked', async () => {
  const clock = manualClock();
  let ticks = 0;
  const pump = createPump({ name: 'p', every: '1m', enabled: false, clock, onTick: () => void (ticks += 1) });
  pump.start();
  await clock.advance(120 * SECOND);
  expect(ticks).toBe(0);
  await pump.runNow();
  // `runNow` ignores the disabled state, but arming after the tick respects it.
  expect([ticks, clock.waiting()]).toEqual([1, []]);
});

test('refuses an interval that is no duration', () => {
  expect(() => createPump({ name: 'snapshot', every: '0m', onTick: () => {} })).toThrow("pump[snapshot]: invalid duration '0m'");
});

test('a timer of a month does not fire at once', async () => {
  let fired = false;
  // 2,592,000,000 ms is more than the 2,147,483,647 that a Node timer can hold. Handed to
  // `setTimeout` as it is, it would fire after 1 ms, within the 20 ms waited here.
  const cancel = systemClock.after(30 * 24 * 3600 * SECOND, () => (fired = true));
  await new Promise((resolve) => setTimeout(resolve, 20));
  cancel();
  expect(fired).toBe(false);
});
