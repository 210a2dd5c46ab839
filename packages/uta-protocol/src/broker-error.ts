import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { UTAHttpError } from './uta-http-error.ts';

/** Codes of failures that trying again cannot lift: the configuration or the credentials are wrong, or only the owner can help. */
const permanentCodes = new Set(['CONFIG', 'NEEDS_OWNER']);

/**
 * A failure of an account or its broker. Codes of this system: "CONFIG", "NEEDS_OWNER", "NETWORK", "CONNECTING" and "UNKNOWN".
 * Packs bring their own copy of this class: take what was thrown through `from` instead of testing with instanceof.
 */
export class BrokerError extends Error {
  override name = 'BrokerError';
  readonly code: string;
  /** Trying again cannot help. */
  readonly permanent: boolean;
  /** The broker had too many requests, and takes them again after so long. */
  readonly retryAfterMs: number | undefined;

  constructor(code: string, message: string, options: { permanent?: boolean; cause?: unknown; retryAfterMs?: number | undefined } = {}) {
    super(message, 'cause' in options ? { cause: options.cause } : undefined);
    this.code = code;
    this.permanent = options.permanent ?? permanentCodes.has(code);
    this.retryAfterMs = options.retryAfterMs;
  }

  static from(this: void, thrown: unknown): BrokerError {
    if (thrown instanceof BrokerError) return thrown;
    const message = errorMessage(thrown);
    if (thrown instanceof UTAHttpError) {
      return new BrokerError(thrown.code ?? 'UNKNOWN', message, { permanent: !thrown.transient, cause: thrown });
    }
    if (thrown instanceof Error && thrown.name === 'BrokerError') {
      const permanent = 'permanent' in thrown && thrown.permanent === true;
      const retryAfterMs = 'retryAfterMs' in thrown && typeof thrown.retryAfterMs === 'number' ? thrown.retryAfterMs : undefined;
      return new BrokerError(errorCode(thrown) ?? 'UNKNOWN', message, { permanent, retryAfterMs, cause: thrown });
    }
    return new BrokerError(isTransportFailure(thrown) ? 'NETWORK' : 'UNKNOWN', message, { permanent: false, cause: thrown });
  }
}

const transportCodePattern = /^(?:E(?:CONN|TIMEDOUT|PIPE|HOST|NET|NOTFOUND|AI_AGAIN)|UND_ERR_|ABORT_ERR$)/;
const transportNamePattern = /abort|timeout|network/i;
const transportTextPattern =
  /time[d-]?[ -]?out|socket hang up|fetch failed|\baborted\b|bad gateway|connection (?:was )?(?:reset|closed|lost)/i;

const transportWordPattern = /time|out|hang|fetch|abort|gateway|connection/i;

/**
 * Whether a call failed on its way, so that it is not known whether the other side has acted on it. A refusal may repeat what was
 * asked for, such as a symbol "TIMEOUT". With such a word in `namesInQuestion`, its text proves nothing.
 */
export function isTransportFailure(thrown: unknown, namesInQuestion = ''): boolean {
  const isTransportText = (message: string) => transportTextPattern.test(message) && !transportWordPattern.test(namesInQuestion);
  for (let error = thrown, depth = 0; error instanceof Error && depth < 5; error = error.cause, depth += 1) {
    const code = errorCode(error);
    if (
      code === 'NETWORK' ||
      transportCodePattern.test(code ?? '') ||
      transportNamePattern.test(error.name) ||
      isTransportText(error.message)
    ) {
      return true;
    }
  }
  return false;
}
