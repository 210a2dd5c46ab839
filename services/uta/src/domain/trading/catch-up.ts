import { ageOf, momentOf, type Clock, type Moment } from '@corvask/base/clock.ts';

/** Passes follow each other within seconds, unless the computer sleeps or the broker is silent. */
export const gapMs = 3 * 60_000;
/** What more looks haven't made certain by then may stay in doubt for long. */
const maxCatchUpMs = 90_000;
/** The same by day, where a pass comes every ten seconds. */
const maxDoubtfulPasses = 10;

/**
 * Whether the passes through an account have caught up with its broker, which goes on while the computer sleeps. Until then the owner must not read that
 * all is well.
 */
export class CatchUp {
  readonly #clock: Clock;
  #passedAt: Moment = { now: -Infinity, elapsed: -Infinity };
  /** When the first pass after a gap began, until what it has found is certain. */
  #since: number | undefined;
  /** How many passes in a row have left open why a position has changed. */
  #doubtfulPasses = 0;
  /** The gap was a sleep: what has changed did so long ago, and no list lags behind that. */
  hasSlept = false;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  get isBehind(): boolean {
    return this.#since !== undefined || ageOf(this.#passedAt, this.#clock) > gapMs;
  }

  /** Whether a position has changed, and it isn't known why. After a single pass the broker may be about to tell of an order that has filled. */
  get isInDoubt(): boolean {
    return this.#doubtfulPasses > 1 && this.#doubtfulPasses < maxDoubtfulPasses;
  }

  noteDoubt(isInDoubt: boolean): void {
    this.#doubtfulPasses = isInDoubt ? this.#doubtfulPasses + 1 : 0;
  }

  /** The broker answers again: the passes before that have read nothing. */
  noteReached(): void {
    this.#since = undefined;
  }

  beginPass(): void {
    if (this.isBehind) this.#since ??= this.#clock.elapsed();
  }

  /** `isCertain`: the account was read, and more looks would tell nothing else. */
  endPass(isCertain: boolean): void {
    if (this.#since === undefined && this.isBehind) return; // the computer has slept meanwhile, and the answers may be from before
    if (!isCertain && this.#since !== undefined && this.#clock.elapsed() - this.#since < maxCatchUpMs) return;
    this.#passedAt = momentOf(this.#clock);
    this.#since = undefined;
    this.hasSlept = false;
  }
}
