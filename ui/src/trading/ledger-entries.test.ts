import type { CommitLogEntry } from '@corvask/uta-protocol/history.ts';
import { expect, test } from 'vitest';
import { newsIn } from './ledger-entries.ts';

/** Each operation is the id of its order with its words. */
const entry = (message: string, timestamp: string, operations: Record<string, string>) =>
  ({
    message,
    timestamp,
    operations: Object.entries(operations).map(([orderId, change]) => ({
      orderId,
      change,
      status: change.endsWith('waits') ? 'submitted' : 'filled',
    })),
  }) as Partial<CommitLogEntry> as CommitLogEntry;

test('what a stop has sold after weeks stands on top, what was decided that day is told once, and neither a stop that waits on nor what was held at first', () => {
  const commits = [
    entry('[sync] KO submitted', '2026-03-21T14:00:00Z', { 1: 'Sell 2 KO → waits' }),
    entry('[sync] 2 orders', '2026-03-20T14:00:00Z', { 2: 'Sell 2 AAPL → filled', 3: 'Sell 2 MSFT at 90 → filled' }),
    entry('Move it', '2026-03-20T08:00:00Z', { 3: 'Change the price from 80 to 90: Sell 2 MSFT at 80 → changed, and since then filled' }),
    entry('Guard it', '2026-03-01T08:00:00Z', { 2: 'Sell 2 AAPL → filled', 3: 'Sell 2 MSFT at 80 → changed, and filled' }),
    entry('[observed] 1 position(s) in all', '2026-02-28T08:00:00Z', {}),
  ];
  expect(newsIn(commits).map(({ operations }) => operations.map(({ orderId }) => orderId))).toEqual([['2'], ['3'], ['2', '3']]);
});
