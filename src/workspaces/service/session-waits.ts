import { HeadlessResumeError } from '../sessions/resume-claims.ts';

/**
 * Which Session waits for which. Agents can wait for each other's answers. In a ring they would wait for ever, and their places
 * would be missing for other runs.
 */
export class SessionWaits {
  readonly #waits = new Set<{ waiting: string; other: string }>();

  /**
   * To be called before a Session waits for another one, for whatever reason. Gives the way to say that it no longer does.
   * Throws a `HeadlessResumeError` where neither would ever go on. A person, who has no Session (`waiting` is undefined), can always wait.
   */
  begin(waiting: string | undefined, other: string): () => void {
    if (waiting === undefined) return () => undefined;
    if (waiting === other) throw new HeadlessResumeError('busy', 'a Session cannot wait for itself');
    if (this.#isWaitingFor(other, waiting)) {
      throw new HeadlessResumeError('busy', `@${other} is waiting for you, so that neither of you would ever go on; answer it first`);
    }
    const wait = { waiting, other };
    this.#waits.add(wait);
    return () => void this.#waits.delete(wait);
  }

  /** Directly or through others. Each Session is looked at once, however often it is waited for. */
  #isWaitingFor(waiting: string, other: string): boolean {
    const reached = new Set([waiting]);
    for (const session of reached) {
      for (const wait of this.#waits) if (wait.waiting === session) reached.add(wait.other);
    }
    return reached.has(other);
  }
}
