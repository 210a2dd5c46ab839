/*
 * Drives the ledger's watch over written options from outside: each test opens a history on given
 * positions, adds commits whose results are written by hand, and reads what `uncovered()` tells or
 * how much processor time that took. Results pair with operations by index, so their order matters
 * throughout. The first two tests follow which gaps are told and what they wait for, the last two
 * that the cost of a commit stays small as orders pile up.
 */
import { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder } from '@corvask/ibkr/order.ts';
import type { Operation, OperationResult, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import type { Position } from '@corvask/uta-protocol/broker.ts';
import { toWire } from '@corvask/uta-protocol/wire-order.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { partialState } from './commit-record.ts';
import { LedgerHistory } from './ledger-history.ts';

const money = { currency: 'USD', avgCost: '1', marketPrice: '1', marketValue: '1', unrealizedPnL: '0', realizedPnL: '0' };
/**
 * The sign gives the side, and the quantity itself is kept positive: -1 becomes short 1.
 */
const position = (fields: Partial<Contract>, quantity: number): Position => ({
  ...money,
  contract: Object.assign(new Contract(), fields),
  side: quantity < 0 ? 'short' : 'long',
  quantity: new Decimal(Math.abs(quantity)),
  multiplier: '1',
});
const sharesOf = (symbol: string) => ({ nerithId: `a|${symbol}`, symbol, secType: 'STK' });
/**
 * The strike is part of the id, so calls at 9 and 10 count as two instruments. With the multiplier
 * of 100, one call needs the cover of 100 shares.
 */
const callOf = (symbol: string, strike: number) => ({
  nerithId: `a|${symbol}C${strike}`,
  symbol,
  secType: 'OPT',
  right: 'C',
  strike,
  multiplier: '100',
});

/**
 * Takes just the contract from the position: whatever its size, the order is for 1.
 */
const place = (action: 'BUY' | 'SELL', { contract }: Position): Operation<WireOrder> => {
  const order = copyOrder({ action, orderType: 'LMT', totalQuantity: new Decimal(1), tif: 'DAY' });
  return { action: 'placeOrder', contract, order: toWire(order) };
};

/** A ledger that has begun with these positions. */
function openLedger(positions: Position[]) {
  const history = new LedgerHistory();
  // Commits are a minute apart. Each repeats the opening positions in `stateAfter`, whatever has
  // filled since, so changes are told by the results alone.
  const add = (operations: Operation<WireOrder>[], results: Omit<OperationResult, 'action' | 'success'>[], unasked?: true) =>
    history.addCommit({
      ...(unasked && { unasked }),
      hash: String(history.commits.length),
      parentHash: null,
      message: '',
      timestamp: new Date(Date.UTC(2030, 0, 1) + history.commits.length * 60_000).toISOString(),
      operations,
      results: results.map((one, index) => ({ ...one, action: operations[index]!.action, success: true })),
      stateAfter: partialState(positions),
    });
  // Has to come before any trade: it brings in the positions without an operation.
  add([], []);
  /** Buys one call back and writes the other, both at a limit. */
  const roll = (from: Position, to: Position, results: Parameters<typeof add>[1]) => {
    add([place('BUY', from), place('SELL', to)], results);
  };
  // Without a broker's list, the answer is what the ledger has found by itself.
  return { add, roll, uncovered: () => history.lostCovers.uncovered() };
}

/** How long this thread has worked, in milliseconds: the machine may keep it waiting at any moment. */
const worked = () => process.threadCpuUsage().user / 1000;

// An owner who writes the call knows of its gap. Unasked, a call adds nothing to the known gap, so
// its 100 shares are news, whereas a put adds its own 100 and stays silent.
test.for([
  ['C', undefined, []],
  ['C', true, ['nothing']],
  ['P', true, []],
] as const)(
  'an option without cover, "%s", is news for its owner only if it is a call that an agent has written unasked: %s',
  ([right, unasked, news]) => {
    const { add, uncovered } = openLedger([]);
    add(
      [place('SELL', position({ ...callOf('S', 9), right }, -1))],
      [{ status: 'filled', orderId: '1', filledQty: '1', filledPrice: '1' }],
      unasked,
    );
    expect(uncovered().map(({ waitsFor }) => waitsFor)).toEqual(news);
  },
);

test('a roll whose other half waits is told, also after that was changed at a broker that gives it another number', () => {
  const [call, nextCall] = [position(callOf('S', 9), -1), position(callOf('S', 10), -1)];
  const { add, roll, uncovered } = openLedger([position(sharesOf('S'), 100), call]);
  // With the sale filled first, two calls need 200 shares and 100 are held. The waiting purchase
  // would close that gap, hence "purchase" below.
  roll(call, nextCall, [
    { status: 'submitted', orderId: 'first' },
    { status: 'filled', orderId: 'sale', filledQty: '1', filledPrice: '1' },
  ]);
  add([{ action: 'modifyOrder', orderId: 'first', changes: { lmtPrice: new Decimal(2) } }], [{ status: 'submitted', orderId: 'second' }]);
  expect(uncovered()).toMatchObject([{ waitsFor: 'purchase' }]);
  // The cancellation names the new number. With the purchase gone, the gap of 100 remains in the
  // plan too, so it waits for nothing.
  add([{ action: 'syncOrders' }], [{ status: 'cancelled', orderId: 'second' }]);
  expect(uncovered()).toMatchObject([{ waitsFor: 'nothing' }]);
});

test('beside hundreds of covered calls and rolls that wait, a commit costs a small part of what it takes to look at all of them', () => {
  const symbols = Array.from({ length: 300 }, (_, index) => `S${index}`);
  const held = symbols.flatMap((symbol) => [position(sharesOf(symbol), 100), position(callOf(symbol, 9), -1)]);
  const { add, roll, uncovered } = openLedger(held);
  const began = worked();
  for (const [index, symbol] of symbols.entries()) {
    const call = held[index * 2 + 1]!;
    roll(call, position(callOf(symbol, 10), -1), [
      { status: 'submitted', orderId: `purchase ${symbol}` },
      { status: 'submitted', orderId: `sale ${symbol}` },
    ]);
  }
  const change = (index: number, quantityDelta: string) =>
    add(
      [{ action: 'reconcileBalance', nerithId: `a|S${index}`, quantityDelta, markPrice: '1' }],
      [{ status: 'filled', filledQty: new Decimal(quantityDelta).abs().toFixed(), filledPrice: '1' }],
    );
  // Ten passes over the symbols add a share and take it away in turn, so each holds 101 or 100 and
  // its call stays covered.
  for (let count = 0; count < 3000; count += 1) change(count % 300, count % 600 < 300 ? '1' : '-1');
  const ended = worked();
  for (let count = 0; count < 20; count += 1) openLedger(held);
  const lookAtAll = (worked() - ended) / 20;
  expect((ended - began) / 3300).toBeLessThan(lookAtAll / 4); // about a fifteenth; as much as all of it where each commit looks at everything
  // Takes all 100 shares of one symbol, to show that the change is still noticed among those left
  // alone.
  change(0, '-100');
  expect(uncovered().map(({ contracts: [contract] }) => contract?.symbol)).toEqual(['S0']);
});

test('two bids that take the place of those before them, every day for years, are read within seconds', () => {
  const share = position(sharesOf('S'), 100);
  const { add } = openLedger([share]);
  const began = worked();
  let day = 0;
  // The limit of six seconds ends a slow run early, which then fails on the count of days.
  for (; day < 2000 && worked() - began < 6000; day += 1) {
    const cancelled = ['one', 'other'].map((name) => ({ status: 'cancelled' as const, orderId: `${name} ${day - 1}` }));
    const placed = ['one', 'other'].map((name) => ({ status: 'submitted' as const, orderId: `${name} ${day}` }));
    const cancellations = cancelled.map(({ orderId }) => ({ action: 'cancelOrder' as const, orderId }));
    // Cancellations go first, in line with their results. On day 0 they name orders that were
    // never placed.
    add([...cancellations, place('BUY', share), place('BUY', share)], [...cancelled, ...placed]);
  }
  expect(day).toBe(2000);
});
