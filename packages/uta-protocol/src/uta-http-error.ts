import { isRecord } from '@corvask/base/is-record.ts';
import { WRITE_TOO_LATE } from './venue-writes.ts';

/** An error answer of the trading account service. The message is the service's own text. */
export class UTAHttpError extends Error {
  override name = 'UTAHttpError';
  readonly status: number;
  readonly code: string | undefined;
  /** Trying again later may help. */
  readonly transient: boolean;
  /** Of a conflict: the commit is being sent or rejected at this moment. */
  readonly busy: boolean;

  constructor(status: number, body: unknown) {
    const { error, code, transient, busy, health } = isRecord(body) ? body : { error: body };
    // An account whose key is refused is answered like one that is out of reach for a while.
    const { disabled, lastError } = isRecord(health) ? health : {};
    const text = disabled === true ? `The account is disabled due to configuration error: ${String(lastError)}` : error;
    super(typeof text === 'string' ? text : `The trading service answered ${status}: ${JSON.stringify(text) ?? 'no text'}`);
    this.status = status;
    this.code = disabled === true ? 'CONFIG' : typeof code === 'string' ? code : undefined;
    this.busy = busy === true;
    const mayPass = disabled !== true && (status >= 500 || this.busy || code === WRITE_TOO_LATE);
    this.transient = typeof transient === 'boolean' ? transient : mayPass;
  }
}
