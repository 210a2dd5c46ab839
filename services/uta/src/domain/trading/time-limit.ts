import type { Clock } from '@corvask/base/clock.ts';

/** Waits for work to end, well or badly, but not longer than `ms`. Gives whether it ended; the work itself goes on. */
export async function endsWithin(work: Promise<unknown>, ms: number, clock: Clock): Promise<boolean> {
  const late = Promise.withResolvers<false>();
  const cancel = clock.after(ms, () => late.resolve(false));
  try {
    return await Promise.race([
      work.then(
        () => true,
        () => true,
      ),
      late.promise,
    ]);
  } finally {
    cancel();
  }
}
