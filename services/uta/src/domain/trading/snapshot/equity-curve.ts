import type { AccountSnapshot } from './account-snapshot.ts';

export interface EquityPoint {
  /** A whole minute. */
  timestamp: string;
  equity: string;
  /** Account id to net liquidation value. */
  accounts: Record<string, string>;
}

/**
 * What all accounts together were worth over time. An account counts from its first snapshot on, and between two snapshots
 * with the value of the earlier one. Expects each account's snapshots newest first; the oldest of a minute gives its value.
 */
export function equityCurve(accounts: { id: string; snapshots: AccountSnapshot[] }[]): EquityPoint[] {
  const minutes = new Map<string, Map<string, string>>();
  for (const { id, snapshots } of accounts) {
    for (const { timestamp, account } of snapshots) {
      const minute = `${timestamp.slice(0, 16)}:00.000Z`;
      const entries = minutes.get(minute) ?? new Map<string, string>();
      minutes.set(minute, entries.set(id, account.netLiquidation));
    }
  }
  const last = new Map<string, string>();
  return [...minutes]
    .toSorted(([a], [b]) => (a < b ? -1 : 1))
    .map(([timestamp, entries]) => {
      for (const { id } of accounts) {
        const value = entries.get(id) ?? last.get(id);
        if (value === undefined) continue;
        entries.set(id, value);
        last.set(id, value);
      }
      const equity = [...entries.values()].reduce((sum, value) => sum + (Number(value) || 0), 0);
      return { timestamp, equity: String(equity), accounts: Object.fromEntries(entries) };
    });
}
