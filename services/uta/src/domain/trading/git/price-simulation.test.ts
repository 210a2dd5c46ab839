import type { Contract } from '@corvask/ibkr/contract.ts';
import type { Position } from '@corvask/uta-protocol/broker.ts';
import type { GitState } from '@corvask/uta-protocol/ledger.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { parsePriceChange, simulatePriceChange } from './price-simulation.ts';
import { stock } from './simulated-ledger-fixture.ts';

const position = (symbol: string, overrides: Partial<Position> = {}, contract: Partial<Contract> = {}): Position => ({
  contract: Object.assign(stock(symbol), contract),
  currency: 'USD',
  side: 'long',
  quantity: new Decimal(2),
  avgCost: '90',
  marketPrice: '100',
  marketValue: '200',
  unrealizedPnL: '20',
  realizedPnL: '0',
  multiplier: '1',
  ...overrides,
});

const state = (...positions: Position[]): GitState => ({
  netLiquidation: '1000',
  totalCashValue: '800',
  unrealizedPnL: '20',
  realizedPnL: '0',
  positions,
  pendingOrders: [],
});

test.for([
  ['@150', 150],
  ['@150abc', 150],
  [' +10% ', 10],
  ['-5%', -5],
  ['5%', 5],
  ['@0', undefined],
  ['@-5', undefined],
  ['5', undefined],
  ['%', undefined],
] as const)('the change %j reads as %s', ([text, value]) => {
  expect(parsePriceChange(text)).toEqual(
    value === undefined ? { success: false } : { success: true, value, type: text.startsWith('@') ? 'absolute' : 'relative' },
  );
});

test('a rise moves the price, the profit and the equity', () => {
  expect(simulatePriceChange(state(position('AAPL')), [{ symbol: 'AAPL', change: '+10%' }])).toMatchObject({
    success: true,
    currentState: { equity: '1000', unrealizedPnL: '20', totalPnL: '25', positions: [{ symbol: 'AAPL', qty: '2', marketPrice: '100' }] },
    simulatedState: {
      equity: '1020',
      unrealizedPnL: '40',
      totalPnL: '27.5',
      positions: [{ simulatedPrice: '110', unrealizedPnL: '40', pnlChange: '20', marketValue: '220', priceChangePercent: '+10.00%' }],
    },
    summary: {
      totalPnLChange: '20',
      equityChange: '20',
      equityChangePercent: '+2.00%',
      worstCase: 'All positions would profit or break even.',
    },
  });
});

test('a named change leaves derivatives alone and says so; "all" takes them along; the last change counts', () => {
  const option = position('AAPL', { multiplier: '100', unrealizedPnL: '2000' }, { secType: 'OPT', strike: 120 });
  const short = position('TSLA', { side: 'short', unrealizedPnL: '-20' });
  const named = simulatePriceChange(state(option, short), [
    { symbol: 'AAPL', change: '-50%' },
    { symbol: 'TSLA', change: '-50%' },
    { symbol: 'TSLA', change: '@105' },
  ]);
  expect(named.simulatedState.positions.map(({ simulatedPrice, pnlChange }) => [simulatedPrice, pnlChange])).toEqual([
    ['100', '0'],
    ['105', '-10'],
  ]);
  expect(named.summary.worstCase).toBe(
    'TSLA would lose $10.00 (+5.00%) NOTE: derivative positions not simulated (their price does not track the underlying 1:1): AAPL OPT 120.',
  );
  const all = simulatePriceChange(state(option, short), [{ symbol: 'all', change: '-10%' }]);
  expect(all.simulatedState.positions.map(({ pnlChange }) => pnlChange)).toEqual(['-2000', '20']);
  expect(all.summary.worstCase).toBe('AAPL would lose $2000.00 (-10.00%)');
  const call = position('AAPL', { side: 'short', multiplier: '100' }, { secType: 'OPT', strike: 120, right: 'C' });
  const covered = simulatePriceChange(state(position('AAPL'), call), [{ symbol: 'AAPL', change: '+10%' }]);
  expect(covered.summary.worstCase).toMatch(
    /: AAPL OPT 120\. NOTE: some of these options are written, and may cost more than all else gains\.$/,
  );
  const written = simulatePriceChange(state({ ...option, side: 'short' }), [{ symbol: 'all', change: '-10%' }]);
  expect(written.summary.worstCase).toMatch(/ NOTE: written options .* may cost far more, .*: AAPL OPT 120\.$/);
});

test('without positions nothing is examined; with some a malformed change fails the whole', () => {
  const changes = [{ symbol: 'AAPL', change: 'up' }];
  expect(simulatePriceChange(state(), changes)).toMatchObject({ success: true, summary: { worstCase: 'No positions to simulate.' } });
  expect(simulatePriceChange(state(position('AAPL')), changes)).toMatchObject({
    success: false,
    error: 'Invalid change format for AAPL: "up". Use "@150" for absolute or "+10%" / "-5%" for relative.',
    simulatedState: { equity: '1000', positions: [] },
    summary: { equityChangePercent: '0.0%', worstCase: '' },
  });
});

test.for([
  [['nvda'], 'NVDA would lose $100.00 (-50.00%)'],
  [['XXXX'], 'Not held here, so nothing was changed for: XXXX.'],
  [[], 'All positions would profit or break even.'],
  [['nvda', 'XXXX'], 'NVDA would lose $100.00 (-50.00%) Not held here, so nothing was changed for: XXXX.'],
] as const)('half the price of %j, where NVDA is held: %s', ([symbols, worstCase]) => {
  const changes = symbols.map((symbol) => ({ symbol, change: '-50%' }));
  expect(simulatePriceChange(state(position('NVDA')), changes).summary).toMatchObject({ worstCase });
});
