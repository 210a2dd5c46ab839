import type { IBroker } from '@corvask/uta-protocol/broker.ts';
import type { Operation } from '@corvask/uta-protocol/ledger.ts';
import type { Decimal } from 'decimal.js';
import type { Rates } from '../currency-worth.ts';

export interface GuardContext {
  operation: Operation;
  /** Asked only for what a rule needs: each question may hold up or stop the way out of a position. */
  broker: Pick<IBroker, 'getPositions' | 'getAccount' | 'getNativeKey' | 'getOrder' | 'getQuote' | 'getOpenOrders'>;
  /** For what is traded in another currency than the account's. Without it, all count alike. */
  fx?: Rates | undefined;
  /** The order that has to fill before this one does anything: the ledger knows it where the broker doesn't tell. */
  entryOf?: ((orderId: string) => string | undefined) | undefined;
  /** What the order before it has filled a moment ago. The broker may not count it among the positions yet. */
  lastFill?: { operation: Operation; quantity: Decimal } | undefined;
}

/** A risk rule of one account. It sees every operation of a push before the broker does. */
export interface TradingGuard {
  readonly name: string;
  /** The reason to refuse the operation, or nothing to let it pass. */
  check(context: GuardContext): string | undefined | Promise<string | undefined>;
}
