// What a failed call means: the exchange has said no, or nobody knows what became of it.
import { errorMessage } from '@corvask/base/error-code.ts';
import { redact } from '@corvask/base/redact.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import { errors } from 'ccxt';

/** Codes that the library has no name for are refusals to it, also where an exchange says that it is in trouble. */
const inTrouble =
  /\b(busy|maintenance|intern?al|(system|server|service|network|unknown) (error|exception)|time[d-]? ?out|unavailable|try again|restarting)\b/i;

/** Our ids are fresh, so an order that is there already is this one: somebody on the way has sent it twice. */
const isThere = /\b(duplicated?|repeated|already exists?)\b/i;

/**
 * Whether an order that failed so is certainly not there. The library counts a rate limit and a wrong clock among the lost
 * connections, but an exchange that says so has not looked at the order.
 */
export const isRefused = (error: unknown): boolean =>
  error instanceof errors.ExchangeError
    ? !isThere.test(error.message) && (error.name !== 'ExchangeError' || !inTrouble.test(error.message))
    : error instanceof errors.InvalidNonce || error instanceof errors.RateLimitExceeded || error instanceof errors.DDoSProtection;

export const isClockError = (error: unknown): boolean => error instanceof errors.InvalidNonce;
export const isUnknownOrder = (error: unknown): boolean => error instanceof errors.OrderNotFound;

const reasons = [/"sMsg":"([^"]+)"/, /"(?:retMsg|msg|message|error)":"([^"]+)"/];

/** The reason that the exchange gives, without the address and the request that the library puts around it. */
export function reasonOf(error: unknown): string {
  const text = errorMessage(error);
  for (const reason of reasons) {
    const [, said] = reason.exec(text) ?? [];
    if (said !== undefined) return redact(said.trim());
  }
  return redact(text.replaceAll(/(https?:\/\/[^\s?]{1,200})\?\S*/g, '$1')).slice(0, 300);
}

export function brokerErrorOf(error: unknown, message: string): BrokerError {
  if (error instanceof BrokerError) return error;
  if (error instanceof errors.AuthenticationError) return new BrokerError('CONFIG', `The exchange refuses the key: ${message}`);
  if (error instanceof errors.OperationFailed) return new BrokerError('NETWORK', message);
  return new BrokerError('UNKNOWN', message);
}
