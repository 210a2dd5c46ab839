import type { Clock } from '@corvask/base/clock.ts';

const minAbsenceMs = 5 * 60_000;
const minLooks = 3;

/**
 * What a broker has left out of its answers. One that lags, or comes back from maintenance, knows of no orders and no coins for a while, so
 * several looks over some minutes have to agree before something is gone.
 */
export class Absences {
  readonly #clock: Pick<Clock, 'elapsed'>;
  readonly #missing = new Map<string, { since: number; looks: number }>();

  constructor(clock: Pick<Clock, 'elapsed'>) {
    this.#clock = clock;
  }

  get isEmpty(): boolean {
    return this.#missing.size === 0;
  }

  /** To be called at each look that doesn't find it. True once it counts as gone. */
  noteMissing(name: string, minMs = minAbsenceMs): boolean {
    const now = this.#clock.elapsed();
    const { since, looks } = this.#missing.get(name) ?? { since: now, looks: 0 };
    this.#missing.set(name, { since, looks: looks + 1 });
    return looks + 1 >= minLooks && now - since >= minMs;
  }

  /** To be called when it is there again, or its end is recorded. */
  forget(name: string): void {
    this.#missing.delete(name);
  }
}
