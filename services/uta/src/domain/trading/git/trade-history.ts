import type { TradeHistoryEntry } from '@corvask/uta-protocol/history.ts';
import type { GitCommit, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { FillReader, type Fill } from './fills.ts';
import { newestFirst, toHistoryContract } from './history-contract.ts';
import { multiplierToDecimal } from '../position.ts';

/** Every fill that the commits tell of, once an order. */
export function projectTradeHistory(commits: GitCommit<WireOrder>[], { limit }: { limit?: number } = {}): TradeHistoryEntry[] {
  const reader = new FillReader();
  return newestFirst(
    commits.flatMap((commit) => reader.read(commit).map((fill) => trade(fill))),
    limit,
  );
}

function trade({ commit, orderId, contract, nerithId, side, quantity, price, result, source }: Fill): TradeHistoryEntry {
  return {
    timestamp: commit.timestamp,
    ...(orderId !== undefined && { orderId }),
    contract: toHistoryContract(contract ?? { ...(nerithId && { nerithId }) }),
    side,
    quantity: quantity.toFixed(),
    price: result.filledPrice ?? price.toFixed(),
    value: quantity.times(price).times(multiplierToDecimal(contract?.multiplier)).toFixed(),
    source,
    commitHash: commit.hash,
  };
}
