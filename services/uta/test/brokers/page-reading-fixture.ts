// For tests: what the owner reads on his page before he decides.
import type { Contract } from '@corvask/ibkr/contract.ts';
import type { JsonOperation } from '@corvask/uta-protocol/account-readings.ts';
import { weigh } from '@corvask/uta-protocol/weigh.ts';
import type { WeighedOperation } from '@corvask/uta-protocol/weighed-operation.ts';
import { jsonFormOf } from '../../src/domain/trading/git/commit-record.ts';
import type { UnifiedTradingAccount } from '../../src/domain/trading/unified-trading-account.ts';

/** What is told of these operations, once the page has read everything. */
export async function readWeighed(account: UnifiedTradingAccount, operations: JsonOperation[]): Promise<WeighedOperation[]> {
  for (;;) {
    const readings = await account.operationReader.read(operations);
    const { isLoading, operations: weighed } = weigh(operations, { ...readings, limits: [], isPaper: false, now: Date.now() });
    if (!isLoading) return weighed;
  }
}

/** The ids of the orders that his click cancels first when he sells all of a position. */
export async function readOrdersInTheWay(account: UnifiedTradingAccount, contract: Contract): Promise<string[]> {
  const weighed = await readWeighed(account, [{ action: 'closePosition', contract: jsonFormOf(contract) }] as JsonOperation[]);
  return weighed.flatMap(({ ordersInTheWay }) => ordersInTheWay.map(({ orderId }) => orderId));
}
