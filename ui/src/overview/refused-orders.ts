import { needsOwner, refusalReports, type RefusalReport } from '@corvask/uta-protocol/refusal-words.ts';
import type { IconName } from '../icon.tsx';
import type { WaitingWallet } from '../trading-queries.ts';

interface RefusedOrders extends Pick<RefusalReport, 'hash' | 'title' | 'reason'> {
  account: WaitingWallet['account'];
  at: number;
  /** Whether it still needs the owner. */
  isOpen: boolean;
  icon: IconName;
}

/**
 * What was to go out and was not taken, or never answered, and what the broker has ended by itself. What trading itself has cut off has a card
 * of its own.
 */
export const refusedOrders = (wallets: readonly WaitingWallet[]): RefusedOrders[] =>
  wallets.flatMap(({ account, wallet }) => {
    const named = refusalReports(wallet).map((report): RefusedOrders => {
      const { hash, timestamp, outcome, title, reason } = report;
      // An option that has expired or was assigned is nothing that was refused.
      const icon = outcome === 'unknown' ? 'unknown' : outcome === 'positionChanged' ? 'trading' : 'refused';
      return { account, hash, at: Date.parse(timestamp), isOpen: needsOwner(report), icon, title, reason };
    });
    const oldest = wallet.refused?.at(-1);
    if (!wallet.refusedBefore || oldest === undefined) return named;
    const title = 'More was refused, or not answered';
    const at = Date.parse(oldest.timestamp);
    return [
      ...named,
      { account, hash: 'before', at, isOpen: false, icon: 'refused', title, reason: 'The account’s history has all of it' },
    ];
  });
