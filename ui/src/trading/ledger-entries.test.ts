import type { CommitLogEntry } from '@corvask/uta-protocol/history.ts';
import { expect, test } from 'vitest';
import { newsIn } from './ledger-entries.ts';

const entry = (message: string, timestamp: string, change: string, status = 'filled') =>
  ({ message, timestamp, operations: [{ change, status }] }) as Partial<CommitLogEntry> as CommitLogEntry;

test('what a stop has sold after weeks stands on top, a purchase that waited for the open is told once, and neither a stop that waits on nor what was held at first', () => {
  const commits = [
    entry('[sync] KO submitted', '2026-03-21T14:00:00Z', 'Sell 2 KO → waits at the broker', 'submitted'),
    entry('[sync] AAPL filled', '2026-03-20T14:00:00Z', 'Sell 2 AAPL → filled'),
    entry('[sync] F filled', '2026-03-02T14:30:00Z', 'Buy F → filled'),
    entry('Each month', '2026-03-02T08:00:00Z', 'Buy F → filled'),
    entry('Guard it', '2026-03-01T08:00:00Z', 'Sell 2 AAPL → filled'),
    { ...entry('[observed] 1 position(s) in all', '2026-02-28T08:00:00Z', ''), operations: [] },
  ];
  expect(newsIn(commits).map(({ message }) => message)).toEqual(['[sync] AAPL filled', 'Each month', 'Guard it']);
});
