// What tests of every broker expect of an order whose answer was lost.
import { eventually } from '@corvask/testing/eventually.ts';
import { expect } from 'vitest';
import type { UnifiedTradingAccount } from '../../src/domain/trading/unified-trading-account.ts';

interface Opened {
  account: UnifiedTradingAccount;
  push: () => ReturnType<UnifiedTradingAccount['push']>;
}

export async function expectFoundAndCancelled({ account, push }: Opened): Promise<void> {
  // The answer to the order was lost, so it turns up among the pending ones only after a while. A
  // length of one also rules out that it was taken in twice.
  await eventually(() => expect(account.git.getPendingOrderIds()).toHaveLength(1));
  account.stageCancelOrder({ orderId: account.git.getPendingOrderIds()[0]!.orderId });
  expect((await push()).submitted).toMatchObject([{ status: 'cancelled' }]);
}

/** One of a single unit at 90, however often the broker is asked. */
export async function expectOnePurchase({ account }: Opened, nerithId: string): Promise<void> {
  const bought = [{ side: 'BUY', quantity: '1', price: '90', source: 'order' }];
  await eventually(() => expect(account.git.tradeHistory()).toMatchObject(bought));
  // Three readings in a row that could each book the same fill once more. The history is then
  // compared again, and as arrays must match in length, a second purchase of 1 at 90 would fail.
  await account.reader.getPositions();
  await account.orderSync.observeExternalOrders();
  await account.orderSync.sync();
  expect(account.git.tradeHistory()).toMatchObject(bought);
  expect(account.git.orderHistory()).toMatchObject([{ status: 'filled', filledQty: '1', source: 'nerith', message: 'test' }]);
  // Had the fill been counted twice, the quantity would be 2 here.
  expect(String(account.git.costBasis(account.identity.resolve(nerithId))?.qty)).toBe('1');
}
