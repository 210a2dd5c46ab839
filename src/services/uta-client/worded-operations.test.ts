import { readingWith } from '@corvask/uta-protocol/reading.ts';
import { expect, test } from 'vitest';
import { weighOperations, type WeighingAccount } from './worded-operations.ts';

/** How long this thread has worked, in milliseconds: the machine may keep it waiting at any moment. */
const worked = () => process.threadCpuUsage().user / 1000;

test('a large commit beside thousands of orders leaves the process to others in between', async () => {
  const contract = { nerithId: 'a|AAPL', symbol: 'AAPL', secType: 'STK', currency: 'USD' };
  const order = { action: 'BUY', orderType: 'LMT', lmtPrice: '90', totalQuantity: '1', tif: 'GTC' };
  const orders = Array.from({ length: 5000 }, (_, index) => ({
    orderId: String(index),
    contract,
    order,
    orderState: { status: 'Submitted' },
  }));
  const account = {
    getOperationReadings: async () => ({
      namedOrders: readingWith([]),
      openOrders: readingWith(orders),
      positions: readingWith([]),
      accountInfo: readingWith({ baseCurrency: 'USD', netLiquidation: '100000', totalCashValue: '100000' }),
      quotes: [['a|AAPL', readingWith({ last: '100', bid: '100', ask: '100', timestamp: new Date().toISOString() })]],
      quantitySteps: [],
      rates: readingWith({}),
    }),
    guards: [{ type: 'max-position-size', options: {} }],
  } as unknown as WeighingAccount;
  let longest = 0;
  let last = worked();
  const noteTurn = () => {
    const now = worked();
    longest = Math.max(longest, now - last);
    last = now;
  };
  const others = setInterval(noteTurn, 1);
  const operations = Array.from({ length: 1500 }, () => ({ action: 'placeOrder', contract, order }));
  const began = worked();
  const { operations: weighed } = await weighOperations(account, operations as never);
  const took = worked() - began;
  clearInterval(others);
  noteTurn();
  expect(weighed).toHaveLength(1500);
  expect(longest).toBeLessThan(took / 3);
});
