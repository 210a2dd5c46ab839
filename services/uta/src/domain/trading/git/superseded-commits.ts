import type { Clock } from '@corvask/base/clock.ts';
import { forgetOldest } from '@corvask/base/forget-oldest.ts';

interface Commit {
  hash: string;
  /** The agent that has made it; the owner's own have no author. */
  by: string | undefined;
}

/** The owner may still be reading a commit that was replaced no longer ago. */
const readingMs = 5 * 60_000;
/** An agent that commits without pause makes so many within minutes. */
const MAX_COMMITS = 10_000;
/** An agent that goes round in a circle replaces or takes back more of its commits than that while the owner reads one. */
const MAX_CORRECTIONS = 50;

/**
 * What agents have replaced or taken back before the owner decided on it. An agent may do so faster than he reads: his "no" to one of these
 * is meant for what the same agent has put in its place.
 */
export class SupersededCommits {
  readonly #clock: Clock;
  readonly #commits = new Map<string, { by: string; at: number }>();
  /** When a commit of each agent was last replaced, taken back or rejected. */
  readonly #endedAt = new Map<string, number>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  add({ hash, by }: Commit): void {
    if (by === undefined) return;
    const at = this.#clock.elapsed();
    this.#commits.set(hash, { by, at });
    this.#endedAt.set(by, at);
    forgetOldest(this.#commits, MAX_COMMITS);
  }

  /** To be called once the owner has decided: what he says later about an earlier commit is not meant for a new one. */
  noteDecision({ by }: Commit, { isRejected }: { isRejected: boolean }): void {
    this.#commits.clear();
    if (by !== undefined && isRejected) this.#endedAt.set(by, this.#clock.elapsed());
  }

  /** Whether the agent commits again so soon that the owner would never get to an order of his own if he had to decide first. */
  isHasty(by: string | undefined): boolean {
    return by !== undefined && this.#clock.elapsed() - (this.#endedAt.get(by) ?? -Infinity) < readingMs;
  }

  /** Whether what the agent takes back is worth no record any more, which would fill the disk. */
  isCircling(by: string | undefined): boolean {
    const now = this.#clock.elapsed();
    return [...this.#commits.values()].filter((one) => one.by === by && now - one.at < readingMs).length >= MAX_CORRECTIONS;
  }

  isReplacedBy(hash: string | undefined, pending: Commit): boolean {
    const { by, at } = this.#commits.get(hash ?? '') ?? { at: -Infinity };
    return by !== undefined && by === pending.by && this.#clock.elapsed() - at < readingMs;
  }
}
