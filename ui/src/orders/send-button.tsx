import type { Account } from '../trading-queries.ts';
import { useTradingMode } from '../trading-queries.ts';
import type { Weighed } from '@corvask/uta-protocol/weigh.ts';

/** Says what happens, and with whose money. */
export function sendLabel({ isReal }: Account, { operations }: Weighed): string {
  const money = isReal ? 'with real money' : 'on paper';
  const [only] = operations;
  if (operations.length !== 1 || only === undefined) return `Send ${operations.length} ${money}`;
  if (only.operation.action === 'cancelOrder') return 'Cancel the order';
  if (only.operation.action === 'modifyOrder') return `Change the order ${money}`;
  return `${only.side === 'BUY' ? 'Buy' : only.side === 'SELL' ? 'Sell' : 'Send it'} ${money}`;
}

/** Why nothing can be sent from here. */
export function useWhyReadOnly({ health }: Account): string | undefined {
  const { data: policy } = useTradingMode();
  if (policy?.mode === 'readonly') return 'Trading is set to “Only look”, so nothing can be sent.';
  return health.tier === 'trading' ? undefined : 'This account is set to “Only look”, so nothing can be sent.';
}
