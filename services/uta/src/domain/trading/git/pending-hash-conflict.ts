import { CodedError, errorCode } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';

/** A push or rejection names a hash that is not (or no longer) the pending one, or the commit is being sent or rejected already. */
export class PendingHashConflictError extends CodedError<'PENDING_HASH_CONFLICT'> {
  override name = 'PendingHashConflictError';
  /** The commit is being sent or rejected at this moment, from another place. */
  readonly busy: boolean;
  constructor(message = 'Pending commit changed', { busy = false } = {}) {
    super('PENDING_HASH_CONFLICT', message);
    this.busy = busy;
  }
}

/** Also true for a conflict that lost its class on the way. */
export const isPendingHashConflict = (error: unknown): boolean =>
  errorCode(error) === 'PENDING_HASH_CONFLICT' || (isRecord(error) && error['name'] === 'PendingHashConflictError');
