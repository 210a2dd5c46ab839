import { pause } from '@corvask/base/clock.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { startOrderSyncPoller } from '../../../src/domain/trading/order-sync-poller.ts';
import { openAtOkx } from './okx-account-fixture.ts';

const minute = 60_000;

test('an account comes through a bad day by itself, and no order is doubled or forgotten', async () => {
  await using opened = await openAtOkx();
  const { okx, account, clock } = opened;
  const poller = startOrderSyncPoller(() => [account], { clock, observeIntervalMs: 2 * minute, log: () => {} });
  const sentCount = () => okx.requests.filter((request) => request === 'POST trade/order').length;
  let tried = 0;
  const prepare = () => {
    tried += 1;
    account.stagePlaceOrder({
      nerithId: 'okx|SOL/USDT',
      action: 'BUY',
      orderType: 'LMT',
      totalQuantity: '1',
      lmtPrice: String(50 + tried),
    });
    return account.commit('test').hash;
  };
  /** What becomes of it is for the ledger to say. */
  const buy = () => account.push(prepare()).catch(() => undefined);

  try {
    await buy();
    okx.fail({ request: /./, act: 429, times: 10 });
    await buy();
    okx.heal();
    okx.setAhead(90_000); // refuses one order
    await buy();
    await buy();
    okx.fail({ request: /POST/, act: 'drop', when: 'after' });
    okx.fail({ request: /./, act: 'drop', when: 'after', times: Infinity });
    await buy();
    await pause(minute, clock);
    const waiting = prepare();
    await expect(account.push(waiting)).rejects.toThrow('is offline');
    okx.heal();
    okx.setAhead(-90_000);
    await eventually(() => expect(account.health).toBe('healthy'));
    await account.push(waiting);
    okx.setPrice('SOL-USDT', 51); // the first ones are filled, whoever knows of them

    const waitingOrderIds = () => okx.orders.filter(({ state }) => state === 'live').map(({ ordId }) => `${ordId}@SOL/USDT`);
    await eventually(() =>
      expect(
        account.git
          .getPendingOrderIds()
          .map(({ orderId }) => orderId)
          .toSorted(),
      ).toEqual(waitingOrderIds()),
    );
    expect(okx.orders.map(({ px }) => px)).toEqual(['51', '54', '55', '56']);
    expect(sentCount()).toBe(tried);
    const boughtOrderIds = () => account.git.tradeHistory().map(({ orderId = '' }) => orderId);
    const filled = okx.orders.filter(({ state }) => state === 'filled').map(({ ordId }) => `${ordId}@SOL/USDT`);
    await eventually(() => expect(boughtOrderIds().toSorted()).toEqual(filled)); // also what was filled before anybody found it
  } finally {
    await poller.stop();
  }
});
