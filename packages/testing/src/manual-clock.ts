import { setImmediate as settled } from 'node:timers/promises';
import type { Clock } from '@corvask/base/clock.ts';

/** A clock that stands still until a test moves it on. */
export function manualClock(start = Date.UTC(2030, 0, 1)) {
  let now = 0;
  let zero = start;
  const timers = new Set<{ at: number; task: () => void }>();
  const nextBy = (end: number) => [...timers].filter(({ at }) => at <= end).toSorted((a, b) => a.at - b.at)[0];
  const clock: Clock = {
    now: () => zero + now,
    elapsed: () => now,
    after(ms, task) {
      const timer = { at: now + ms, task };
      timers.add(timer);
      return () => timers.delete(timer);
    },
  };
  return {
    ...clock,
    /** Sets the time of day on or back; no time passes. */
    set(ms: number) {
      zero += ms;
    },
    /** The pauses that are being waited for, in milliseconds from now. */
    waiting: () => [...timers].map(({ at }) => at - now).toSorted((a, b) => a - b),
    /** Lets `ms` pass; what a timer starts gets its turn before the next timer. */
    async advance(ms: number) {
      const end = now + ms;
      await settled();
      for (let timer = nextBy(end); timer !== undefined; timer = nextBy(end)) {
        timers.delete(timer);
        now = timer.at;
        timer.task();
        await settled();
      }
      now = end;
    },
  };
}

const turnsAStep = 20;
const stepMs = 50;

/** What this process waits for, besides clocks like this one and whoever has started it. */
const activeWork = (): string[] => process.getActiveResourcesInfo().filter((name) => !/^(?:Pipe|TTY)/.test(name));

const isOfFiles = (name: string): boolean => /^(?:FSReq|CloseReq)/.test(name);

/**
 * A clock whose time passes by itself, as long as a timer of it is set: a moment for every few turns of the event loop, none while a file is
 * read or written, and all until the next timer where nothing else can happen before it. A minute of waiting takes no time, and on a busy
 * machine nothing comes too late.
 */
export function eagerClock(): Clock & Pick<ReturnType<typeof manualClock>, 'set' | 'advance'> {
  const clock = manualClock();
  let isRunning = false;
  async function run() {
    while (clock.waiting().length > 0) {
      for (let turn = 0; turn < turnsAStep; turn += 1) await settled();
      const work = activeWork();
      if (!work.some(isOfFiles)) await clock.advance(work.length > 0 ? stepMs : Math.max(stepMs, clock.waiting()[0] ?? 0));
    }
    isRunning = false;
  }
  return {
    ...clock,
    after(ms, task) {
      const cancel = clock.after(ms, task);
      if (!isRunning) void run();
      isRunning = true;
      return cancel;
    },
  };
}
