// A broker, agent, page or platform that stays silent holds up nothing else: every call to one has a limit.
import type { Clock } from './clock.ts';

/** Waits for work to end, well or badly, but not longer than `ms`. Gives whether it ended; the work itself goes on. */
export async function endsWithin(work: Promise<unknown>, ms: number, clock: Clock): Promise<boolean> {
  const late = Promise.withResolvers<false>();
  const cancel = clock.after(ms, () => late.resolve(false));
  try {
    return await Promise.race([work.catch(() => undefined).then(() => true), late.promise]);
  } finally {
    cancel();
  }
}

/** What the work gives, or an error with this message when that takes longer than `ms`; the work itself goes on. */
export async function resultWithin<T>(work: Promise<T>, ms: number, clock: Clock, message: string): Promise<T> {
  if (await endsWithin(work, ms, clock)) return work;
  throw new Error(message);
}

/** What the work gives, or undefined when it fails or takes longer than `ms`: for what is good to know, but not waited for. */
export async function resultIfWithin<T>(work: Promise<T>, ms: number, clock: Clock): Promise<T | undefined> {
  const result = work.catch(() => undefined);
  return (await endsWithin(result, ms, clock)) ? result : undefined;
}

/** For a question that is asked until it is answered or a deadline has passed. One that is asked late has a moment, too. */
export const limitBefore = (deadlineInMs: number, limitMs: number): number => Math.min(limitMs, Math.max(250, Math.ceil(deadlineInMs)));

/**
 * The time limits for a question that is asked until it is answered or a deadline has passed. After an answer that came too late, the next one
 * has twice the time: on a busy machine each may take longer than the first limit, and would never be heard.
 */
export function growingLimit(deadlineInMs: () => number, firstMs = 1000): () => AbortSignal {
  let ms = firstMs;
  let last: AbortSignal | undefined;
  return () => {
    if (last?.aborted) ms *= 2;
    last = AbortSignal.timeout(limitBefore(deadlineInMs(), ms));
    return last;
  };
}
