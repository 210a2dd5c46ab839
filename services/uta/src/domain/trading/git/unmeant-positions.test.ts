/*
 * Replays six commits into one `LedgerHistory` and counts, after each, the positions that its
 * `unmeantPositions` still reports. The commits build on each other, so their order matters. They
 * lie a minute apart because a purchase clears an entry only if its timestamp is later than that
 * of the commit which told of it.
 */
import { Contract } from '@corvask/ibkr/contract.ts';
import { copyOrder } from '@corvask/ibkr/order.ts';
import type { Position } from '@corvask/uta-protocol/broker.ts';
import type { GitCommit, OperationResult, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { toWire } from '@corvask/uta-protocol/wire-order.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { partialState } from './commit-record.ts';
import { LedgerHistory } from './ledger-history.ts';

const contract = Object.assign(new Contract(), { nerithId: 'a|S', symbol: 'S', secType: 'STK' });
const money = { currency: 'USD', avgCost: '1', marketPrice: '1', marketValue: '1', unrealizedPnL: '0', realizedPnL: '0', multiplier: '1' };
/**
 * The sign gives the side and the quantity stays positive: -6 becomes a short of 6.
 */
const positionsOf = (size: number): Position[] => [
  { ...money, contract, side: size < 0 ? 'short' : 'long', quantity: new Decimal(Math.abs(size)) },
];
const trade = (action: 'BUY' | 'SELL', size: number, orderType = 'MKT') =>
  ({
    action: 'placeOrder',
    contract,
    order: toWire(copyOrder({ action, orderType, totalQuantity: new Decimal(size), tif: 'GTC' })),
  }) as const;

test('a position that a stop has opened is told once where its price is heard later, and no more once a part was bought back', () => {
  const history = new LedgerHistory();
  const add = (size: number, operations: GitCommit<WireOrder>['operations'], result?: Partial<OperationResult>) => {
    history.addCommit({
      hash: String(history.commits.length),
      parentHash: null,
      message: '',
      timestamp: new Date(Date.UTC(2030, 0, 1) + history.commits.length * 60_000).toISOString(),
      operations,
      results: result ? [{ action: operations[0]!.action, success: true, status: 'filled', ...result }] : [],
      stateAfter: partialState(positionsOf(size)),
    });
    return history.unmeantPositions.among(positionsOf(size)).length;
  };
  // A fill counts as opening a position only when a `syncOrders` result tells of it.
  const news = [{ action: 'syncOrders' } as const];
  const price = { orderId: 'stop', filledQty: '10', filledPrice: '80' };
  const counts = [
    add(10, []),
    add(10, [trade('SELL', 10, 'STP')], { orderId: 'stop', status: 'submitted' }),
    add(-10, news, { orderId: 'stop' }), // what it was to sell was sold elsewhere
    add(-10, news, price),
    add(-6, [trade('BUY', 4)], { orderId: 'purchase', filledQty: '4', filledPrice: '79' }),
    add(-6, news, price),
  ];
  // The third commit leaves -10 after a stop that sold, hence 1. The late price adds no second
  // entry, as the order is remembered. Buying 4 leaves -6, still short, but the owner has now
  // traded it, and the repeated price must not bring the entry back.
  expect(counts).toEqual([0, 0, 1, 1, 0, 0]);
});
