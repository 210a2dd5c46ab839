/** An error answer of the trading account service. The message is the service's own text. */
export class UTAHttpError extends Error {
  override name = 'UTAHttpError';
  readonly status: number;
  readonly code: string | undefined;
  /** Trying again later may help. */
  readonly transient: boolean;

  constructor(status: number, body: unknown) {
    const answer = typeof body === 'object' && body !== null ? (body as Record<string, unknown>) : {};
    const { error, code, transient } = answer;
    super(typeof error === 'string' ? error : error === undefined ? `The trading service answered ${status}` : JSON.stringify(error));
    this.status = status;
    this.code = typeof code === 'string' ? code : undefined;
    this.transient = typeof transient === 'boolean' ? transient : true;
  }
}
