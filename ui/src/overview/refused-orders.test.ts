import { expect, test } from 'vitest';
import type { WaitingWallet } from '../trading-queries.ts';
import { lastingTroubles, refusedOrders } from './refused-orders.ts';

const buy = 'Buy 2 BTC/USDT (coin, okx, USDT) at the market, valid until cancelled';
const sell = 'Sell 1 AAPL (share, USD) at 95 USD or more, valid until the close';
const now = Date.parse('2026-12-28T19:00:00Z');
const refusal = 'refused: [guard:max-position-size] Position for BTC would be 4.9% of equity (limit: 2%)';

test.for([
  [{ refused: `${buy} → ${refusal}` }, [['Not carried out: Buy 2 BTC/USDT at the market', /^Your own limit stopped it/]]],
  [
    { refused: `${buy} → refused`, unknown: `${sell} → outcome unknown: look` },
    [
      ['Nobody knows yet whether it was sent: Sell 1 AAPL at 95 USD or more', /^Outcome/],
      ['Not carried out: Buy 2 BTC/USDT at the market', /^Refused · OKX/],
    ],
  ],
  [
    { refused: `${buy} → refused`, stopEnded: `${sell} → cancelled` },
    [
      ['A stop has ended: Sell 1 AAPL at 95 USD or more', /without it · OKX · known since /],
      ['Not carried out: Buy 2 BTC/USDT at the market', /^Refused · OKX/],
    ],
  ],
  [{ positionChanged: 'Your 2 AAPL are gone → Probably split' }, [['Your 2 AAPL are gone', /^Probably split · OKX · known since /]]],
] as const)('%j is told as %j', ([refused, lines]) => {
  const commit = {
    message: 'Trade',
    timestamp: '2026-12-28T18:00:00Z',
    operations: Object.values(refused),
    outcomes: Object.keys(refused),
  };
  const wallet = {
    cutOff: { hash: 'told on a card' },
    refused: [
      { ...commit, hash: 'one' },
      { ...commit, hash: 'told on a card', operations: [`${buy} → refused`], outcomes: ['refused'] },
      { ...commit, hash: 'never decided', outcomes: Object.keys(refused).map(() => 'dropped') },
    ],
  };
  const wallets = [{ account: { id: 'okx', label: 'OKX' }, wallet } as unknown as WaitingWallet];
  const told = refusedOrders(wallets, now);
  expect(told).toMatchObject(lines.map(([title, about]) => ({ hash: 'one', title, about: expect.stringMatching(about) })));
  const lasting = lines.filter(([title]) => /^(?:Nobody knows|A stop)/.test(title));
  expect(lastingTroubles(wallets, now)).toMatchObject(lasting.map(([title]) => ({ title })));
});

test('an order that was on its way when trading stopped is wrong for as long as nobody knows of it', () => {
  const commit = { hash: 'one', message: 'Trade', timestamp: '2026-12-28T18:00:00Z', operations: [sell], outcomes: ['unknown'] };
  const wallets = [{ account: { id: 'okx' }, wallet: { cutOff: commit, refused: [commit] } } as unknown as WaitingWallet];
  expect([refusedOrders(wallets, now), lastingTroubles(wallets, now)]).toMatchObject([[], [{ short: 'an order may have been sent' }]]);
});

test('what an older release on another machine has refused is told as well', () => {
  const refused = [{ hash: 'one', message: 'Trade', timestamp: '2026-12-28T18:00:00Z', operations: [`${buy} → ${refusal}`] }];
  const told = refusedOrders([{ account: { id: 'okx' }, wallet: { refused, refusedBefore: true } } as unknown as WaitingWallet], now);
  expect(told).toMatchObject([
    { title: 'Refused, or not answered: Buy 2 BTC/USDT at the market' },
    { title: 'More was refused, or not answered' },
  ]);
});

test('that more was refused is told with the time of the others, beside a position that was opened by itself months before', () => {
  const commit = { message: 'Trade', operations: [sell] };
  const refused = [
    { ...commit, hash: 'one', timestamp: '2026-12-28T18:00:00Z', outcomes: ['refused'] },
    { ...commit, hash: 'two', timestamp: '2026-06-01T18:00:00Z', outcomes: ['turnedOver'], isNews: true },
  ];
  const told = refusedOrders([{ account: { id: 'okx' }, wallet: { refused, refusedBefore: true } } as unknown as WaitingWallet], now);
  expect(told.at(-1)).toMatchObject({ hash: 'before', at: Date.parse('2026-12-28T18:00:00Z') });
});

/** Of what has happened so many hours ago. */
function wrongAfter(hours: number): string[] {
  const commit = { message: '', timestamp: new Date(now - hours * 3_600_000).toISOString(), operations: [sell] };
  const news = ['stopEnded', 'stopPassed', 'turnedUp', 'unknown', 'turnedOver', 'soldByOption', 'positionEnding'].map((outcome) => ({
    hash: outcome,
    outcomes: [outcome],
    isNews: true,
  }));
  const refused = [...news, { hash: 'sale', outcomes: ['stopEnded'] }].map((one) => ({ ...commit, ...one }));
  const told = refusedOrders([{ account: { id: 'okx' }, wallet: { refused } } as unknown as WaitingWallet], now);
  return told.flatMap(({ hash, lasts }) => (lasts ? hash : []));
}

test('a stop that has ended by itself is wrong for a day; one that does nothing or was lost by a sale, and an unmeant position, for as long as that lasts', () => {
  expect([23, 25].map(wrongAfter)).toEqual([
    ['stopEnded', 'stopPassed', 'turnedOver', 'soldByOption', 'positionEnding', 'sale'],
    ['stopPassed', 'turnedOver', 'soldByOption', 'positionEnding', 'sale'],
  ]);
});
