import type { Clock } from '@corvask/base/clock.ts';
import { endsWithin } from '@corvask/base/time-limit.ts';

/** Whose turn it is to write into a ledger: one push or rejection at a time, and what the owner sends himself goes next. */
export class WriteTurns {
  readonly #clock: Clock;
  #running: Promise<unknown> | undefined;
  /** What the owner sends past a push that runs, and the holdings that it trades. */
  readonly #waitingWrites = new Map<() => Promise<void>, readonly string[]>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  get isBusy(): boolean {
    return this.#running !== undefined;
  }

  /** Whether the owner waits with orders of his own until the running write ends, or lets them go between, and none is for one of these holdings. */
  isWantedBeside(holdings: readonly string[]): boolean {
    return this.#waitingWrites.size > 0 && ![...this.#waitingWrites.values()].flat().some((one) => holdings.includes(one));
  }

  /** Waits for the write that runs, but no longer than this. */
  async waitForRunning(ms: number): Promise<void> {
    if (this.#running) await endsWithin(this.#running, ms, this.#clock);
  }

  /** Runs a write at once; until it ends, `isBusy` is true. It must be false before: the caller sees to that. */
  async runAsBusy<T>(write: () => Promise<T>): Promise<T> {
    try {
      const running = Promise.resolve().then(write); // starts once the turn is taken
      this.#running = running;
      return await running;
    } finally {
      this.#running = undefined;
    }
  }

  /** Runs a write next, if need be between two operations of a push. Fails when its turn would come after the time `until`. */
  async runNext<T>(write: () => Promise<T>, { until, holdings }: { until: number; holdings: readonly string[] }): Promise<T> {
    const msLeft = () => until - this.#clock.now();
    const turn = Promise.withResolvers<void>();
    let written: Promise<T> | undefined;
    const takeTurn = async () => {
      written = Promise.resolve().then(write);
      turn.resolve();
      await written.catch(() => undefined); // the owner is told
    };
    this.#waitingWrites.set(takeTurn, holdings);
    while (this.#running !== undefined && this.#waitingWrites.has(takeTurn) && msLeft() > 0) {
      await endsWithin(Promise.race([this.#running, turn.promise]), msLeft(), this.#clock);
    }
    this.#waitingWrites.delete(takeTurn);
    if (written !== undefined) return written;
    if (this.isBusy) {
      throw new Error('Nothing was sent: an order before it took too long. See what became of that one, and try again.');
    }
    if (msLeft() < 0)
      throw new Error('Nothing was sent: it came too late, as when this computer has slept. Try again if you still want it.');
    return this.runAsBusy(write);
  }

  /** A push waits for this between two of its operations: for all, or for what trades this holding. */
  async runWaitingWrites(holding?: string): Promise<void> {
    for (const [takeTurn, holdings] of this.#waitingWrites) {
      if (holding !== undefined && !holdings.includes(holding)) continue;
      this.#waitingWrites.delete(takeTurn);
      await takeTurn();
    }
  }
}
