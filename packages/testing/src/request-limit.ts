import { systemClock, type Clock } from '@corvask/base/clock.ts';

/** How many requests a broker takes: `atOnce` after a quiet time, then one more after each `msPerRequest`. */
interface RequestLimit {
  atOnce: number;
  msPerRequest: number;
}

/** Counts what a stand-in is asked, as its broker does. Gives whether that one would still take a request which counts for `cost`. */
export function requestCounter({ atOnce, msPerRequest }: RequestLimit, clock: Pick<Clock, 'elapsed'> = systemClock) {
  let left = atOnce;
  let countedAt = clock.elapsed();
  return (cost = 1): boolean => {
    const now = clock.elapsed();
    left = Math.min(atOnce, left + (now - countedAt) / msPerRequest);
    countedAt = now;
    if (left < cost) return false;
    left -= cost;
    return true;
  };
}
