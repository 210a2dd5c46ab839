import type { Contract } from '@corvask/ibkr/contract.ts';
import { UNSET_DOUBLE } from '@corvask/ibkr/unset.ts';
import type { HistoryContract } from '@corvask/uta-protocol/history.ts';
import { pricesIn } from '@corvask/uta-protocol/instrument-words.ts';

const rights: Record<string, 'C' | 'P'> = { C: 'C', CALL: 'C', P: 'P', PUT: 'P' };

/** What a row of a history says about its instrument; members without a value are absent. */
export function toHistoryContract(contract: Partial<Contract> = {}): HistoryContract {
  const { nerithId, symbol, localSymbol, secType, currency, exchange, lastTradeDateOrContractMonth, strike, multiplier } = contract;
  const right = rights[contract.right ?? ''];
  const unit = pricesIn(contract);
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
    ...(unit && { pricesIn: unit }),
  };
}

/** Adds a row to others that lie by time. It comes last, unless the clock was set back. */
export function insertByTime<Row extends { timestamp: string }>(rows: Row[], row: Row): void {
  rows.splice(rows.findLastIndex(({ timestamp }) => timestamp <= row.timestamp) + 1, 0, row);
}

/** Of rows that lie by time the newest, the last first. A limit of 0 or none gives every row, `before` only what is older. */
export function newestFirst<Row extends { timestamp: string }>(rows: readonly Row[], limit = 0, before?: string): Row[] {
  const end = before === undefined ? rows.length : rows.findLastIndex(({ timestamp }) => timestamp < before) + 1;
  return rows.slice(limit > 0 ? Math.max(0, end - limit) : 0, end).toReversed();
}
