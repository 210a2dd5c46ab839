import type { Clock } from '@corvask/base/clock.ts';

interface Commit {
  hash: string;
  /** The agent that has made it; the owner's own have no author. */
  by: string | undefined;
}

/** The owner may still be reading a commit that has been replaced no longer ago. */
const readingMs = 5 * 60_000;
/** An agent that commits without pause makes so many within minutes. */
const MAX_COMMITS = 10_000;

/**
 * What agents have replaced or taken back before the owner decided on it. An agent may do so faster than he reads: his "no" to one of these
 * is meant for what the same agent has put in its place.
 */
export class SupersededCommits {
  readonly #clock: Clock;
  readonly #commits = new Map<string, { by: string; at: number }>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  add({ hash, by }: Commit): void {
    if (by !== undefined) this.#commits.set(hash, { by, at: this.#clock.elapsed() });
    const [oldest = ''] = this.#commits.keys();
    if (this.#commits.size > MAX_COMMITS) this.#commits.delete(oldest);
  }

  /** To be called once the owner has decided: what he says later about an earlier commit is not meant for a new one. */
  clear(): void {
    this.#commits.clear();
  }

  isReplacedBy(hash: string | undefined, pending: Commit): boolean {
    const { by, at } = this.#commits.get(hash ?? '') ?? { at: -Infinity };
    return by !== undefined && by === pending.by && this.#clock.elapsed() - at < readingMs;
  }
}
