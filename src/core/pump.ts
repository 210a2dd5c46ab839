import { type Clock, systemClock } from '@corvask/base/clock.ts';
import { parseDuration } from '@corvask/base/duration.ts';
import { trackWork } from './tracked-work.ts';

const MINUTE = 60_000;
/** The pauses after the first, second, … failure in a row; the last one holds for every later failure. */
export const DEFAULT_ERROR_BACKOFF_MS: readonly number[] = [MINUTE / 2, MINUTE, 5 * MINUTE, 15 * MINUTE, 60 * MINUTE];

export interface PumpOptions {
  name: string;
  /** A duration text such as "15m", or milliseconds. */
  every: string | number;
  onTick: () => Promise<void> | void;
  errorBackoffMs?: readonly number[];
  enabled?: boolean;
  logger?: Pick<Console, 'error'>;
  clock?: Clock;
}

export type Pump = ReturnType<typeof createPump>;

/**
 * The one timer loop: never two ticks at once, longer pauses after failures. The interval counts from the end of a tick
 * to the start of the next one. Its timer does not keep the process alive.
 */
export function createPump(options: PumpOptions) {
  const { name, every, onTick, errorBackoffMs = DEFAULT_ERROR_BACKOFF_MS, logger = console, clock = systemClock } = options;
  const interval = typeof every === 'number' ? every : parseDuration(every);
  if (interval === null) throw new Error(`pump[${name}]: invalid duration '${every}'`);

  let { enabled = true } = options;
  let state: 'new' | 'started' | 'stopped' = 'new';
  let failures = 0;
  let running: Promise<void> | undefined;
  let disarm: (() => void) | undefined;

  const clear = () => {
    disarm?.();
    disarm = undefined;
  };
  const arm = () => {
    if (state !== 'started' || !enabled || running !== undefined || disarm !== undefined) return;
    const pause = failures === 0 ? interval : (errorBackoffMs[Math.min(failures, errorBackoffMs.length) - 1] ?? interval);
    disarm = clock.after(pause, () => {
      disarm = undefined;
      void tick();
    });
  };
  const run = async () => {
    try {
      await trackWork(`job ${name}`, onTick);
      failures = 0;
    } catch (error) {
      failures += 1;
      logger.error(`pump[${name}]: onTick error (consecutive=${failures}):`, error);
    }
  };
  const tick = (): Promise<void> => {
    clear();
    running ??= run().finally(() => {
      running = undefined;
      arm();
    });
    return running;
  };

  return {
    name,
    every,
    isEnabled: () => enabled,
    /** The first tick comes one interval later. A stopped pump does not start again. */
    start() {
      if (state === 'new') state = 'started';
      arm();
    },
    /** No further tick starts; completes once the running one has ended. */
    async stop() {
      state = 'stopped';
      clear();
      await running;
    },
    setEnabled(value: boolean) {
      enabled = value;
      if (enabled) arm();
      else clear();
    },
    /** Ticks now, or waits for the tick that is running. */
    async runNow() {
      if (state !== 'stopped') await tick();
    },
  };
}
