import { systemClock, type Clock } from '@corvask/base/clock.ts';

const FIRST_PAUSE_MS = 5000;
const MAX_PAUSE_MS = 5 * 60_000;
/** A service that ran as long was well. */
const STEADY_MS = 5 * 60_000;
const HOUR_MS = 60 * 60_000;

interface ServiceRevivalOptions {
  /** As the owner knows the service. */
  title: string;
  /** What ended with it. */
  loss?: string | undefined;
  /** Brings the service in line with what the owner wants now. */
  start: () => void;
  log: (line: string) => void;
  tellOwner: (text: string) => void;
  /** Ends the trying when the service has died so often within an hour. */
  limit?: { deaths: number; onReached: () => void };
  clock?: Clock;
}

/** Starts a service again that has died, after a pause that doubles while it keeps dying. */
export class ServiceRevival {
  readonly #options: ServiceRevivalOptions;
  readonly #clock: Clock;
  #pauseMs = FIRST_PAUSE_MS;
  #startedAt = -Infinity;
  /** When it has died within the last hour, on the clock of elapsed time. */
  #deaths: number[] = [];
  /** The time of day at which the service died, until it is back. */
  #diedAt: number | undefined;
  #hasToldFailure = false;
  #cancel: () => void = () => undefined;

  constructor(options: ServiceRevivalOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  /** Every start counts, also one that the owner asks for: it takes the place of the one that waits. */
  onStart(): void {
    this.#cancel();
    this.#startedAt = this.#clock.elapsed();
  }

  onDeath(): void {
    const { title, start, log, tellOwner, limit } = this.#options;
    this.#cancel();
    const now = this.#clock.elapsed();
    this.#deaths = [...this.#deaths.filter((at) => now - at < HOUR_MS), now];
    if (this.#deaths.length === limit?.deaths) {
      const times = `${limit.deaths} times within an hour, the last time on ${timeOf(this.#clock.now())}`;
      tellOwner(`${title} ended unexpectedly ${times}, and was not started again.`);
      limit.onReached();
      return;
    }
    if (this.#diedAt !== undefined && !this.#hasToldFailure) {
      this.#hasToldFailure = true;
      tellOwner(
        `${title} ended unexpectedly on ${timeOf(this.#diedAt)}, and ended again when it was started anew. Brivora goes on trying.`,
      );
    }
    this.#diedAt ??= this.#clock.now();
    if (now - this.#startedAt >= STEADY_MS) this.#pauseMs = FIRST_PAUSE_MS;
    log(`[guardian] ${title} is started again in ${this.#pauseMs / 1000} s`);
    this.#cancel = this.#clock.after(this.#pauseMs, start);
    this.#pauseMs = Math.min(this.#pauseMs * 2, MAX_PAUSE_MS);
  }

  /** The service answers. */
  onReady(): void {
    if (this.#diedAt !== undefined) {
      const { title, loss, tellOwner } = this.#options;
      tellOwner([`${title} ended unexpectedly on ${timeOf(this.#diedAt)}, and was started again.`, loss].filter(Boolean).join(' '));
    }
    this.#diedAt = undefined;
    this.#hasToldFailure = false;
  }

  /** The owner has switched the service off, or all of it ends. */
  stop(): void {
    this.#cancel();
    this.#diedAt = undefined;
    this.#hasToldFailure = false;
  }
}

export const timeOf = (at: number): string => new Date(at).toLocaleString('en-GB', { dateStyle: 'long', timeStyle: 'short' });
