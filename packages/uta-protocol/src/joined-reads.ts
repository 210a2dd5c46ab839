import { setImmediate as turn } from 'node:timers/promises';
import type { Clock } from '@corvask/base/clock.ts';
import { endsWithin } from '@corvask/base/time-limit.ts';

/** A question that takes longer holds up the next one no more, and neither does one that was announced. */
const maxWaitMs = 1000;

/**
 * Brokers count what they are asked, and many orders may be cancelled at once: questions for one thing that come at the same time, or while
 * another one is answered, go out as one question for all of them. Each is asked after its caller has called.
 */
export function joinedReads<T>(askForAll: (ids: string[]) => Promise<ReadonlyMap<string, T>>, clock: Clock) {
  let running: Promise<unknown> = Promise.resolve();
  let next: { ids: Set<string>; answers: Promise<ReadonlyMap<string, T>> } | undefined;
  const announced = new Set<Promise<void>>();

  async function askForNext(ids: Set<string>): Promise<ReadonlyMap<string, T>> {
    await Promise.all([endsWithin(running, maxWaitMs, clock), turn()]);
    while (announced.size > 0 && (await endsWithin(Promise.race(announced), maxWaitMs, clock)));
    next = undefined;
    const answers = askForAll([...ids]);
    running = answers;
    return answers;
  }

  async function read(id: string): Promise<T | undefined> {
    if (next === undefined) {
      const ids = new Set<string>();
      next = { ids, answers: askForNext(ids) };
    }
    next.ids.add(id);
    return (await next.answers).get(id);
  }

  /** Has the others wait for a question that comes soon. Gives what to call right before it, or when it doesn't come. */
  function announce(): () => void {
    const { promise, resolve } = Promise.withResolvers<void>();
    announced.add(promise);
    return () => {
      announced.delete(promise);
      resolve();
    };
  }

  return Object.assign(read, { announce });
}
