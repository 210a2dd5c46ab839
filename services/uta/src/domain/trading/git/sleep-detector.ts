import type { Clock } from '@corvask/base/clock.ts';

/** No step of a push takes so long. */
const maxStepMs = 5 * 60_000;

/**
 * The function that it gives is called at each step, and tells whether the computer has slept since the first: prices have moved, and the
 * market may have closed. A clock that was set forward looks the same.
 */
export function sleepDetector(clock: Pick<Clock, 'now'>): () => boolean {
  let lastStep = clock.now();
  let hasSlept = false;
  return () => {
    const now = clock.now();
    hasSlept ||= now - lastStep > maxStepMs;
    lastStep = now;
    return hasSlept;
  };
}
