/** Time as a service sees it. It comes in by name, so that tests move it by hand. */
export interface Clock {
  /** Milliseconds since 1970; jumps when the machine's clock is set. */
  now(): number;
  /** Milliseconds since some moment in the past, for measuring how long something lasts: it only ever goes on. */
  elapsed(): number;
  /** Runs `task` once after `ms` milliseconds, however long that is; gives a function that cancels it. */
  after(ms: number, task: () => void): () => void;
}

/** A moment by both clocks. */
export interface Moment {
  now: number;
  elapsed: number;
}

export const momentOf = (clock: Pick<Clock, 'now' | 'elapsed'>): Moment => ({ now: clock.now(), elapsed: clock.elapsed() });

/** How long ago that was, also where the computer has slept since: what has elapsed stands still meanwhile. */
export const ageOf = (moment: Moment, clock: Pick<Clock, 'now' | 'elapsed'>): number =>
  Math.max(clock.elapsed() - moment.elapsed, clock.now() - moment.now);

/** Clocks are set right by some seconds all the time. Only a time that lies further in the future comes from a wrong clock. */
export const CLOCK_PLAY_MS = 10 * 60_000;

/** The platform fires a longer timer at once. */
const MAX_TIMER_MS = 2 ** 31 - 1;

/** The real time. Its timers never keep the process alive. */
export const systemClock: Clock = {
  now: () => Date.now(),
  elapsed: () => performance.now(),
  after(ms, task) {
    let timer: NodeJS.Timeout;
    const wait = (left: number) => {
      const part = Math.min(left, MAX_TIMER_MS);
      timer = setTimeout(() => (left > part ? wait(left - part) : task()), part).unref();
    };
    wait(ms);
    return () => clearTimeout(timer);
  },
};

/** Settles after `ms`, or as soon as the signal comes. */
export async function pause(ms: number, clock: Clock, signal?: AbortSignal): Promise<void> {
  if (signal?.aborted) return;
  const { promise, resolve } = Promise.withResolvers<void>();
  const wake = () => resolve();
  const cancel = clock.after(ms, wake);
  signal?.addEventListener('abort', wake);
  await promise;
  cancel();
  signal?.removeEventListener('abort', wake);
}
