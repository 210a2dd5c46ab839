import { isRecord } from '@corvask/base/is-record.ts';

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
    const { error, code, transient, busy } = isRecord(body) ? body : { error: body };
    super(typeof error === 'string' ? error : `The trading service answered ${status}: ${JSON.stringify(error) ?? 'no text'}`);
    this.status = status;
    this.code = typeof code === 'string' ? code : undefined;
    this.busy = busy === true;
    this.transient = typeof transient === 'boolean' ? transient : true;
  }
}
