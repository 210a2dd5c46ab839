import type { GitCommit, Operation, OperationResult, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { commitLog, formatOperationChange } from './commit-log.ts';
import { placing, stock } from './simulated-ledger-fixture.ts';
import { lastKnownState } from './commit-record.ts';

const execution = { price: '151' };
const limit = placing('BUY', 3, 'AAPL', { orderType: 'LMT', lmtPrice: new Decimal(150), auxPrice: new Decimal(149) });
const cash = placing('BUY', 3, 'AAPL', { cashQty: new Decimal(500), tif: '' });
const bare = placing('SELL', 1, '', { action: '', orderType: '' });
delete (bare.order as WireOrder).totalQuantity;
const close = { action: 'closePosition', contract: stock('AAPL'), quantity: new Decimal('1e-7') } as const;
const observed = { ...placing('SELL', 2), action: 'observeExternalOrder' } as const;

test.for<[Operation<WireOrder>, Partial<OperationResult> | undefined, string]>([
  [limit, { status: 'submitted' }, 'BUY 3 LMT @150 stop @149 DAY (submitted)'],
  [limit, { status: 'filled', execution }, 'BUY 3 LMT @150 stop @149 DAY → filled @151'],
  [cash, { status: 'filled' }, 'BUY $500 MKT (filled)'],
  [bare, undefined, 'unknown ? DAY (unknown)'],
  [close, { status: 'filled', execution }, 'closed (partial: 1e-7) @151'],
  [close, { status: 'rejected' }, 'close (rejected)'],
  [{ action: 'modifyOrder', orderId: '7', changes: {} }, undefined, 'modified 7'],
  [{ action: 'cancelOrder', orderId: '7' }, undefined, 'cancelled order 7'],
  [{ action: 'syncOrders' }, { status: 'filled', filledPrice: '10', filledQty: '2', execution }, 'synced → filled @10 (2 filled)'],
  [{ action: 'syncOrders' }, undefined, 'synced → unknown'],
  [observed, { status: 'submitted' }, 'external SELL 2 (submitted)'],
  [observed, { status: 'filled', filledPrice: '9' }, 'external SELL 2 @9'],
  [observed, undefined, 'external SELL 2 (observed)'],
])('%j with %j reads %s', ([operation, result, text]) => {
  const whole = result && { action: operation.action, success: true, status: 'submitted' as const, ...result };
  expect(formatOperationChange(operation, whole)).toBe(text);
});

const commit = (n: number, ...operations: Operation<WireOrder>[]): GitCommit<WireOrder> => ({
  hash: `c${n}`,
  parentHash: null,
  message: '',
  operations,
  results: [],
  stateAfter: lastKnownState([]),
  timestamp: '',
});

test('the log shows the newest commits, and with a symbol only what touches it', () => {
  const commits = [commit(0, placing('BUY', 1, 'MSFT'), placing('BUY', 2)), ...[1, 2, 3, 4].map((n) => commit(n, placing('BUY', 1)))];
  expect(commitLog(commits, { limit: 2 }).map(({ hash }) => hash)).toEqual(['c4', 'c3']);
  expect(commitLog([...commits, commit(5, { action: 'syncOrders' })], { symbol: 'MSFT' })).toMatchObject([
    {
      hash: 'c0',
      operations: [{ symbol: 'MSFT', status: 'rejected', order: { side: 'BUY', totalQuantity: '1', timeInForce: 'DAY' } }],
    },
  ]);
});
