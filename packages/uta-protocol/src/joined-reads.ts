import { setImmediate as turn } from 'node:timers/promises';
import type { Clock } from '@corvask/base/clock.ts';
import { endsWithin } from '@corvask/base/time-limit.ts';

/** A question that takes longer holds up the next one no more. */
const maxWaitMs = 1000;

/**
 * Brokers count what they are asked, and many orders may be cancelled at once: questions for one thing that come at the same time, or while
 * another one is answered, go out as one question for all of them. Each is asked after its caller has called.
 */
export function joinedReads<T>(askForAll: (ids: string[]) => Promise<ReadonlyMap<string, T>>, clock: Clock) {
  let running: Promise<unknown> = Promise.resolve();
  let next: { ids: Set<string>; answers: Promise<ReadonlyMap<string, T>> } | undefined;

  async function askForNext(ids: Set<string>): Promise<ReadonlyMap<string, T>> {
    await Promise.all([endsWithin(running, maxWaitMs, clock), turn()]);
    next = undefined;
    const answers = askForAll([...ids]);
    running = answers;
    return answers;
  }

  return async (id: string): Promise<T | undefined> => {
    if (next === undefined) {
      const ids = new Set<string>();
      next = { ids, answers: askForNext(ids) };
    }
    next.ids.add(id);
    return (await next.answers).get(id);
  };
}
