import type { RunNowErrorCode } from '../schedule/schedule-scanner.ts';

/** Why an Issue is not run, or run again, now. */
export class IssueRetryError extends Error {
  override name = 'IssueRetryError';
  readonly code: RunNowErrorCode;
  constructor(code: RunNowErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}
