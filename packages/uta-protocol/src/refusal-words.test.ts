import { expect, test } from 'vitest';
import type { RefusedCommit } from './ledger.ts';
import { withFullStop } from './one-line.ts';
import { outcomeWords } from './outcome-words.ts';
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

test('each order that is left over is named: one may be harmless, and the other sell shares that were called away', () => {
  const operations = ['Buy 3 AAPL call 265 at 0.79 USD or less', 'Sell 300 AAPL once the price falls to 235 USD'];
  const commit: RefusedCommit = { hash: 'h', message: '', timestamp: '', operations, outcomes: ['stopTooLarge', 'stopTooLarge'] };
  expect(refusalReports({ refused: [commit] }).map(({ title }) => title)).toEqual(
    operations.map((order) => `An order is for more than is there for it: ${order}`),
  );
});

test('a stop that has not come back is told also of a commit that was cut off, whose orders are told apart', () => {
  const [order, stop] = ['Buy 10 F → not sent: trading stopped', 'Sell 60 F once the price falls to 10 USD → cancelled'];
  const commit: RefusedCommit = { hash: 'h', message: '', timestamp: '', operations: [order, stop], outcomes: ['refused', 'stopEnded'] };
  expect(refusalReports({ refused: [commit], cutOff: { hash: 'h' } })).toMatchObject([{ outcome: 'stopEnded' }]);
});

test('of an order that the last day of its option has ended while nobody looked, its owner isn’t told to place it again', () => {
  const operations = [
    `Buy 1 AAPL call 110 2030-01-18 → ${outcomeWords({ action: 'syncOrders', success: true, status: 'unknown', isExpired: true })}`,
  ];
  const [report] = refusalReports({
    refused: [{ hash: 'h', message: '', timestamp: '', operations, outcomes: ['expired'], isNews: true }],
  });
  expect(report?.reason).toBe('It has ended with its option, unless it was carried out before');
});

test.for(['', ', take profit at 3,400.00 USDT'])('an order that is for too much is named with both of its prices: "%s"', (target) => {
  const order = 'Sell 2 ETH (perpetual, USDT) once the price falls to 3050 USDT, then at the market';
  const operations = [`${order}, valid until cancelled${target} → waits at the broker`];
  const refused: RefusedCommit[] = [{ hash: 'h', message: '', timestamp: '', operations, outcomes: ['stopTooLarge'], isNews: true }];
  const words = `Sell 2 ETH once the price falls to 3050 USDT, then at the market${target}`;
  expect(refusalReports({ refused })[0]?.title).toBe(`An order is for more than is there for it: ${words}`);
});

test.for([
  ['Too many requests.', 'Too many requests.'],
  ['Please wait...', 'Please wait...'],
  ['余额不足。', '余额不足。'],
  ['Price → too low', 'Price → too low.'],
])('the reason of a broker, "%s", is told whole, and ends as a sentence does', ([why, sentence]) => {
  const operations = [`Buy 1 AAPL (share, USD) at the market → refused: ${why}`];
  const [report] = refusalReports({ refused: [{ hash: 'h', message: '', timestamp: '', operations, outcomes: ['refused'] }] });
  expect(withFullStop(report?.reason ?? '')).toBe(sentence);
});
