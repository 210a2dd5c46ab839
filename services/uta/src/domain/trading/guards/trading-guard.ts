import type { IBroker } from '@corvask/uta-protocol/broker.ts';
import type { Operation } from '@corvask/uta-protocol/ledger.ts';
import { parsePlainDecimal } from '@corvask/uta-protocol/plain-decimal.ts';
import type { Decimal } from 'decimal.js';
import type { Rates } from '../currency-worth.ts';

export interface GuardContext {
  operation: Operation;
  /** Asked only for what a rule needs: each question may hold up or stop the way out of a position. */
  broker: Pick<IBroker, 'getPositions' | 'getAccount' | 'getNativeKey' | 'getOrder' | 'getQuote' | 'getOpenOrders'>;
  /** For what is traded in another currency than the account's. Without it, all count alike. */
  fx?: Rates | undefined;
}

/** A risk rule of one account. It sees every operation of a push before the broker does. */
export interface TradingGuard {
  readonly name: string;
  /** The reason to refuse the operation, or nothing to let it pass. */
  check(context: GuardContext): string | undefined | Promise<string | undefined>;
}

/** A number option of a guard. Anything else must not build: a guard that compares with NaN refuses nothing. */
export function numberOption(guard: string, options: Record<string, unknown>, name: string, fallback: number): Decimal {
  const value = options[name] ?? fallback;
  try {
    if (typeof value === 'number' || typeof value === 'string') return parsePlainDecimal(value);
  } catch {
    // Said below.
  }
  throw new Error(`${guard} guard requires "${name}" in options to be a number`);
}
