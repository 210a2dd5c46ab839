import type { Contract } from '@corvask/ibkr/contract.ts';
import { UNSET_DOUBLE } from '@corvask/ibkr/unset.ts';
import type { HistoryContract } from '@corvask/uta-protocol/history.ts';

const rights: Record<string, 'C' | 'P'> = { C: 'C', CALL: 'C', P: 'P', PUT: 'P' };

/** What a row of a history says about its instrument; members without a value are absent. */
export function toHistoryContract(contract: Partial<Contract> = {}): HistoryContract {
  const { nerithId, symbol, localSymbol, secType, currency, exchange, lastTradeDateOrContractMonth, strike, multiplier } = contract;
  const right = rights[contract.right ?? ''];
  return {
    ...(nerithId && { nerithId }),
    ...(symbol && { symbol }),
    ...(localSymbol && { localSymbol }),
    ...(secType && { secType }),
    ...(currency && { currency }),
    ...(exchange && { exchange }),
    ...(lastTradeDateOrContractMonth && { expiry: lastTradeDateOrContractMonth }),
    ...(strike !== undefined && strike > 0 && strike !== UNSET_DOUBLE && { strike: String(strike) }),
    ...(right && { right }),
    ...(multiplier && { multiplier }),
  };
}

/** Newest first; of rows with one time the last comes first. A limit of 0 or none gives every row, `before` only what is older. */
export function newestFirst<Row extends { timestamp: string }>(all: Row[], limit = 0, before?: string): Row[] {
  const rows = before === undefined ? all : all.filter(({ timestamp }) => timestamp < before);
  const sorted = rows.toReversed().toSorted((a, b) => (a.timestamp < b.timestamp ? 1 : a.timestamp > b.timestamp ? -1 : 0));
  return limit > 0 ? sorted.slice(0, limit) : sorted;
}
