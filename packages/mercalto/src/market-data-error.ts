import { CodedError } from '@corvask/base/error-code.ts';
import type { Row } from './provider.ts';

/** `not_ready`: the provider gathers the data now. */
export type MarketDataErrorCode =
  | 'not_supplied'
  | 'invalid_query'
  | 'key_missing'
  | 'rate_limited'
  | 'unreachable'
  | 'refused'
  | 'not_ready';

/** What callers and agents look for in the text itself. */
const errorPrefixes: Partial<Record<MarketDataErrorCode, string>> = {
  rate_limited: 'RATE_LIMITED: ',
  unreachable: 'NETWORK_UNREACHABLE: ',
};

/** A provider gave no data. The message is a sentence for the owner or an agent, and never holds a key. */
export class MarketDataError extends CodedError<MarketDataErrorCode> {
  override name = 'MarketDataError';
  /** The HTTP status of a refusal. */
  readonly status: number | undefined;
  /** What came all the same, when only some of several series are missing. */
  partial?: { rows: Row[]; missing: string[] };
  constructor(code: MarketDataErrorCode, message: string, { status, cause }: { status?: number; cause?: unknown } = {}) {
    super(code, (errorPrefixes[code] ?? '') + message, { cause });
    this.status = status;
  }
}
