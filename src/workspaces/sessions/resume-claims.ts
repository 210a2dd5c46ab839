import { CodedError } from '@corvask/base/error-code.ts';
import type { SessionExecutionManager } from './execution-manager.ts';

export type HeadlessResumeErrorCode =
  | 'not_found'
  | 'retired'
  | 'deleted'
  | 'wrong_workspace'
  | 'wrong_agent'
  | 'not_ready'
  | 'busy'
  | 'takeover_declined';

/** Why a Session cannot go on now. */
export class HeadlessResumeError extends CodedError<HeadlessResumeErrorCode> {
  override name = 'HeadlessResumeError';
}

/**
 * Claims on Sessions: a start, turn or change holds the claim, so that no other one touches the Session meanwhile. A terminal or chat that
 * is open needs none, so whether a Session is free is asked here, too.
 */
export class ResumeClaims {
  readonly #claims = new Map<string, PromiseWithResolvers<void>>();
  readonly #executions: Pick<SessionExecutionManager, 'current'>;

  constructor(executions: Pick<SessionExecutionManager, 'current'>) {
    this.#executions = executions;
  }

  /** Whether something runs in the Session, starts there or changes it. */
  isInUse(resumeId: string): boolean {
    return this.has(resumeId) || this.#executions.current(resumeId) !== null;
  }

  /** False when the Session is in use, as by a terminal that is open. */
  claimUnused(resumeId: string): boolean {
    return !this.isInUse(resumeId) && this.claim(resumeId);
  }

  has(resumeId: string): boolean {
    return this.#claims.has(resumeId);
  }

  /** False when the Session is already claimed. */
  claim(resumeId: string): boolean {
    if (this.#claims.has(resumeId)) return false;
    this.#claims.set(resumeId, Promise.withResolvers());
    return true;
  }

  /** Gives whether the Session was claimed. */
  release(resumeId: string): boolean {
    this.#claims.get(resumeId)?.resolve();
    return this.#claims.delete(resumeId);
  }

  /** Settles when the present claim is released. Another caller may claim the Session first. */
  async waitForRelease(resumeId: string): Promise<void> {
    await this.#claims.get(resumeId)?.promise;
  }
}
