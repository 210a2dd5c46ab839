// An agent may commit, take back and commit again faster than the owner can read. His word counts all the same.
import type { Clock } from '@corvask/base/clock.ts';

interface Commit {
  hash: string;
  /** The agent that has made it; the owner's own have no author. */
  by: string | undefined;
}

/** For so long after a commit has ceased to wait for the owner, the next one of an agent doesn't hold up what he orders himself. */
const ownersTurnMs = 5 * 60_000;
/** An agent that commits without pause makes so many within minutes. */
const mostReplaced = 10_000;

export class OwnersTurn {
  readonly #clock: Clock;
  /** The agents of the commits that they have replaced or taken back since the owner last decided, by hash. */
  readonly #replaced = new Map<string, string>();
  #beganAt = -Infinity;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** A commit waits for the owner no more: it was decided, or its agent has replaced it or taken it back. */
  begin({ hash, by }: Commit, { isDecided }: { isDecided: boolean }): void {
    this.#beganAt = this.#clock.elapsed();
    if (isDecided) this.#replaced.clear();
    else if (by !== undefined) this.#replaced.set(hash, by);
    const [oldest = ''] = this.#replaced.keys();
    if (this.#replaced.size > mostReplaced) this.#replaced.delete(oldest);
  }

  /** Whether a commit that is made now gives way to the owner's own orders. */
  isTakenBy({ by }: Pick<Commit, 'by'>): boolean {
    return by !== undefined && this.#clock.elapsed() - this.#beganAt < ownersTurnMs;
  }

  /** Whether the owner's "no" to the commit `hash` is one to `pending`: both are of one agent, which has left him no time to read. */
  isMeant(hash: string | undefined, { by }: Commit): boolean {
    return by !== undefined && this.#replaced.get(hash ?? '') === by;
  }
}
