import { Contract } from '@corvask/ibkr/contract.ts';
import { Order } from '@corvask/ibkr/order.ts';
import { UNSET_DECIMAL } from '@corvask/ibkr/unset.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import * as compact from './trading-compact.ts';

const contract = Object.assign(new Contract(), { symbol: 'AAPL', secType: 'OPT', conId: 7 });
const order = Object.assign(new Order(), { action: 'BUY', totalQuantity: new Decimal('1e-9'), filledQuantity: new Decimal(0) });
const unsetTexts = { cashQty: UNSET_DECIMAL.toFixed(), lmtPrice: '1.7014118346046923173e+38', auxPrice: 2_147_483_647 };

test.for<[name: string, view: (value: unknown) => unknown, value: unknown, shown: unknown]>([
  ['a contract', compact.compactContract, contract, { symbol: 'AAPL', secType: 'OPT' }],
  ['an option', compact.compactContract, { strike: 150, multiplier: 100, right: 'CALL' }, { strike: '150', multiplier: '100', right: 'C' }],
  ['usual values', compact.compactContract, { strike: 0, multiplier: '1', right: 'call' }, {}],
  ['an order', compact.compactOrderFields, order, { action: 'BUY', totalQuantity: '0.000000001', filledQuantity: '0' }],
  ['unset amounts', compact.compactOrderFields, { ...unsetTexts, outsideRth: true }, { outsideRth: true }],
  ['a synchronisation', compact.compactOperation, { action: 'syncOrders', contract }, { action: 'syncOrders' }],
  ['a close', compact.compactOperation, { action: 'closePosition', contract: {}, order }, { action: 'closePosition', contract: {} }],
  [
    'a modification',
    compact.compactOperation,
    { action: 'modifyOrder', orderId: '7', changes: { lmtPrice: '0', parentId: 1 } },
    { action: 'modifyOrder', orderId: '7', changes: { lmtPrice: '0' } },
  ],
  [
    'a push',
    compact.compactPushResult,
    {
      hash: 'h',
      submitted: [
        { success: true, legs: [{ orderId: '2', kind: 'stopLoss', raw: {} }], raw: {} },
        { orderId: '3', legs: [], filledPrice: '123.456789012', orderState: { status: 'x', warningText: 'thin market' } },
      ],
    },
    {
      hash: 'h',
      submitted: [
        { success: true, legs: [{ orderId: '2', kind: 'stopLoss' }] },
        { orderId: '3', filledPrice: '123.45678901', warning: 'thin market' },
      ],
      rejected: [],
    },
  ],
  ['no commit', compact.compactStatus, { staged: [], pendingMessage: null }, { staged: [], awaitingApproval: null, head: null }],
  [
    'a commit without a hash',
    compact.compactStatus,
    { pendingMessage: 'm', head: 'h' },
    { staged: [], awaitingApproval: { message: 'm', hash: null }, head: 'h' },
  ],
  [
    'a bare commit',
    compact.compactCommit,
    { hash: 'h', round: 1, stateAfter: { netLiquidation: '1234.565', realizedPnL: '' } },
    { hash: 'h', operations: [], results: [], stateAfter: { netLiquidation: '1234.57', positionCount: 0, pendingOrderCount: 0 } },
  ],
  [
    'contract details',
    compact.compactContractDetails,
    { minTick: 0.01, contract, priceMagnifier: 0, tradable: true, closed: false, orderTypes: ['LMT'], more: {} },
    { minTick: 0.01, contract: { symbol: 'AAPL', secType: 'OPT' }, tradable: true },
  ],
  [
    'an account',
    compact.compactAccountInfo,
    { baseCurrency: 'USD', netLiquidation: '100.50', unrealizedPnL: '-0.125', buyingPower: 'N/A', dayTradesRemaining: null },
    { baseCurrency: 'USD', netLiquidation: '100.5', unrealizedPnL: '-0.13', buyingPower: 'N/A' },
  ],
  ['a text', compact.compactStatus, 'text', {}],
  ['nothing', compact.compactContract, null, {}],
])('%s in short', ([, view, value, shown]) => expect(view(value)).toEqual(shown));
