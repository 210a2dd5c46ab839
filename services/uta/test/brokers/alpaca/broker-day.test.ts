/*
 * Runs one account through a rate limit, clock jumps and an outage against a simulated Alpaca
 * while the poller syncs in the background. Each purchase gets its own limit price, one more than
 * the last, so an order can be told by its price at the end. The test then compares three records:
 * the orders at Alpaca, the requests that it received, and the account's own ledger.
 */
import { pause } from '@corvask/base/clock.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { startOrderSyncPoller } from '../../../src/domain/trading/order-sync-poller.ts';
import { openAtAlpaca } from './alpaca-account-fixture.ts';

const minute = 60_000;

test('an account comes through a bad day by itself, and no order is doubled or forgotten', async () => {
  await using opened = await openAtAlpaca();
  const { alpaca, account, clock } = opened;
  const poller = startOrderSyncPoller(() => [account], { clock, observeIntervalMs: 2 * minute, log: () => {} });
  let tried = 0;
  const prepare = () => {
    tried += 1;
    const order = { nerithId: 'alpaca|AAPL', action: 'BUY', orderType: 'LMT', totalQuantity: '1', tif: 'GTC' } as const;
    account.stagePlaceOrder({ ...order, lmtPrice: String(50 + tried) });
    return account.commit('test').hash;
  };
  /** What becomes of it is for the ledger to say. */
  const buy = () => account.push(prepare()).catch(() => undefined);

  try {
    await buy();
    alpaca.fail({ request: /./, act: 429, times: 10 });
    await buy();
    alpaca.heal();
    clock.set(90_000);
    await buy();
    clock.set(-60 * minute);
    await buy();

    // An outage, just as an order has arrived.
    alpaca.fail({ request: /POST/, act: 'drop', when: 'after' });
    alpaca.fail({ request: /./, act: 'drop', when: 'after', times: Infinity });
    await buy();
    await pause(minute, clock);
    const waiting = prepare();
    // This attempt must send nothing, since the same commit is pushed again once the account is
    // healthy.
    await expect(account.push(waiting)).rejects.toThrow('is offline');
    alpaca.heal();
    await eventually(() => expect(account.health).toBe('healthy'));
    await account.push(waiting);
    alpaca.setPrice('AAPL', 53); // all but one are filled, whoever knows of them

    const waitingOrderIds = () => alpaca.orders.filter(({ status }) => status === 'new').map(({ id }) => id);
    const pendingOrderIds = () => account.git.getPendingOrderIds().map(({ orderId }) => orderId);
    await eventually(() => expect(new Set(pendingOrderIds())).toEqual(new Set(waitingOrderIds())));
    // 52 is missing because the rate limit refused it; the other five of the six arrived, once
    // each.
    expect(alpaca.orders.map(({ limit }) => String(limit))).toEqual(['51', '53', '54', '55', '56']);
    expect(alpaca.requests.filter((request) => request === 'POST orders')).toHaveLength(tried);
    const filled = alpaca.orders.filter(({ status }) => status === 'filled').map(({ id }) => id);
    const boughtOrderIds = () => account.git.tradeHistory().map(({ orderId = '' }) => orderId);
    // Sorted lists, not sets, so a purchase recorded twice would fail.
    await eventually(() => expect(boughtOrderIds().toSorted()).toEqual(filled.toSorted())); // also what was filled before anybody found it
  } finally {
    // Stops before `opened` is disposed of, which happens when the function ends.
    await poller.stop();
  }
});
