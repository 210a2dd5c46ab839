import type { Clock } from '@corvask/base/clock.ts';

/** No step of a push takes so long. */
const maxStepMs = 5 * 60_000;

/**
 * Gives a function that tells whether the computer has slept since: prices have moved, and the market may have closed. Call it at each step,
 * since a longer time than `maxStepMs` between two calls counts as sleep. A clock that was set forward looks the same.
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
