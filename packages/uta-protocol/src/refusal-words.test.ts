import { expect, test } from 'vitest';
import type { RefusedCommit } from './ledger.ts';
import { refusalReports } from './refusal-words.ts';

test('a sale that was not sent is named before what was to be cancelled for it', () => {
  const operations = [
    'Cancel: Sell 3 AAPL (share, USD) once the price falls to 80 USD, then at the market → refused: no',
    'Close all of AAPL (share, USD) at the market → not sent: an order that was to be cancelled first still waits',
  ];
  const commit: RefusedCommit = { hash: 'h', message: '', timestamp: '', operations, outcomes: ['refused', 'refused'] };
  expect(refusalReports({ refused: [commit] })).toMatchObject([
    { title: 'Not carried out: Close all of AAPL at the market, and 1 more', reason: expect.stringMatching(/^Not sent: an order/) },
  ]);
});
