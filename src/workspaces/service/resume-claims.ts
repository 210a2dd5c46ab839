import { CodedError } from '@corvask/base/error-code.ts';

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

/** The Sessions that something in this process starts, continues or changes, each held by one holder at a time. */
export class ResumeClaims {
  readonly #held = new Map<string, PromiseWithResolvers<void>>();

  has(resumeId: string): boolean {
    return this.#held.has(resumeId);
  }

  /** Gives false when somebody else holds the Session. */
  claim(resumeId: string): boolean {
    if (this.#held.has(resumeId)) return false;
    this.#held.set(resumeId, Promise.withResolvers());
    return true;
  }

  /** Gives whether it was held. */
  release(resumeId: string): boolean {
    this.#held.get(resumeId)?.resolve();
    return this.#held.delete(resumeId);
  }

  /** Settles when whoever holds the Session now has released it. Another one may be first to claim it then. */
  async wait(resumeId: string): Promise<void> {
    await this.#held.get(resumeId)?.promise;
  }
}
